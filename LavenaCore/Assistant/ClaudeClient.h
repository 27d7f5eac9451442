#pragma once

#include "LavenaCore/Assistant/ClaudeRequest.h"
#include "LavenaCore/Assistant/StreamAccumulator.h"

#include <functional>
#include <string>
#include <string_view>

namespace lavena {

/// A client for the Messages API. Several threads may call `send` at once.
struct ClaudeClient {
    using TextReceiver = std::function<void(std::string_view)>;

    ClaudeConfig config;
    int maxRetries = 2;               ///< further attempts after temporary failures of the service
    double retryBaseDelaySeconds = 1; ///< pause before the first retry; tripled before each further one

    /// Sends the conversation and returns the answer. Meanwhile, `onText` is called on the caller's thread
    /// with each piece of text as it arrives. The answer has text unless the model refused, see
    /// StreamAccumulator::isRefusal(). The key is sent only to the endpoint: redirects are not followed.
    ///
    /// Throws ClaudeError, platform::HttpError and platform::CancellationError. No error contains the key.
    StreamAccumulator send(std::string_view system, const JSONValue::Array& messages,
                           const std::string& apiKey, const TextReceiver& onText = {}) const;
};

} // namespace lavena
