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
    /// The releases of the decoder, newest first. None of them remembers earlier tokens itself: they return
    /// this memory, the KV cache, after each token, and get it back with the next one.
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
        std::optional<platform::MLComputeUnits> computeUnits = {}; ///< for both networks, unless set below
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
        std::int64_t noRepeatNgram = 0; ///< no sequence of this many tokens recurs in a window; 0 allows all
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

    /// Joins the tokens of two overlapping windows of sound.
    ///
    /// The overlap is the longest run of tokens that both have, searched for in the last `windowTokens`
    /// tokens of `prefix` and the first `windowTokens` of `suffix`. Returns `prefix` up to the end of this
    /// run, then what follows the run in `suffix`. If the run has fewer than `minMatch` tokens, or is far
    /// from where the windows meet, returns all tokens.
    static std::vector<int> mergeTokenStreams(const std::vector<int>& prefix, const std::vector<int>& suffix,
                                              std::size_t windowTokens, int minMatch);

    /// Lowers the scores of tokens that are already in the history, so that they are less likely to be
    /// repeated. A penalty of 1 changes nothing.
    static void applyRepetitionPenalty(std::span<float> scores, std::span<const int> history, float penalty);
    /// Rules out every token that would complete a sequence of `n` tokens that is already in the history.
    static void applyNoRepeatNgram(std::span<float> scores, std::span<const int> history, std::int64_t n);
    static std::string convertTokensToText(std::span<const int> ids, const TokenPieces& vocabulary);

private:
    /// The text of one window of sound.
    struct DecodeOutput {
        std::vector<int> tokens = {};
        bool hitCap = false;                           ///< the text was cut off at the token limit
        double encoderSeconds = 0, decoderSeconds = 0; ///< set by `transcribeWindow`
    };
    DecodeOutput transcribeWindow(std::span<const float> audio, const LoadedModels& models,
                                  const Options& options, NanCounter& nanCounter) const;
    /// Finds up to `maxTokens` tokens in the encoder's output `hidden`. The decoder's KV cache is external:
    /// this function stores it between the steps, and passes it to the model at each step.
    static DecodeOutput decodeCacheExternal(const platform::MLMultiArray& hidden, std::int64_t validFrames,
                                            std::int64_t maxTokens, const LoadedModels& models,
                                            const Options& options, NanCounter& nanCounter);

    const CohereMelSpectrogram mel_;
};

} // namespace vantor
