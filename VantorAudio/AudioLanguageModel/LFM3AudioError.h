#pragma once

#include "Platform/System/Error.h"

#include <cstdint>
#include <string>

namespace vantor {

/// Thrown by the audio language model, in addition to the errors of models, files and the hub.
class LFM3AudioError : public platform::Error {
public:
    enum class Case {
        unsupportedPlatform,
        modelNotFound,
        invalidModel,
        contextFull,
        processingFailed,
        speechNotLoaded, ///< the models for speech output are missing
        liveSessionActive,
        noLiveSession,
    };

    static LFM3AudioError unsupportedPlatform(const std::string& message);
    static LFM3AudioError modelNotFound(const std::string& missing);
    static LFM3AudioError invalidModel(const std::string& detail);
    static LFM3AudioError contextFull(std::int64_t needed, std::int64_t available);
    static LFM3AudioError processingFailed(const std::string& detail);
    static LFM3AudioError speechNotLoaded();
    static LFM3AudioError liveSessionActive();
    static LFM3AudioError noLiveSession();

    Case kind;

private:
    LFM3AudioError(Case kind, const std::string& text) : Error(text), kind(kind) {}
};

} // namespace vantor
