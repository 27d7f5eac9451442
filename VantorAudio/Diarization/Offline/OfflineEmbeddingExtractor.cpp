#include "VantorAudio/Diarization/Offline/OfflineEmbeddingExtractor.h"

#include "Platform/Compute/VectorMath.h"
#include "Platform/Models/ArrayConstraint.h"
#include "Platform/System/Date.h"
#include "VantorAudio/Diarization/Offline/OfflineDiarizationError.h"
#include "VantorAudio/Diarization/Offline/ProfileLog.h"
#include "VantorAudio/Diarization/Offline/SilenceAwareFbank.h"
#include "VantorAudio/Diarization/Offline/WeightInterpolation.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/Foundation/AudioSampleSource.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <cmath>
#include <map>

namespace vantor {
namespace {

using platform::Matrix;
using platform::MLMultiArray;
using platform::MLMultiArrayConstraint;
using platform::clocks::steadySeconds;
using Case = OfflineDiarizationError::Case;
using Descriptions = std::map<std::string, platform::MLFeatureDescription>;

/// Frames up to this weight count as silent.
constexpr float maxSilentWeight = 0.001f;
/// A speaker gets an embedding only if they talk alone in at least this fraction of a chunk's frames.
constexpr float minCleanFraction = 0.2f;

const AppLogger& logger() {
    static const AppLogger instance("OfflineEmbedding");
    return instance;
}

[[noreturn]] void fail(const std::string& message, Case kind = Case::processingFailed) {
    throw OfflineDiarizationError(kind, message);
}

MLMultiArrayConstraint requireArray(const Descriptions& features, const std::string& name,
                                    const std::string& message) {
    if (const auto* const constraint = platform::arrayConstraint(features, name)) return *constraint;
    logger().error(message);
    fail(message);
}

/// Returns the size of an input's last dimension or, if that is flexible, of the one before, or `fallback`.
std::int64_t resolveElementCount(const MLMultiArrayConstraint& constraint, std::int64_t fallback) {
    const auto& shape = constraint.shape;
    const std::size_t rank = shape.size();
    if (rank > 0 && shape[rank - 1] > 0) return shape[rank - 1];
    if (rank > 1 && shape[rank - 2] > 0) return shape[rank - 2];
    return fallback;
}

/// Returns the default shape of an input or, if the model declares none, the smallest one. Unknown sizes
/// become 1, except for the last one, the number of samples or frames: this becomes `length`.
MLMultiArray::Shape sanitizedShape(const MLMultiArrayConstraint& constraint, std::size_t minRank,
                                   std::int64_t length) {
    MLMultiArray::Shape shape = constraint.shape;
    if (!constraint.enumeratedShapes.empty() && !constraint.enumeratedShapes.front().empty())
        shape = constraint.enumeratedShapes.front();
    if (shape.empty())
        for (const auto& range : constraint.sizeRanges) shape.push_back(range.lowerBound);
    if (shape.empty()) shape.resize(minRank, 0);
    if (shape.size() >= minRank && shape.back() < 1) shape.back() = length;
    for (auto& size : shape) size = std::max<std::int64_t>(size, 1);
    return shape;
}

MLMultiArray filledArray(const MLMultiArray::Shape& shape, std::span<const float> values,
                         std::int64_t limit) {
    MLMultiArray array(shape, platform::MLMultiArrayDataType::float32);
    const auto count = std::min({std::int64_t(values.size()), limit, array.count()});
    std::copy_n(values.begin(), count, array.data<float>());
    return array;
}

platform::MLModel::Features featuresOf(std::map<std::string, platform::MLFeatureValue> features) {
    return std::make_shared<platform::MLDictionaryFeatureProvider>(std::move(features));
}

/// Spends the models' first, slow run on silence, before there is audio.
template<class Prediction>
void warmUp(const Prediction& predict) {
    try {
        predict();
    } catch (const std::exception& error) {
        logger().debug(fmt::format("Embedding warmup skipped due to error: {}", error.what()));
    }
}

/// Returns whether the cosine similarity of two masks reaches the threshold.
bool isSimilar(std::span<const float> mask, std::span<const float> earlier, float threshold) {
    float similarity = 0;
    if (mask.size() == earlier.size()) {
        const float norms =
            std::sqrt(platform::dotProduct(mask, mask)) * std::sqrt(platform::dotProduct(earlier, earlier));
        if (norms > 0) similarity = platform::dotProduct(mask, earlier) / norms;
    }
    return similarity >= threshold;
}

} // namespace

/// One pass over a recording's chunks.
class OfflineEmbeddingExtractor::Extraction {
public:
    Extraction(const OfflineEmbeddingExtractor& extractor, const AudioSampleSource& audioSource)
        : extractor_(extractor), audioSource_(audioSource), sampleCount_(audioSource.sampleCount()) {}

