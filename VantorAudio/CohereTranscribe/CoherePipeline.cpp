#include "VantorAudio/CohereTranscribe/CoherePipeline.h"

#include "Platform/Compute/VectorMath.h"
#include "Platform/System/Date.h"
#include "Platform/Tasks/Cancellation.h"
#include "Platform/Text/Utf8.h"
#include "Platform/Text/WhiteSpace.h"
#include "VantorAudio/Foundation/NanCounter.h"
#include "VantorAudio/Recognition/SequenceMatcher.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <set>
#include <utility>

namespace vantor {

using namespace CohereAsrConfig;
using platform::MLMultiArray;
using platform::MLMultiArrayDataType;
using platform::clocks::steadySeconds;
using Case = CohereAsrError::Case;

namespace {

constexpr std::int64_t melFrames = 3500, encoderFrames = 438; ///< frames of a whole window
constexpr std::int64_t promptLength = std::tuple_size_v<Prompt>;

const AppLogger& pipelineLogger() {
    static const AppLogger instance("CoherePipeline");
    return instance;
}

/// Logs a warning if some results were NaN, and throws if all were.
void throwIfAllNaN(const NanCounter& nanCounter) {
    nanCounter.throwIfAllNaN("Cohere decoder", "tokens", pipelineLogger(), [](const std::string& message) {
        return CohereAsrError(Case::decodingFailed, message);
    });
}

/// Returns a mask that lets the decoder see only the first positions. The others get a score so low that they
/// don't count.
MLMultiArray attentionMask(std::int64_t length, std::int64_t visibleCount, MLMultiArrayDataType type) {
    std::vector<float> values(std::size_t(length), -10'000);
    std::fill_n(values.begin(), std::clamp<std::int64_t>(visibleCount, 0, length), 0.0f);
    const MLMultiArray::Shape shape{1, 1, 1, length};
    MLMultiArray mask(shape, type);
    mask.copyFrom(MLMultiArray::ofFloats(shape, values));
    return mask;
}

/// Gives a token a score so low that it is never chosen.
void ruleOut(std::span<float> scores, int id) {
    if (id >= 0 && id < std::ssize(scores)) scores[std::size_t(id)] = -1e9f;
}

/// Returns the byte that a piece such as "<0xC3>" stands for.
std::optional<char> parseByteFallback(std::string_view piece) {
    if (piece.size() != 6 || !piece.starts_with("<0x") || !piece.ends_with('>')) return std::nullopt;
    unsigned char byte = 0;
    const char* const end = piece.data() + 5;
    const auto [rest, error] = std::from_chars(piece.data() + 3, end, byte, 16);
    return error == std::errc() && rest == end ? std::optional(char(byte)) : std::nullopt;
}

} // namespace

void CoherePipeline::applyRepetitionPenalty(std::span<float> scores, std::span<const int> history,
                                            float penalty) {
    if (penalty == 1) return;
    for (const int id : std::set<int>(history.begin(), history.end())) {
        if (id < 0 || id >= std::ssize(scores)) continue;
        float& score = scores[std::size_t(id)];
        score = score >= 0 ? score / penalty : score * penalty;
    }
}

void CoherePipeline::applyNoRepeatNgram(std::span<float> scores, std::span<const int> history,
                                        std::int64_t n) {
    if (n < 1 || n > std::ssize(history)) return;
    const auto length = std::size_t(n - 1);
    const auto lastTokens = history.last(length);
    for (std::size_t start = 0; start + length < history.size(); ++start)
        if (std::ranges::equal(history.subspan(start, length), lastTokens))
            ruleOut(scores, history[start + length]);
}

std::string CoherePipeline::convertTokensToText(std::span<const int> ids, const TokenPieces& vocabulary) {
    std::string text, bytes;
    const auto flush = [&] { text += platform::utf8::repaired(std::exchange(bytes, {})); };
    for (const int id : ids) {
        const bool isSpecial = id <= SpecialTokens::startToken; // the tokens 0 to 4 stand for no text
        const auto found = vocabulary.find(id);
        if (isSpecial || found == vocabulary.end()) continue;
        const std::string& piece = found->second;
        if (piece.empty() || piece.starts_with("<|")) continue;
        if (const auto byte = parseByteFallback(piece)) {
            bytes += *byte;
        } else {
            flush();
            text += piece;
        }
    }
    flush();
    text = platform::text::replacing(text, "▁", " ");
    return std::string(platform::text::trimmed(text, platform::text::Space::blanks));
}

CoherePipeline::DecodeOutput
CoherePipeline::decodeCacheExternal(const MLMultiArray& hidden, std::int64_t validFrames,
                                    std::int64_t maxTokens, const LoadedModels& models,
                                    const Options& options, NanCounter& nanCounter) {
    const std::int64_t slots = models.cacheLength;
    // Each step feeds one token to the decoder. The prompt's last step already yields the first new token.
    const std::int64_t steps = std::min(slots, promptLength + maxTokens - 1);
    const MLMultiArrayDataType type = models.cacheDataType;
    std::map<std::string, platform::MLFeatureValue> inputs{
        {"encoder_hidden_states", hidden},
        {"cross_attention_mask", attentionMask(hidden.shape()[1], validFrames, type)}};
    std::vector<std::pair<std::string, std::int64_t>> caches; ///< names and layers of the KV cache's arrays
    for (std::int64_t layer = 0; layer < numDecoderLayers; ++layer)
        for (const char* kind : {"k", "v"}) {
            caches.emplace_back(fmt::format("{}_cache_{}", kind, layer), layer);
            inputs.emplace(caches.back().first, MLMultiArray({1, numDecoderHeads, slots, headDim}, type));
        }

    const Prompt prompt = promptSequence(options.language);
    DecodeOutput output{.hitCap = true}; // until the text's end is found
    std::vector<int> history;
    int token = prompt[0];
    for (std::int64_t step = 0; step < steps; ++step) {
        platform::checkCancellation();
        inputs.insert_or_assign("input_id", MLMultiArray::ofInts({1, 1}, {token}));
        inputs.insert_or_assign("position_id", MLMultiArray::ofInts({1, 1}, {std::int32_t(step)}));
        const std::int64_t maskLength = usesStaticSelfMask(models.decoderVariant) ? slots : step + 1;
        inputs.insert_or_assign("attention_mask", attentionMask(maskLength, step + 1, type));
        const auto answer = models.decoder.prediction(platform::MLDictionaryFeatureProvider(inputs));
        const auto logits = answer->multiArray("logits");
        if (!logits) throw CohereAsrError(Case::decodingFailed, "Decoder output missing 'logits'");

        // The prompt's tokens are fed first. Until the last of them, the scores don't matter.
        if (step + 1 < promptLength) {
            history.push_back(token);
            token = prompt[std::size_t(step + 1)];
        } else {
            std::vector<float> scores = logits->toFloats();
            const bool isValid = nanCounter.check(scores);
            if (!isValid) return {.tokens = std::move(output.tokens), .hitCap = false};
            // `token` joins the history only after the penalty, so that a word can be repeated, as in "very
            // very". The search for repeated sequences needs the complete history.
            applyRepetitionPenalty(scores, history, options.repetitionPenalty);
            history.push_back(token);
            applyNoRepeatNgram(scores, history, options.noRepeatNgram);
            token = int(platform::indexOfGreatest(scores));
            if (token == SpecialTokens::eosToken) {
                output.hitCap = false;
                return output;
            }
            output.tokens.push_back(token);
        }
        for (const auto& [name, layer] : caches) {
            auto updated = answer->multiArray(name + "_out");
            if (!updated)
                throw CohereAsrError(Case::decodingFailed,
                                     fmt::format("Missing updated cache for layer {}", layer));
            inputs.insert_or_assign(name, *std::move(updated));
        }
    }
    return output;
}

CoherePipeline::DecodeOutput CoherePipeline::transcribeWindow(std::span<const float> audio,
                                                              const LoadedModels& models,
                                                              const Options& options,
                                                              NanCounter& nanCounter) const {
    const auto features = CohereMelSpectrogram::padOrTruncate(mel_.compute(audio), melFrames);
    if (features.validFrames < 1)
        throw CohereAsrError(Case::invalidInput, "Audio too short to extract mel features");
    if (std::int64_t(features.mel.rows()) < numMelBins)
        throw CohereAsrError(Case::invalidInput, "The mel spectrogram has too few bands");
    const MLMultiArray input({1, numMelBins, melFrames}, MLMultiArrayDataType::float32);
    std::ranges::copy(features.mel.values().first(std::size_t(input.count())), input.data<float>());

    const double encoderStart = steadySeconds();
    const auto hidden =
        models.encoder
            .prediction(platform::MLDictionaryFeatureProvider(
                {{"input_features", input},
                 {"feature_length", MLMultiArray::ofInts({1}, {std::int32_t(features.validFrames)})}}))
            ->multiArray("hidden_states");
    if (!hidden || hidden->shape().size() < 2)
        throw CohereAsrError(Case::encodingFailed, "Encoder output missing 'hidden_states'");
    // The encoder's output is valid as far as its input was, rounded up to whole frames.
    const std::int64_t roundedUp = (features.validFrames * encoderFrames + melFrames - 1) / melFrames;
    const std::int64_t validEncoderFrames =
        std::max<std::int64_t>(1, std::min(hidden->shape()[1], roundedUp));

    const double decoderStart = steadySeconds();
    // The last token needs no slot in the cache, because it isn't fed to the decoder.
    const std::int64_t capacity = std::max<std::int64_t>(0, models.cacheLength - promptLength + 1);
    const std::int64_t maxTokens =
        std::clamp<std::int64_t>(options.maxNewTokens.value_or(capacity), 0, capacity);
    DecodeOutput output =
        decodeCacheExternal(*hidden, validEncoderFrames, maxTokens, models, options, nanCounter);
    output.encoderSeconds = decoderStart - encoderStart;
    output.decoderSeconds = steadySeconds() - decoderStart;
    if (output.hitCap)
        pipelineLogger().warning(
            fmt::format("Window hit the {}-token decode cap without EOS ({}-slot cache); "
                        "trailing speech in this window was dropped.",
                        maxTokens, models.cacheLength));
    return output;
}

CoherePipeline::TranscriptionResult CoherePipeline::transcribe(std::span<const float> audio,
                                                               const LoadedModels& models,
                                                               const Options& options) const {
    const double start = steadySeconds();
    NanCounter nanCounter;
    const DecodeOutput window = transcribeWindow(audio, models, options, nanCounter);
    throwIfAllNaN(nanCounter);
    return {.text = convertTokensToText(window.tokens, models.vocabulary),
            .tokenIds = window.tokens,
            .encoderSeconds = window.encoderSeconds,
            .decoderSeconds = window.decoderSeconds,
            .totalSeconds = steadySeconds() - start,
            .cappedWindows = window.hitCap ? 1 : 0}; // cut off at the token limit
}

CoherePipeline::TranscriptionResult CoherePipeline::transcribeLong(std::span<const float> audio,
                                                                   const LoadedModels& models,
                                                                   const Options& options) const {
    const double startSeconds = steadySeconds();
    const std::int64_t count = std::ssize(audio);
    constexpr std::size_t windowTokens = 48; // where to look for the overlap; 5 s of speech have fewer tokens
    constexpr int minMatch = 4;              // fewer common tokens in a row may be a coincidence
    TranscriptionResult result;
    NanCounter nanCounter;
    for (std::int64_t start = 0, index = 0;; start += chunkHopSamples, ++index) {
        const std::int64_t end = std::min(count, start + maxSamples);
        const DecodeOutput window = transcribeWindow(
            audio.subspan(std::size_t(start), std::size_t(end - start)), models, options, nanCounter);
        result.encoderSeconds += window.encoderSeconds;
        result.decoderSeconds += window.decoderSeconds;
        result.cappedWindows += window.hitCap ? 1 : 0;
        pipelineLogger().debug(
            fmt::format("Window {} [{}s, {}s): {} tokens, encoder {:.2f}s, decoder {:.2f}s{}", index,
                        start / sampleRate, end / sampleRate, window.tokens.size(), window.encoderSeconds,
                        window.decoderSeconds, window.hitCap ? ", hit cap" : ""));
        result.tokenIds = mergeTokenStreams(result.tokenIds, window.tokens, windowTokens, minMatch);
        if (end == count) break;
    }
    throwIfAllNaN(nanCounter);
    result.text = convertTokensToText(result.tokenIds, models.vocabulary);
    result.totalSeconds = steadySeconds() - startSeconds;
    return result;
}

std::vector<int> CoherePipeline::mergeTokenStreams(const std::vector<int>& prefix,
                                                   const std::vector<int>& suffix, std::size_t windowTokens,
                                                   int minMatch) {
    const auto tail = std::span(prefix).last(std::min(windowTokens, prefix.size())),
               head = std::span(suffix).first(std::min(windowTokens, suffix.size()));
    std::vector<int> merged = prefix;
    auto rest = suffix.begin();
    if (const auto run =
            SequenceMatcher::findLongestRun(tail, head, minMatch, SequenceMatcher::TieBreak::latest)) {
        const std::size_t droppedFromPrefix = tail.size() - std::size_t(run->leftStartIndex + run->length);
        const auto skippedInSuffix = std::size_t(run->rightStartIndex + run->length);
        // If joining the windows at the run would lose many tokens, the run isn't the overlap, but something
        // that was said twice.
        if (droppedFromPrefix + skippedInSuffix <= windowTokens) {
            merged.resize(merged.size() - droppedFromPrefix);
            rest += std::ptrdiff_t(skippedInSuffix);
        }
    }
    merged.insert(merged.end(), rest, suffix.end());
    return merged;
}

} // namespace vantor
