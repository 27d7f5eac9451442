#pragma once

#include "Platform/System/Date.h"
#include "Platform/System/Error.h"
#include "VantorAudio/Foundation/AudioSampleSource.h"
#include "VantorAudio/Recognition/ASRResult.h"
#include "VantorAudio/Transducer/ASRConfig.h"
#include "VantorAudio/Transducer/TokenLanguageFilter.h"

#include <cstdint>
#include <exception>
#include <optional>
#include <string>
#include <vector>

namespace vantor {

/// How live sound is cut into windows, and when their text counts as certain. Durations are seconds.
struct SlidingWindowAsrConfig {
    double chunkSeconds = 11;              ///< new sound in each window
    double hypothesisChunkSeconds = 2;     ///< carried for callers
    double leftContextSeconds = 2;         ///< heard again before it
    double rightContextSeconds = 2;        ///< heard ahead behind it
    double minContextForConfirmation = 10; ///< so much sound must have come before text can be confirmed
    double confirmationThreshold = 0.85;   ///< the least confidence that confirms
    std::optional<TdtConfig> tdtConfig = {};
    std::optional<Language> language = {};

    /// For text that is confirmed sooner.
    static SlidingWindowAsrConfig streaming();
    static SlidingWindowAsrConfig custom(double chunkDuration, double confirmationThreshold);
    SlidingWindowAsrConfig applying(const TdtConfig& tdtConfig) const;
    SlidingWindowAsrConfig applying(std::optional<Language> language) const;

    /// In samples, each duration cut to whole ones. Nothing for durations that no sound has.
    std::optional<std::int64_t> windowSamples() const;
    ASRConfig asrConfig() const;
    /// Throws SlidingWindowAsrError `invalidConfiguration` for windows longer than the models take.
    void validate() const;
    bool operator==(const SlidingWindowAsrConfig&) const = default;
};

/// What became of one window.
struct SlidingWindowTranscriptionUpdate {
    std::string text;
    bool isConfirmed = false;
    float confidence = 0;
    platform::Date timestamp;
    std::vector<int> tokenIds;
    std::vector<TokenTiming> tokenTimings; ///< in the stream; without unknown tokens
    std::optional<std::vector<std::string>> ctcDetectedTerms, ctcAppliedTerms;
    std::optional<std::vector<RescoringResult>> ctcReplacements;
    std::string confirmedTranscript, volatileTranscript; ///< of the stream, after this window

    std::vector<std::string> tokens() const;
};

class SlidingWindowAsrError : public platform::Error {
public:
    enum class Case {
        streamAlreadyExists,
        audioBufferProcessingFailed,
        audioConversionFailed,
        modelProcessingFailed,
        invalidConfiguration,
        modelsNotLoaded,
        bufferOverflow,
    };

    static SlidingWindowAsrError streamAlreadyExists(AudioSource source);
    static SlidingWindowAsrError audioBufferProcessingFailed(const std::exception& cause);
    static SlidingWindowAsrError audioConversionFailed(const std::exception& cause);
    static SlidingWindowAsrError modelProcessingFailed(const std::exception& cause);
    static SlidingWindowAsrError invalidConfiguration(const std::string& message);
    static SlidingWindowAsrError modelsNotLoaded();
    static SlidingWindowAsrError bufferOverflow();

    Case kind;

private:
    SlidingWindowAsrError(Case kind, const std::string& text) : Error(text), kind(kind) {}
};

} // namespace vantor
