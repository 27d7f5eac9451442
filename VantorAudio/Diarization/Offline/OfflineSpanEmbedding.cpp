#include "VantorAudio/Diarization/Offline/OfflineEmbeddingExtractor.h"

#include "Platform/Tasks/Cancellation.h"
#include "Platform/Text/Numbers.h"
#include "VantorAudio/Diarization/Offline/OfflineDiarizationError.h"
#include "VantorAudio/Foundation/AudioSampleSource.h"

#include <algorithm>
#include <cmath>

namespace vantor {

using Case = OfflineDiarizationError::Case;

OfflineEmbeddingExtractor::SampleRange OfflineEmbeddingExtractor::sampleRange(double startSeconds,
                                                                              double endSeconds,
                                                                              int sampleRate,
                                                                              std::int64_t sampleCount) {
    const auto text = [](double seconds) {
        return platform::numbers::toText(seconds, /*keepsPointZero=*/true);
    };
    const std::string span = "span [" + text(startSeconds) + "s, " + text(endSeconds) + "s)";
    if (!std::isfinite(startSeconds) || !std::isfinite(endSeconds))
        throw OfflineDiarizationError(Case::invalidSpan, span + " is not finite");
    if (startSeconds > endSeconds)
        throw OfflineDiarizationError(Case::invalidSpan, span + " ends before it starts");
    const double duration = double(sampleCount) / sampleRate;
    if (startSeconds >= duration)
        throw OfflineDiarizationError(Case::invalidSpan,
                                      span + " starts after the audio ends (" + text(duration) + "s)");

    const auto sample = [&](double seconds) {
        return std::int64_t(std::clamp(std::round(seconds * sampleRate), 0.0, double(sampleCount)));
    };
    const SampleRange range{sample(startSeconds), sample(endSeconds)};
    if (range.first >= range.second)
        throw OfflineDiarizationError(Case::processingFailed, "embedSpan: empty " + span);
    return range;
}

std::vector<OfflineEmbeddingExtractor::SampleRange>
OfflineEmbeddingExtractor::spanPieces(SampleRange range, std::int64_t windowLength) {
    std::vector<SampleRange> pieces;
    const std::int64_t length = range.second - range.first;
    if (length <= 0 || windowLength < 1) return pieces;
    const std::int64_t count = (length - 1) / windowLength + 1;
    for (std::int64_t i = 0; i < count; ++i)
        pieces.emplace_back(range.first + length * i / count, range.first + length * (i + 1) / count);
    return pieces;
}

std::vector<float> OfflineEmbeddingExtractor::embedSpan(const AudioSampleSource& audioSource,
                                                        double startSeconds, double endSeconds) const {
    const auto [first, end] =
        sampleRange(startSeconds, endSeconds, config_.segmentation.sampleRate, audioSource.sampleCount());
    const std::int64_t windowEnd = first + config_.samplesPerWindow(); // the rest of a longer span isn't used
    const Piece piece{.spanIndex = 0, .samples = {first, std::min(windowEnd, end)}};
    return embedWindows(audioSource, {&piece, 1}, /*spanCount=*/1).front();
}

std::vector<std::vector<float>> OfflineEmbeddingExtractor::embedSpans(const AudioSampleSource& audioSource,
                                                                      std::span<const Span> spans) const {
    std::vector<Piece> pieces;
    for (std::size_t i = 0; i < spans.size(); ++i) {
        const SampleRange range = sampleRange(spans[i].first, spans[i].second,
                                              config_.segmentation.sampleRate, audioSource.sampleCount());
        for (const SampleRange& piece : spanPieces(range, config_.samplesPerWindow()))
            pieces.push_back({i, piece});
    }
    return embedWindows(audioSource, pieces, spans.size());
}

std::vector<std::vector<float>> OfflineEmbeddingExtractor::embedWindows(const AudioSampleSource& audioSource,
                                                                        std::span<const Piece> pieces,
                                                                        std::size_t spanCount) const {
    const std::int64_t windowLength = config_.samplesPerWindow();
    if (windowLength < 1)
        throw OfflineDiarizationError(Case::invalidConfiguration,
                                      "segmentation.windowDurationSeconds must be positive to embed spans");
    const auto weights = prepareWeightsInput(std::vector<float>(std::size_t(weightFrameCount_), 1));
    std::vector<std::vector<float>> embeddingOfSpan(spanCount); // sums until the end, then means
    std::vector<int> counts(spanCount, 0);
    for (std::size_t start = 0; start < pieces.size(); start += modelBatchLimit_) {
        platform::checkCancellation();
        const auto group = pieces.subspan(start, std::min(modelBatchLimit_, pieces.size() - start));
        std::vector<platform::MLMultiArray> audioArrays;
        for (const Piece& piece : group) {
            const auto [first, end] = piece.samples;
            std::vector<float> window(std::size_t(windowLength), 0);
            audioSource.copySamples(std::span(window).first(std::size_t(end - first)), first);
            // Repeat the piece until the window is full. Silence would count as part of the voice.
            for (auto i = std::size_t(end - first); i < window.size(); ++i)
                window[i] = window[i - (end - first)];
            audioArrays.push_back(prepareFbankInput(window));
        }
        std::vector<EmbeddingInput> inputs;
        for (auto& features : runFbankBatch(audioArrays)) inputs.push_back({features, weights});
        const auto embeddings = runEmbeddingBatch(inputs);
        for (std::size_t i = 0; i < group.size(); ++i) {
            std::vector<float>& sum = embeddingOfSpan[group[i].spanIndex];
            if (sum.empty()) sum.resize(embeddings[i].size(), 0);
            for (std::size_t k = 0; k < std::min(sum.size(), embeddings[i].size()); ++k)
                sum[k] += embeddings[i][k];
            ++counts[group[i].spanIndex];
        }
    }
    for (std::size_t i = 0; i < spanCount; ++i)
        for (float& value : embeddingOfSpan[i]) value /= float(std::max(counts[i], 1));
    return embeddingOfSpan;
}

} // namespace vantor
