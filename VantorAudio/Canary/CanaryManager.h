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

class AnswerCheck;
class VadManager;

struct CanaryModels {
    platform::MLModel preprocessor, encoder, decoder, projection;
    Tokenizer tokenizer;

    /// Returns the folder. Throws as ModelHub does.
    static platform::Path download(CanaryPrecision precision, bool force = false,
                                   const ProgressHandler& progressHandler = {});
    static bool modelsExist(const platform::Path& folder, CanaryPrecision precision);
    /// Throws ASRError `processingFailed` for a model that is missing, MLModelError, and as Tokenizer does.
    static CanaryModels load(const platform::Path& folder, CanaryPrecision precision);
    static CanaryModels downloadAndLoad(CanaryPrecision precision,
                                        const ProgressHandler& progressHandler = {});
};

/// Writes down what is said in 25 languages, or translates it from or to English. Sound is 16 kHz mono.
///
///     const auto recognizer = CanaryManager::load(CanaryPrecision::int8, CanaryLanguage::german);
///     recognizer.transcribe(samples, VadManager(), CanaryConfig::vadSegmentation(0.5));
///
/// The networks hear 15 s at a time. Without a detector of pauses, longer sound is heard in windows that
/// overlap, which suits no translation. It keeps nothing between calls; any thread. Throws ASRError
/// `processingFailed`, MLModelError and CancellationError.
class CanaryManager {
public:
    /// Throws for an empty prompt.
    CanaryManager(CanaryModels models, CanaryConfig::Prompt prompt);
    CanaryManager(CanaryModels models, CanaryLanguage source, CanaryLanguage target, bool pnc = true)
        : CanaryManager(std::move(models), CanaryConfig::makePrompt(source, target, pnc)) {}
    /// Fetches the models if need be. Throws as CanaryModels does, too.
    static CanaryManager load(CanaryPrecision precision, CanaryLanguage source, CanaryLanguage target,
                              bool pnc = true, const ProgressHandler& progressHandler = {}) {
        return {CanaryModels::downloadAndLoad(precision, progressHandler), source, target, pnc};
    }
    /// For speech that is written down in its own language.
    static CanaryManager load(CanaryPrecision precision, CanaryLanguage language = CanaryLanguage::english,
                              const ProgressHandler& progressHandler = {}) {
        return load(precision, language, language, true, progressHandler);
    }

    std::string transcribe(std::span<const float> audio) const;
    /// Only what is said in these stretches; pauses between them that are heard along cost nothing.
    std::string transcribe(std::span<const float> audio, std::span<const VadSegment> speechSegments) const;
    /// Finds the stretches first; throws VadError, too.
    std::string transcribe(std::span<const float> audio, const VadManager& vad,
                           const VadSegmentationConfig& segmentation) const;
    /// Files of any format; throw as AudioConverter does, too.
    std::string transcribe(const platform::Path& file) const;
    std::string transcribe(const platform::Path& file, const VadManager& vad,
                           const VadSegmentationConfig& segmentation) const;

    /// Joins what two windows that overlap have heard: behind the longest run, of at least `minMatch` tokens,
    /// that the last `windowTokens` of the first share with the first ones of the second, the second goes on.
    static std::vector<int> mergeTokenStreams(const std::vector<int>& prefix, const std::vector<int>& suffix,
                                              std::size_t windowTokens, int minMatch);

    struct SampleRange {
        std::int64_t start = 0, end = 0;
        bool operator==(const SampleRange&) const = default;
    };
    /// Joins ranges, in order and apart from each other, as long as they fit into `maxSamples` together.
    static std::vector<SampleRange> packSegments(std::span<const SampleRange> ranges,
                                                 std::int64_t maxSamples);

private:
    using Tokens = std::vector<int>;
    Tokens transcribeWindow(std::span<const float> audio, AnswerCheck& answers) const;
    Tokens transcribeOverlapping(std::span<const float> audio, AnswerCheck& answers) const;
    Tokens greedyDecode(const platform::MLMultiArray& embeddings, const platform::MLMultiArray& mask,
                        AnswerCheck& answers) const;
    std::string detokenize(const Tokens& tokens) const;

    const CanaryModels models_;
    const CanaryConfig::Prompt prompt_;
};

} // namespace vantor
