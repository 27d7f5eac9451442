#pragma once

#include "LavenaCore/Assistant/ClaudeRequest.h"
#include "LavenaCore/Assistant/StreamAccumulator.h"

#include <functional>
#include <string>
#include <string_view>

namespace lavena {

/// Asks the Messages API. Keeps nothing between calls; any thread.
struct ClaudeClient {
    using TextReceiver = std::function<void(std::string_view)>;

    ClaudeConfig config;
    int maxRetries = 2;               ///< after failures that may pass
    double retryBaseDelaySeconds = 1; ///< before the first retry; three times as long before each further one

    /// Blocks until the answer is whole and hands on its text as it arrives, on the caller's thread. A
    /// refusal is returned as an answer, see StreamAccumulator::isRefusal; any other answer has text. Throws
    /// ClaudeError, and platform::HttpError and platform::CancellationError as they come. No error holds the
    /// key, and it goes to the endpoint only: redirects are not followed.
    StreamAccumulator send(std::string_view system, const JSONValue::Array& messages,
                           const std::string& apiKey, const TextReceiver& onText = {}) const;
};

} // namespace lavena
