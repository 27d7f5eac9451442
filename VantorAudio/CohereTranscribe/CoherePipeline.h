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

class AnswerCheck;

/// Writes down speech in 14 languages, 16 kHz mono, of any length with `transcribeLong`. It keeps nothing
/// between calls; any thread. Throws CohereAsrError, MLModelError and CancellationError.
class CoherePipeline {
public:
    /// Decoders whose memory of what they wrote lies with their caller.
    enum class DecoderVariant { v3, v2, v1 };
    static std::string compiledFileName(DecoderVariant variant);
    /// Whether the decoder's mask spans the whole memory, or grows by one place a step.
    static constexpr bool usesStaticSelfMask(DecoderVariant variant) { return variant != DecoderVariant::v1; }

    struct LoadedModels {
        platform::MLModel encoder, decoder;
        TokenPieces vocabulary;
        DecoderVariant decoderVariant = DecoderVariant::v3;
        std::int64_t cacheLength = 0; ///< places in the decoder's memory: one a token, the prompt's included
        platform::MLMultiArrayDataType cacheDataType = platform::MLMultiArrayDataType::float16;
        platform::MLComputeUnits encoderComputeUnits = platform::MLComputeUnits::cpuAndNeuralEngine;
        platform::MLComputeUnits decoderComputeUnits = platform::MLComputeUnits::cpuAndNeuralEngine;
    };
    struct LoadOptions {
        DecoderVariant decoderVariant = DecoderVariant::v3;
        std::optional<platform::MLComputeUnits> computeUnits = {}; ///< of both
        std::optional<platform::MLComputeUnits> encoderComputeUnits = {};
        std::optional<platform::MLComputeUnits> decoderComputeUnits = {};
    };
    /// The three folders may be one. Throws platform::FileError and platform::JsonError, too.
    static LoadedModels loadModels(const platform::Path& encoderDir, const platform::Path& decoderDir,
                                   const platform::Path& vocabDir, const LoadOptions& options);
    /// How many places the decoder's memory has; `path` is for messages.
    static std::int64_t probeCacheLength(const platform::MLModel& decoder, DecoderVariant variant,
                                         const platform::Path& path);

    explicit CoherePipeline(CohereMelSpectrogram mel) : mel_(std::move(mel)) {}

    struct Options {
        CohereAsrConfig::Language language = CohereAsrConfig::Language::english;
        std::optional<std::int64_t> maxNewTokens = {}; ///< a window; else as many as the memory holds
        float repetitionPenalty = 1;                   ///< more than 1 makes repetitions less likely
        std::int64_t noRepeatNgram = 0;                ///< so many tokens never come twice in the same order
    };
    struct TranscriptionResult {
        std::string text;
        std::vector<int> tokenIds;
        double encoderSeconds = 0, decoderSeconds = 0, totalSeconds = 0;
        int cappedWindows = 0; ///< those that were cut off at the limit of tokens: speech is missing
    };
    /// Hears the first 35 s.
    TranscriptionResult transcribe(std::span<const float> audio, const LoadedModels& models,
                                   const Options& options) const;
    /// Hears everything, in windows of 35 s that overlap by 5 s.
    TranscriptionResult transcribeLong(std::span<const float> audio, const LoadedModels& models,
                                       const Options& options) const;

    /// Joins what two windows that overlap have heard, at the longest run, of at least `minMatch` tokens,
    /// that the last `windowTokens` of the first share with the first ones of the second.
    static std::vector<int> mergeTokenStreams(const std::vector<int>& prefix, const std::vector<int>& suffix,
                                              std::size_t windowTokens, int minMatch);

    static void applyRepetitionPenalty(std::span<float> scores, std::span<const int> history, float penalty);
    /// Rules out every token that would complete `n` tokens which stand in the history already.
    static void applyNoRepeatNgram(std::span<float> scores, std::span<const int> history, std::int64_t n);
    static std::string convertTokensToText(std::span<const int> ids, const TokenPieces& vocabulary);

private:
    struct DecodeOutput {
        std::vector<int> tokens = {};
        bool hitCap = false;
    };
    /// Adds the window's times and caps to `result`.
    DecodeOutput transcribeWindow(std::span<const float> audio, const LoadedModels& models,
                                  const Options& options, TranscriptionResult& result,
                                  AnswerCheck& answers) const;
    static DecodeOutput decodeCacheExternal(const platform::MLMultiArray& hidden, std::int64_t validFrames,
                                            std::int64_t stepBudget, const LoadedModels& models,
                                            const Options& options, AnswerCheck& answers);

    const CohereMelSpectrogram mel_;
};

} // namespace vantor
