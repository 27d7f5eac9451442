#pragma once

#include "Platform/Models/MLModel.h"
#include "Platform/System/Path.h"
#include "VantorAudio/CohereTranscribe/CohereAsrConfig.h"
#include "VantorAudio/CohereTranscribe/CohereMelSpectrogram.h"
#include "VantorAudio/Recognition/Tokenizer.h"

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace vantor {

class NanCounter;

/// Transcribes speech in 14 languages. Sound is 16 kHz mono. Stateless and thread-safe. Throws
/// CohereAsrError, MLModelError and CancellationError.
class CoherePipeline {
public:
    /// Versions of the decoder. To remember earlier tokens, a decoder has a KV cache: arrays that are both
    /// inputs and outputs.
    enum class DecoderVariant { v3, v2, v1 };
    static std::string compiledFileName(DecoderVariant variant);
    /// Whether the decoder's attention mask always spans the whole cache. Otherwise it grows with each token.
    static constexpr bool usesStaticSelfMask(DecoderVariant variant) { return variant != DecoderVariant::v1; }

    struct LoadedModels {
        platform::MLModel encoder, decoder;
        TokenPieces vocabulary;
        DecoderVariant decoderVariant = DecoderVariant::v3;
        std::int64_t cacheLength = 0; ///< slots of the KV cache: one per token, including the prompt's
        platform::MLMultiArrayDataType cacheDataType = platform::MLMultiArrayDataType::float16;
        platform::MLComputeUnits encoderComputeUnits = platform::MLComputeUnits::cpuAndNeuralEngine;
        platform::MLComputeUnits decoderComputeUnits = platform::MLComputeUnits::cpuAndNeuralEngine;
    };
    struct LoadOptions {
        DecoderVariant decoderVariant = DecoderVariant::v3;
        std::optional<platform::MLComputeUnits> computeUnits = {}; ///< default for the next two
        std::optional<platform::MLComputeUnits> encoderComputeUnits = {};
        std::optional<platform::MLComputeUnits> decoderComputeUnits = {};
    };
    /// The three folders may be the same. Also throws platform::FileError and platform::JsonError.
    static LoadedModels loadModels(const platform::Path& encoderDir, const platform::Path& decoderDir,
                                   const platform::Path& vocabDir, const LoadOptions& options);
    /// Returns the number of slots in the decoder's KV cache. `path` is for messages.
    static std::int64_t probeCacheLength(const platform::MLModel& decoder, DecoderVariant variant,
                                         const platform::Path& path);

    explicit CoherePipeline(CohereMelSpectrogram mel) : mel_(std::move(mel)) {}

    struct Options {
        CohereAsrConfig::Language language = CohereAsrConfig::Language::english;
        std::optional<std::int64_t> maxNewTokens = {}; ///< per window; default: as many as fit the cache
        float repetitionPenalty = 1;                   ///< more than 1 makes repetitions less likely
        std::int64_t noRepeatNgram = 0; ///< no sequence of so many tokens recurs in a window; 0 allows all
    };
    struct TranscriptionResult {
        std::string text;
        std::vector<int> tokenIds;
        double encoderSeconds = 0, decoderSeconds = 0, totalSeconds = 0;
        int cappedWindows = 0; ///< windows cut off at the token limit, so speech may be missing
    };
    /// Transcribes only the first 35 s.
    TranscriptionResult transcribe(std::span<const float> audio, const LoadedModels& models,
                                   const Options& options) const;
    /// Transcribes sound of any length, in windows of 35 s that overlap by 5 s.
    TranscriptionResult transcribeLong(std::span<const float> audio, const LoadedModels& models,
                                       const Options& options) const;

    /// Joins the tokens of two overlapping windows.
    ///
    /// To find the overlap, looks for the longest run of tokens that is in both the last `windowTokens` of
    /// `prefix` and the first `windowTokens` of `suffix`. Cuts both lists there. If there is no suitable run
    /// of at least `minMatch` tokens, appends all of `suffix`.
    static std::vector<int> mergeTokenStreams(const std::vector<int>& prefix, const std::vector<int>& suffix,
                                              std::size_t windowTokens, int minMatch);

    /// Lowers the scores of tokens that are already in the history, so that they are less likely to be
    /// repeated. A penalty of 1 changes nothing.
    static void applyRepetitionPenalty(std::span<float> scores, std::span<const int> history, float penalty);
    /// Rules out every token that would complete a sequence of `n` tokens that is already in the history.
    static void applyNoRepeatNgram(std::span<float> scores, std::span<const int> history, std::int64_t n);
    static std::string convertTokensToText(std::span<const int> ids, const TokenPieces& vocabulary);

private:
    struct DecodeOutput {
        std::vector<int> tokens = {};
        bool hitCap = false;
    };
    /// Adds the window's durations to `result`, and counts the window if it was cut off.
    DecodeOutput transcribeWindow(std::span<const float> audio, const LoadedModels& models,
                                  const Options& options, TranscriptionResult& result,
                                  NanCounter& nanCounter) const;
    static DecodeOutput decodeCacheExternal(const platform::MLMultiArray& hidden, std::int64_t validFrames,
                                            std::int64_t stepBudget, const LoadedModels& models,
                                            const Options& options, NanCounter& nanCounter);

    const CohereMelSpectrogram mel_;
};

} // namespace vantor
