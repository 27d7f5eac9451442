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

class NanCheck;
class VadManager;

struct CanaryModels {
    platform::MLModel preprocessor, encoder, decoder, projection;
    Tokenizer tokenizer;

    /// Returns the folder. Throws like ModelHub.
    static platform::Path download(CanaryPrecision precision, bool force = false,
                                   const ProgressHandler& progressHandler = {});
    static bool modelsExist(const platform::Path& folder, CanaryPrecision precision);
    /// Throws ASRError `processingFailed` if a model is missing, MLModelError, and the errors of Tokenizer.
    static CanaryModels load(const platform::Path& folder, CanaryPrecision precision);
    static CanaryModels downloadAndLoad(CanaryPrecision precision,
                                        const ProgressHandler& progressHandler = {});
};

/// Transcribes speech in 25 languages, or translates it from or to English. Sound is 16 kHz mono.
///
///     const auto recognizer = CanaryManager::load(CanaryPrecision::int8, CanaryLanguage::german);
///     recognizer.transcribe(samples, VadManager(), CanaryConfig::vadSegmentation(0.5));
///
/// The networks process 15 s at a time. Without a detector of pauses, longer sound is cut into overlapping
/// windows, which doesn't suit translations. Stateless and thread-safe. Throws ASRError `processingFailed`,
/// MLModelError and CancellationError.
class CanaryManager {
public:
    /// Throws for an empty prompt.
    CanaryManager(CanaryModels models, CanaryConfig::Prompt prompt);
    CanaryManager(CanaryModels models, CanaryLanguage source, CanaryLanguage target, bool pnc = true)
        : CanaryManager(std::move(models), CanaryConfig::makePrompt(source, target, pnc)) {}
    /// Downloads the models if necessary. Also throws like CanaryModels.
    static CanaryManager load(CanaryPrecision precision, CanaryLanguage source, CanaryLanguage target,
                              bool pnc = true, const ProgressHandler& progressHandler = {}) {
        return {CanaryModels::downloadAndLoad(precision, progressHandler), source, target, pnc};
    }
    /// For transcription without translation.
    static CanaryManager load(CanaryPrecision precision, CanaryLanguage language = CanaryLanguage::english,
                              const ProgressHandler& progressHandler = {}) {
        return load(precision, language, language, true, progressHandler);
    }

    std::string transcribe(std::span<const float> audio) const;
    /// Transcribes only these segments, and the pauses between those that fit into one window together.
    std::string transcribe(std::span<const float> audio, std::span<const VadSegment> speechSegments) const;
    /// Finds the segments first. Also throws VadError.
    std::string transcribe(std::span<const float> audio, const VadManager& vad,
                           const VadSegmentationConfig& segmentation) const;
    /// Accept files of any format. Also throw like AudioConverter.
    std::string transcribe(const platform::Path& file) const;
    std::string transcribe(const platform::Path& file, const VadManager& vad,
                           const VadSegmentationConfig& segmentation) const;

    /// Joins the tokens of two overlapping windows. Looks for the longest run of at least `minMatch` tokens
    /// that is in both the last `windowTokens` of `prefix` and the first ones of `suffix`, and appends what
    /// follows it in `suffix`.
    static std::vector<int> mergeTokenStreams(const std::vector<int>& prefix, const std::vector<int>& suffix,
                                              std::size_t windowTokens, int minMatch);

    struct SampleRange {
        std::int64_t start = 0, end = 0;
        bool operator==(const SampleRange&) const = default;
    };
    /// Merges consecutive ranges as long as they fit into `maxSamples`. They must be sorted and not overlap.
    static std::vector<SampleRange> packSegments(std::span<const SampleRange> ranges,
                                                 std::int64_t maxSamples);

private:
    using Tokens = std::vector<int>;
    Tokens transcribeWindow(std::span<const float> audio, NanCheck& answers) const;
    Tokens transcribeOverlapping(std::span<const float> audio, NanCheck& answers) const;
    Tokens greedyDecode(const platform::MLMultiArray& embeddings, const platform::MLMultiArray& mask,
                        NanCheck& answers) const;
    std::string detokenize(const Tokens& tokens) const;

    const CanaryModels models_;
    const CanaryConfig::Prompt prompt_;
};

} // namespace vantor