    void add(SegmentationChunk chunk) {
        platform::checkCancellation();
        const auto& settings = extractor_.config_.segmentation;
        const std::size_t frames = chunk.speakerWeights.rows();
        if (frames == 0) return;
        if (!(chunk.frameDuration > 0)) chunk.frameDuration = settings.windowDurationSeconds / double(frames);
        if (!std::isfinite(chunk.chunkOffsetSeconds))
            chunk.chunkOffsetSeconds = settings.windowDurationSeconds * chunk.chunkIndex;
        chunk.logProbs = {}; // saves memory, because embeddings don't need them

        const double position = std::round(chunk.chunkOffsetSeconds * settings.sampleRate);
        const auto start = std::int64_t(std::clamp(position, 0.0, double(sampleCount_)));
        const auto length = std::min(extractor_.config_.samplesPerWindow(), sampleCount_ - start);
        if (length <= 0) return;
        std::vector<float> samples(std::size_t(length), 0);
        audioSource_.copySamples(samples, start);

        ++chunkCount_;
        audioArrays_.push_back(extractor_.prepareFbankInput(samples));
        chunks_.push_back(std::move(chunk));
        if (chunks_.size() == extractor_.modelBatchLimit_) embedChunks();
    }

    std::vector<TimedEmbedding> finish() {
        embedChunks();
        projectPendingEmbeddings(/*minimumCount=*/1);
        logResult();
        return std::move(result_);
    }

private:
    /// Embeds the waiting chunks. Chooses all masks (frames to listen to) first, so that the embedding model
    /// gets them in one batch.
    void embedChunks() {
        if (chunks_.empty()) return;
        const double start = steadySeconds();
        const std::vector<MLMultiArray> features = extractor_.runFbankBatch(audioArrays_);
        const double featuresReady = steadySeconds();
        fbankSeconds_ += featuresReady - start;
        ++fbankBatches_;

        std::vector<EmbeddingInput> inputs;
        // For each embedding to compute, the index of its input. Several may share one.
        std::vector<std::size_t> inputOf;
        struct Reusable {
            std::vector<float> mask;
            std::size_t input;
        };
        // By number within the chunk. In the next chunk, this may be someone else, so masks are compared.
        std::map<int, Reusable> latestOfSpeaker;
        const std::size_t firstPending = pending_.size();
        for (std::size_t i = 0; i < chunks_.size(); ++i) {
            for (int speaker = 0; speaker < int(chunks_[i].speakerWeights.columns()); ++speaker) {
                ++maskEvaluations_;
                auto mask = chooseMask(chunks_[i], speaker);
                const auto weights = resample(mask);
                if (!(platform::sum(weights) > 0)) {
                    ++emptyMasks_;
                    continue;
                }
                const auto earlier = latestOfSpeaker.find(speaker);
                // With a skip strategy, which is just a threshold, similar masks share an embedding.
                const std::optional<float>& minSimilarity = extractor_.config_.embedding.skipStrategy;
                if (minSimilarity && earlier != latestOfSpeaker.end() &&
                    isSimilar(mask, earlier->second.mask, *minSimilarity)) {
                    ++skippedEmbeddings_;
                    inputOf.push_back(earlier->second.input);
                } else {
                    if (minSimilarity) latestOfSpeaker[speaker] = {mask, inputs.size()};
                    inputOf.push_back(inputs.size());
                    inputs.push_back({features[i], extractor_.prepareWeightsInput(weights)});
                }
                pending_.push_back(makeTimedEmbedding(chunks_[i], speaker, std::move(mask)));
            }
        }
        const double masksReady = steadySeconds();
        maskSeconds_ += masksReady - featuresReady;

        const auto embeddings = extractor_.runEmbeddingBatch(inputs);
        for (std::size_t i = 0; i < inputOf.size(); ++i)
            pending_[firstPending + i].embedding256 = embeddings[inputOf[i]];
        embeddingSeconds_ += steadySeconds() - masksReady;
        chunks_.clear();
        audioArrays_.clear();
        projectPendingEmbeddings(extractor_.modelBatchLimit_);
    }

