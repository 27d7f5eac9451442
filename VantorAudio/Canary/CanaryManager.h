#pragma once

#include "Platform/Models/MLModel.h"
#include "Platform/System/Path.h"
#include "VantorAudio/Canary/CanaryConfig.h"
#include "VantorAudio/ModelHub/DownloadProgress.h"
#include "VantorAudio/ModelHub/ModelNames.h"
#include "VantorAudio/Recognition/Tokenizer.h"

#include <cstdint>
#include <span>
#include <string>
#include <vector>

namespace vantor {

class NanCounter;
class VadManager;

/// The networks of Canary with their tokenizer.
struct CanaryModels {
    platform::MLModel preprocessor, encoder, decoder, projection;
    Tokenizer tokenizer;

    /// Downloads what is missing, or everything with `force`. Returns the folder. Throws like ModelHub.
    static platform::Path download(CanaryPrecision precision, bool force = false,
                                   const ProgressHandler& progressHandler = {});
    static bool modelsExist(const platform::Path& folder, CanaryPrecision precision);
    /// Throws what MLModel and Tokenizer throw, and ASRError `processingFailed` if a model is missing.
    static CanaryModels load(const platform::Path& folder, CanaryPrecision precision);
    static CanaryModels downloadAndLoad(CanaryPrecision precision,
                                        const ProgressHandler& progressHandler = {});
};

/// Transcribes speech in 25 languages, or translates it from or to English. Sound is 16 kHz mono.
///
///     const auto recognizer = CanaryManager::load(CanaryPrecision::int8, CanaryLanguage::german);
///     const auto cutAtHalfSecondPauses = CanaryConfig::vadSegmentation(0.5);
///     recognizer.transcribe(samples, VadManager(), cutAtHalfSecondPauses);
///
/// The networks process 15 s at a time. With a VadManager, longer sound is usually cut at pauses. Without
/// one, it is cut into overlapping windows, which doesn't suit translations.
///
/// Stateless and thread-safe. Throws ASRError `processingFailed`, MLModelError and CancellationError.
class CanaryManager {
public:
    /// Throws for an empty prompt.
    CanaryManager(CanaryModels models, CanaryConfig::Prompt prompt);
    /// Writes speech in the language `source` as text in `target`, with punctuation and capitals if `pnc`.
    CanaryManager(CanaryModels models, CanaryLanguage source, CanaryLanguage target, bool pnc = true)
        : CanaryManager(std::move(models), CanaryConfig::makePrompt(source, target, pnc)) {}
    /// Downloads the models if necessary. Also throws like CanaryModels.
    static CanaryManager load(CanaryPrecision precision, CanaryLanguage source, CanaryLanguage target,
                              bool pnc = true, const ProgressHandler& progressHandler = {}) {
        return {CanaryModels::downloadAndLoad(precision, progressHandler), source, target, pnc};
    }
    /// Loads a recogniser that transcribes without translating.
    static CanaryManager load(CanaryPrecision precision, CanaryLanguage language = CanaryLanguage::english,
                              const ProgressHandler& progressHandler = {}) {
        constexpr bool pnc = true;
        return load(precision, language, language, pnc, progressHandler);
    }

    std::string transcribe(std::span<const float> audio) const;
    /// Transcribes only these segments. Consecutive ones that fit into one window of 15 s are decoded
    /// together, including the pauses between them.
    std::string transcribe(std::span<const float> audio, std::span<const VadSegment> speechSegments) const;
    /// Finds the segments of speech and transcribes them. Also throws VadError.
    std::string transcribe(std::span<const float> audio, const VadManager& vad,
                           const VadSegmentationConfig& segmentation) const;
    /// Both functions for files accept any format. They also throw like AudioConverter.
    std::string transcribe(const platform::Path& file) const;
    std::string transcribe(const platform::Path& file, const VadManager& vad,
                           const VadSegmentationConfig& segmentation) const;

    /// Joins the tokens of two overlapping windows: returns all of `prefix`, then what `suffix` adds.
    ///
    /// The overlap is the longest run of tokens that is in both the last `windowTokens` of `prefix` and the
    /// first `windowTokens` of `suffix`. Only what follows this run in `suffix` is appended, or all of
    /// `suffix` if no run has at least `minMatch` tokens.
    static std::vector<int> mergeTokenStreams(const std::vector<int>& prefix, const std::vector<int>& suffix,
                                              std::size_t windowTokens, int minMatch);

    struct SampleRange {
        std::int64_t start = 0, end = 0;
        bool operator==(const SampleRange&) const = default;
    };
    /// Merges consecutive ranges as long as the result has at most `maxSamples`. The ranges must be sorted
    /// and not overlap.
    static std::vector<SampleRange> packSegments(std::span<const SampleRange> ranges,
                                                 std::int64_t maxSamples);

private:
    using Tokens = std::vector<int>;
    Tokens transcribeWindow(std::span<const float> audio, NanCounter& nanCounter) const;
    Tokens transcribeOverlapping(std::span<const float> audio, NanCounter& nanCounter) const;
    Tokens greedyDecode(const platform::MLMultiArray& embeddings, const platform::MLMultiArray& mask,
                        NanCounter& nanCounter) const;
    std::string detokenize(const Tokens& tokens) const;

    const CanaryModels models_;
    const CanaryConfig::Prompt prompt_;
};

} // namespace vantor
