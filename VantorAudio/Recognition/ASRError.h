#pragma once

#include "Platform/System/Error.h"
#include "Platform/System/Path.h"

#include <string>

namespace vantor {

/// An error of a recogniser. Many functions also throw errors of models, files and the hub, which have
/// classes of their own.
class ASRError : public platform::Error {
public:
    enum class Case {
        processingFailed,
        unsupportedPlatform,
        streamingConversionFailed,
        fileAccessFailed,
        encoderInstantiationFailed, ///< despite its name: the encoder was created, but returns only zeros
        notInitialized,             ///< no models are loaded
        invalidAudioData,           ///< the sound is shorter than `minimumAudioDurationSeconds`
        modelLoadFailed,
        modelCompilationFailed,
    };

    static ASRError processingFailed(const std::string& message);
    static ASRError unsupportedPlatform(const std::string& message);
    static ASRError streamingConversionFailed(const std::exception& cause);
    static ASRError fileAccessFailed(const platform::Path& file, const std::exception& cause);
    static ASRError encoderInstantiationFailed(const std::string& message);
    static ASRError notInitialized();
    static ASRError invalidAudioData();
    static ASRError modelLoadFailed();
    static ASRError modelCompilationFailed();

    Case kind;

private:
    ASRError(Case kind, const std::string& text) : Error(text), kind(kind) {}
};

} // namespace vantor