    /// Returns a weight for each frame: 1 to listen to the speaker, otherwise 0. Leaves out the frames in
    /// which others talk at the same time, unless less than `minSegmentDurationSeconds` would remain. If less
    /// than `minCleanFraction` of the chunk would remain, returns an empty list.
    std::vector<float> chooseMask(const SegmentationChunk& chunk, int speaker) {
        const Matrix<float>& weights = chunk.speakerWeights;
        const auto& settings = extractor_.config_.embedding;
        std::vector<float> full(weights.rows()), clean(weights.rows());
        for (std::size_t frame = 0; frame < weights.rows(); ++frame) {
            const auto row = weights.row(frame);
            const auto activeSpeakers =
                std::count_if(row.begin(), row.end(), [](float weight) { return weight > maxSilentWeight; });
            full[frame] = row[std::size_t(speaker)];
            clean[frame] = settings.excludeOverlap && activeSpeakers >= 2 ? 0 : full[frame];
        }
        const float cleanFrames = platform::sum(clean); // the segmentation's weights are either 0 or 1
        if (!(platform::sum(full) > 0) || cleanFrames < minCleanFraction * float(weights.rows())) return {};
        const double needed = std::ceil(settings.minSegmentDurationSeconds / chunk.frameDuration);
        if (cleanFrames >= float(std::max(1.0, needed))) return clean;
        ++fallbackMasks_;
        return full;
    }

    std::vector<float> resample(const std::vector<float>& mask) {
        if (mask.empty() || std::int64_t(mask.size()) == extractor_.weightFrameCount_) return mask;
        const double start = steadySeconds();
        if (!interpolation_ || interpolationLength_ != mask.size()) {
            interpolation_.emplace(int(mask.size()), int(extractor_.weightFrameCount_));
            interpolationLength_ = mask.size();
        }
        auto weights = interpolation_->interpolate(mask);
        resampleSeconds_ += steadySeconds() - start;
        return weights;
    }

    /// Returns an embedding without its vectors, which are computed later.
    TimedEmbedding makeTimedEmbedding(const SegmentationChunk& chunk, int speaker, std::vector<float> mask) {
        const auto isActive = [](float weight) { return weight > maxSilentWeight; };
        const auto first = std::find_if(mask.begin(), mask.end(), isActive);
        const auto last = std::find_if(mask.rbegin(), mask.rend(), isActive);
        TimedEmbedding embedding;
        embedding.chunkIndex = chunk.chunkIndex;
        embedding.speakerIndex = speaker;
        if (first != mask.end()) {
            embedding.startFrame = int(first - mask.begin());
            embedding.endFrame = int(mask.rend() - last) - 1; // the last active frame itself
        }
        embedding.startTime = chunk.chunkOffsetSeconds + chunk.frameDuration * embedding.startFrame;
        embedding.endTime = chunk.chunkOffsetSeconds + chunk.frameDuration * (embedding.endFrame + 1);
        activeFrames_ += platform::sum(mask);
        ++validMasks_;
        embedding.frameWeights = std::move(mask);
        return embedding;
    }

    /// Lets the PLDATransform project the pending embeddings (compute `rho128`) in batches, as long as at
    /// least `minimumCount` of them are left.
    void projectPendingEmbeddings(std::size_t minimumCount) {
        std::size_t done = 0;
        while (pending_.size() - done >= minimumCount) {
            if (!extractor_.pldaTransform_) fail("PLDA transform", Case::modelNotLoaded);
            const double start = steadySeconds();
            const std::size_t count = std::min(extractor_.modelBatchLimit_, pending_.size() - done);
            std::vector<std::vector<float>> embeddings;
            for (std::size_t i = 0; i < count; ++i) embeddings.push_back(pending_[done + i].embedding256);
            auto projected = extractor_.pldaTransform_->transform(embeddings);
            for (std::size_t i = 0; i < count; ++i) {
                pending_[done + i].rho128 = std::move(projected[i]);
                result_.push_back(std::move(pending_[done + i]));
            }
            done += count;
            ++pldaBatches_;
            pldaSeconds_ += steadySeconds() - start;
        }
        pending_.erase(pending_.begin(), pending_.begin() + std::ptrdiff_t(done));
    }

