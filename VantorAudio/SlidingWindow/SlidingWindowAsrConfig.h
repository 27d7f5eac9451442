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

/// How live sound is cut into windows, and when their text is confirmed. With the defaults, each window has
/// 11 s of new sound and 2 s of context on both sides. Durations are in seconds.
///
/// A window with a high confidence confirms all text before its own. The next window may still change the
/// window's own text.
struct SlidingWindowAsrConfig {
    double chunkSeconds = 11;              ///< new sound in each window
    double hypothesisChunkSeconds = 2;     ///< not used here; callers may read it
    double leftContextSeconds = 2;         ///< earlier sound that is decoded again
    double rightContextSeconds = 2;        ///< later sound that is decoded in advance
    double minContextForConfirmation = 10; ///< sound needed to confirm text; matters only for short windows
    double confirmationThreshold = 0.85;   ///< confidence that a window needs to confirm earlier text
    std::optional<TdtConfig> tdtConfig = {};
    std::optional<Language> language = {};

    /// Returns settings that confirm text earlier, from a confidence of 0.8 on.
    static SlidingWindowAsrConfig streaming();
    static SlidingWindowAsrConfig custom(double chunkDuration, double confirmationThreshold);
    SlidingWindowAsrConfig applying(const TdtConfig& tdtConfig) const;
    SlidingWindowAsrConfig applying(std::optional<Language> language) const;

    /// Returns a window's length in samples: the sum of the three durations, each rounded down. Empty if one
    /// is impossibly long.
    std::optional<std::int64_t> windowSamples() const;
    ASRConfig asrConfig() const;
    /// Throws SlidingWindowAsrError `invalidConfiguration` if a window exceeds 15 s, the models' limit.
    void validate() const;
    bool operator==(const SlidingWindowAsrConfig&) const = default;
};

/// The result of one window.
struct SlidingWindowTranscriptionUpdate {
    std::string text;
    bool isConfirmed = false; ///< whether the window has confirmed earlier text; `text` may still change
    float confidence = 0;
    platform::Date timestamp;
    std::vector<int> tokenIds;             ///< including "<unk>", for text that the vocabulary lacks
    std::vector<TokenTiming> tokenTimings; ///< times since the last reset; without "<unk>"
    /// What the user's vocabulary has changed; see ASRResult.
    std::optional<std::vector<std::string>> ctcDetectedTerms, ctcAppliedTerms;
    std::optional<std::vector<RescoringResult>> ctcReplacements;
    std::string confirmedTranscript, volatileTranscript; ///< both transcripts after this window

    std::vector<std::string> tokens() const;
};

/// An error of SlidingWindowAsrManager.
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
