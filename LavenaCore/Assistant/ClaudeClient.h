#pragma once

#include "LavenaCore/Assistant/ClaudeRequest.h"
#include "LavenaCore/Assistant/StreamAccumulator.h"

#include <functional>
#include <string>
#include <string_view>

namespace lavena {

/// A client for the Messages API. Stateless and thread-safe.
struct ClaudeClient {
    using TextReceiver = std::function<void(std::string_view)>;

    ClaudeConfig config;
    int maxRetries = 2;               ///< after temporary failures
    double retryBaseDelaySeconds = 1; ///< before the first retry; tripled before each further one

    /// Blocks until the answer is complete, and calls `onText` on the caller's thread with each piece as it
    /// arrives. A refusal is returned as an answer, see StreamAccumulator::isRefusal; any other answer has
    /// text. Throws ClaudeError, platform::HttpError and platform::CancellationError. No error contains the
    /// key, which is sent to the endpoint only: redirects are not followed.
    StreamAccumulator send(std::string_view system, const JSONValue::Array& messages,
                           const std::string& apiKey, const TextReceiver& onText = {}) const;
};

} // namespace lavena