    void logResult() const {
        if (validMasks_ == 0)
            logger().debug("Embedding extractor produced no valid speaker masks");
        else
            logger().debug(
                fmt::format("Embedding masks generated: {} (meanActiveFrames={:.2f}, fallbackMasks={}, "
                            "emptyMasks={})",
                            result_.size(), activeFrames_ / validMasks_, fallbackMasks_, emptyMasks_));
        if (chunkCount_ == 0) return;
        const auto millisecondsPer = [](double seconds, int count) {
            return count > 0 ? seconds * 1e3 / count : 0;
        };
        std::string message = fmt::format(
            "Embedding timings: fbankTotal={:.2f}ms (perWindow={:.3f}ms), maskPrepTotal={:.2f}ms "
            "(perEval={:.3f}ms), resampleTotal={:.2f}ms (perValid={:.3f}ms), embeddingTotal={:.2f}ms "
            "(perValid={:.3f}ms), pldaTotal={:.2f}ms (perValid={:.3f}ms), batches(fbank={}, plda={})",
            fbankSeconds_ * 1e3, millisecondsPer(fbankSeconds_, chunkCount_), maskSeconds_ * 1e3,
            millisecondsPer(maskSeconds_, maskEvaluations_), resampleSeconds_ * 1e3,
            millisecondsPer(resampleSeconds_, validMasks_), embeddingSeconds_ * 1e3,
            millisecondsPer(embeddingSeconds_, validMasks_), pldaSeconds_ * 1e3,
            millisecondsPer(pldaSeconds_, validMasks_), fbankBatches_, pldaBatches_);
        if (skippedEmbeddings_ > 0)
            message += fmt::format(", skipped={}/{}", skippedEmbeddings_, validMasks_);
        logProfile(logger(), message);
    }

    const OfflineEmbeddingExtractor& extractor_;
    const AudioSampleSource& audioSource_;
    const std::int64_t sampleCount_;

    std::vector<SegmentationChunk> chunks_; // waiting for their features
    std::vector<MLMultiArray> audioArrays_; // the audio of these chunks
    std::vector<TimedEmbedding> pending_;   // waiting for their projection
    std::vector<TimedEmbedding> result_;
    std::optional<WeightInterpolation> interpolation_;
    std::size_t interpolationLength_ = 0;

    // Statistics for the log.
    int chunkCount_ = 0, fbankBatches_ = 0, pldaBatches_ = 0;
    int maskEvaluations_ = 0, validMasks_ = 0, fallbackMasks_ = 0, emptyMasks_ = 0, skippedEmbeddings_ = 0;
    double activeFrames_ = 0;
    double fbankSeconds_ = 0, maskSeconds_ = 0, resampleSeconds_ = 0, embeddingSeconds_ = 0, pldaSeconds_ = 0;
};

OfflineEmbeddingExtractor::OfflineEmbeddingExtractor(platform::MLModel fbankModel,
                                                     platform::MLModel embeddingModel,
                                                     std::optional<PLDATransform> pldaTransform,
                                                     const OfflineDiarizerConfig& config)
    : fbankModel_(std::move(fbankModel)),
      embeddingModel_(std::move(embeddingModel)),
      pldaTransform_(std::move(pldaTransform)),
      config_(config),
      modelBatchLimit_(
          std::size_t(std::clamp(config.embedding.batchSize, 1, int(PLDATransform::maxBatchSize)))) {
    const auto& fbank = fbankModel_.modelDescription();
    const auto& embedding = embeddingModel_.modelDescription();
    const auto audio =
        requireArray(fbank.inputDescriptionsByName, "audio",
                     "FBANK model is missing `audio` multiarray input; required for offline pipeline");
    requireArray(fbank.outputDescriptionsByName, "fbank_features",
                 "FBANK model missing `fbank_features` multiarray output");
    requireArray(embedding.inputDescriptionsByName, "fbank_features",
                 "Embedding model missing `fbank_features` multiarray input");
    const auto frameWeights = requireArray(embedding.inputDescriptionsByName, "weights",
                                           "Embedding model missing `weights` multiarray input");
    requireArray(embedding.outputDescriptionsByName, "embedding",
                 "Embedding model missing `embedding` multiarray output");

    const std::int64_t window = std::max<std::int64_t>(1, config_.samplesPerWindow());
    audioSampleCount_ = std::min(resolveElementCount(audio, /*fallback=*/window), window);
    fbankInputShape_ = sanitizedShape(audio, /*minRank=*/3, audioSampleCount_);
    constexpr std::int64_t usualFrameCount = 589; // in a chunk of 10 s
    weightFrameCount_ = resolveElementCount(frameWeights, usualFrameCount);
    weightInputShape_ = sanitizedShape(frameWeights, /*minRank=*/2, weightFrameCount_);
    logger().debug(
        fmt::format("Offline embedding configured with FBANK input audio[{}] → fbank_features; embedding "
                    "consumes fbank_features + weights[{}] (frames={}), maxBatch={}, output=embedding",
                    fmt::join(fbankInputShape_, "×"), fmt::join(weightInputShape_, "×"), weightFrameCount_,
                    modelBatchLimit_));
}

std::vector<TimedEmbedding>
OfflineEmbeddingExtractor::extractEmbeddings(const AudioSampleSource& audioSource,
                                             platform::Stream<SegmentationChunk> segmentationStream) const {
    warmUp([&] {
        const auto features = runFbankBatch(std::vector{prepareFbankInput({})});
        runEmbeddingBatch(std::vector<EmbeddingInput>{{features.at(0), prepareWeightsInput({})}});
    });
    Extraction extraction(*this, audioSource);
    while (auto chunk = segmentationStream.next()) extraction.add(*std::move(chunk));
    return extraction.finish();
}

std::vector<TimedEmbedding>
OfflineEmbeddingExtractor::extractEmbeddings(const AudioSampleSource& audioSource,
                                             const SegmentationOutput& segmentation) const {
    platform::Stream<SegmentationChunk> stream;
    const auto chunks = std::min(std::size_t(segmentation.numChunks), segmentation.speakerWeights.size());
    for (std::size_t i = 0; i < chunks; ++i)
        stream.push({.chunkIndex = int(i),
                     .chunkOffsetSeconds = i < segmentation.chunkOffsets.size()
                                               ? segmentation.chunkOffsets[i]
                                               : config_.segmentation.windowDurationSeconds * double(i),
                     .frameDuration = segmentation.frameDuration,
                     .logProbs = {},
                     .speakerWeights = segmentation.speakerWeights[i]});
    stream.finish();
    return extractEmbeddings(audioSource, stream);
}

std::vector<TimedEmbedding>
OfflineEmbeddingExtractor::extractEmbeddings(std::vector<float> audio,
                                             const SegmentationOutput& segmentation) const {
    return extractEmbeddings(ArrayAudioSampleSource(std::move(audio)), segmentation);
}

MLMultiArray OfflineEmbeddingExtractor::prepareFbankInput(std::span<const float> samples) const {
    return filledArray(fbankInputShape_, samples, audioSampleCount_);
}

MLMultiArray OfflineEmbeddingExtractor::prepareWeightsInput(std::span<const float> weights) const {
    return filledArray(weightInputShape_, weights, weightFrameCount_);
}

std::vector<MLMultiArray>
OfflineEmbeddingExtractor::runFbankBatch(std::span<const MLMultiArray> audioArrays) const {
    std::vector<platform::MLModel::Features> inputs;
    for (const MLMultiArray& audio : audioArrays) inputs.push_back(featuresOf({{"audio", audio}}));
    platform::checkCancellation();
    const auto outputs = fbankModel_.predictions(inputs);
    std::vector<MLMultiArray> features;
    for (std::size_t i = 0; i < outputs.size(); ++i) {
        const auto array = outputs[i]->multiArray("fbank_features");
        if (!array) fail(fmt::format("FBANK model missing fbank_features output at batch index {}", i));
        SilenceAwareFbank::recenterOnSignal(*array, audioArrays[i]); // corrects the effect of padding
        features.push_back(*array);
    }
    return features;
}

std::vector<std::vector<float>>
OfflineEmbeddingExtractor::runEmbeddingBatch(std::span<const EmbeddingInput> embeddingInputs) const {
    std::vector<platform::MLModel::Features> inputs;
    for (const EmbeddingInput& embeddingInput : embeddingInputs)
        inputs.push_back(
            featuresOf({{"fbank_features", embeddingInput.features}, {"weights", embeddingInput.weights}}));
    platform::checkCancellation();
    std::vector<std::vector<float>> embeddings;
    for (const auto& output : embeddingModel_.predictions(inputs)) {
        const auto array = output->multiArray("embedding");
        if (!array) fail("Embedding model missing embedding output");
        embeddings.push_back(array->toFloats());
    }
    return embeddings;
}

} // namespace vantor
