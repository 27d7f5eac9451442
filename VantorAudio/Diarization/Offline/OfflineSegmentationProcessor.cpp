#include "VantorAudio/Diarization/Offline/OfflineSegmentationProcessor.h"

#include "Platform/Compute/VectorMath.h"
#include "Platform/Models/MLModel.h"
#include "Platform/System/Date.h"
#include "Platform/Tasks/Cancellation.h"
#include "VantorAudio/Diarization/Offline/OfflineDiarizationError.h"
#include "VantorAudio/Diarization/Offline/OfflineDiarizerConfig.h"
#include "VantorAudio/Diarization/Offline/ProfileLog.h"
#include "VantorAudio/Foundation/AudioSampleSource.h"
#include "VantorAudio/Foundation/NanCounter.h"
#include "VantorAudio/Foundation/VDSPOperations.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

namespace vantor::OfflineSegmentationProcessor {
namespace {

using platform::Matrix;
using platform::MLMultiArray;
using platform::clocks::steadySeconds;
using Case = OfflineDiarizationError::Case;

constexpr std::size_t localSpeakers = 3;

/// The model's output has one class for each combination of speakers. Each row shows which of the three talk:
/// the first class stands for silence, the last for all three at once.
constexpr std::array<std::array<float, localSpeakers>, 8> powerset{
    {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {1, 1, 0}, {1, 0, 1}, {0, 1, 1}, {1, 1, 1}}};

/// Returns the class itself if it has a row in `powerset`. If a model has too many classes, which
/// `readScores` logs as an error, the additional ones count as the last known one.
std::size_t knownClass(std::size_t index) { return std::min(index, powerset.size() - 1); }

const AppLogger& logger() {
    static const AppLogger instance("OfflineSegmentation");
    return instance;
}

/// Collects statistics for the log about how certain the model was.
class Diagnostics {
public:
    explicit Diagnostics(float speechThreshold) : speechThreshold_(speechThreshold) {}

    /// Adds a frame. `winner` is its most likely class; class 0 stands for silence.
    void add(std::span<const float> logProbs, std::size_t winner) {
        const bool isValid = nanCounter_.check(logProbs);
        if (!isValid) return;
        const float silence = logProbs.empty() ? 0 : std::exp(logProbs[0]);
        silenceSum_ += silence;
        if (winner < powerset.size()) ++classCounts_[winner];
        if (std::clamp(1 - silence, 0.0f, 1.0f) >= speechThreshold_) ++framesAboveThreshold_;
        if (winner == 0) return;
        const float certainty = std::exp(logProbs[knownClass(winner)]);
        ++framesWithSpeaker_;
        certaintySum_ += certainty;
        silenceSumInSpeech_ += silence;
        minCertainty_ = std::min(minCertainty_, certainty);
        maxCertainty_ = std::max(maxCertainty_, certainty);
        for (std::size_t i = 0; i < certaintyLevels.size(); ++i)
            certaintyCounts_[i] += certainty >= certaintyLevels[i];
    }

    /// Throws if the model has returned nothing but NaN.
    void throwIfAllNaN() const {
        nanCounter_.throwIfAllNaN("Segmentation model", "frames", logger(), [](const std::string& message) {
            return OfflineDiarizationError(Case::processingFailed, message);
        });
    }

    void log(double frameDuration) const {
        const auto total = std::accumulate(classCounts_.begin(), classCounts_.end(), std::int64_t(0));
        if (total > 0) {
            const auto speech = total - classCounts_[0];
            logger().debug(fmt::format("Segmentation histogram: speechFrames={} totalFrames={} "
                                       "speechRatio={:.3f} avgNonSpeechProb={:.3f}",
                                       speech, total, double(speech) / double(total),
                                       silenceSum_ / double(total)));
        }
        const std::int64_t allFrames = nanCounter_.count(); // `total` lacks those with NaN
        if (allFrames > 0)
            logger().debug(fmt::format(
                "Segmentation mask speech frames = {} / {} (ratio={:.3f}, speechSeconds≈{:.1f}s)",
                framesAboveThreshold_, allFrames, double(framesAboveThreshold_) / double(allFrames),
                frameDuration * double(framesAboveThreshold_)));
        if (framesWithSpeaker_ == 0) return;
        const auto count = double(framesWithSpeaker_);
        logger().debug(fmt::format("Winning speaker probability stats: count={}, avg={:.3f}, min={:.3f}, "
                                   "max={:.3f}",
                                   framesWithSpeaker_, certaintySum_ / count, minCertainty_, maxCertainty_));
        std::vector<std::string> entries;
        for (std::size_t i = 0; i < certaintyLevels.size(); ++i)
            entries.push_back(fmt::format("≥{:.3f}:{}", certaintyLevels[i], certaintyCounts_[i]));
        logger().debug(fmt::format("Winning probability distribution {}", fmt::join(entries, ", ")));
        logger().debug(
            fmt::format("Empty-class probability on speech frames: avg={:.3f}", silenceSumInSpeech_ / count));
    }

private:
    static constexpr std::array<float, 9> certaintyLevels{0.5f,  0.7f,  0.8f,   0.9f,  0.95f,
                                                          0.98f, 0.99f, 0.995f, 0.999f};
    float speechThreshold_;
    NanCounter nanCounter_;
    std::int64_t framesAboveThreshold_ = 0; ///< frames whose probability of speech reaches `speechThreshold_`
    std::int64_t framesWithSpeaker_ = 0;    ///< frames in which silence isn't the most likely class
    std::array<std::int64_t, powerset.size()> classCounts_{};
    std::array<std::int64_t, certaintyLevels.size()> certaintyCounts_{};
    double silenceSum_ = 0, silenceSumInSpeech_ = 0, certaintySum_ = 0; ///< sums of probabilities
    float minCertainty_ = 1, maxCertainty_ = 0;
};

/// The model's output for a batch: `chunks` times `frames` rows of `classes` values.
struct Scores {
    std::size_t chunks, frames, classes;
    std::vector<float> values;

    std::span<const float> row(std::size_t chunk, std::size_t frame) const {
        return std::span(values).subspan((chunk * frames + frame) * classes, classes);
    }
};

MLMultiArray chooseOutput(const platform::MLFeatureProvider& output) {
    for (const char* name : {"segments", "log_prob"})
        if (auto array = output.multiArray(name)) return *array;
    const auto names = output.featureNames();
    for (const std::string& name : names)
        if (auto array = output.multiArray(name)) return *array;
    throw OfflineDiarizationError(
        Case::processingFailed,
        fmt::format("Segmentation model missing expected multiarray output. Available: [{:?}]",
                    fmt::join(names, ", ")));
}

Scores readScores(const platform::MLFeatureProvider& output, std::size_t submittedChunks) {
    const MLMultiArray array = chooseOutput(output);
    auto shape = array.shape();
    if (shape.size() == 2) shape.insert(shape.begin(), 1);
    if (shape.size() != 3 || shape[1] == 0 || std::size_t(shape[0]) > submittedChunks)
        throw OfflineDiarizationError(
            Case::processingFailed,
            fmt::format("Unexpected segmentation output shape [{}]", fmt::join(array.shape(), ", ")));
    if (std::size_t(shape[2]) > powerset.size())
        logger().error(
            fmt::format("Segmentation model returned {} classes but only {} powerset entries available",
                        shape[2], powerset.size()));
    return {std::size_t(shape[0]), std::size_t(shape[1]), std::size_t(shape[2]), array.toFloats()};
}

/// Reads the scores of one chunk of the batch.
void decode(const Scores& scores, std::size_t indexInBatch, SegmentationChunk& chunk,
            Diagnostics& diagnostics) {
    chunk.logProbs = Matrix<float>(scores.frames, scores.classes);
    chunk.speakerWeights = Matrix<float>(scores.frames, localSpeakers);
    for (std::size_t frame = 0; frame < scores.frames; ++frame) {
        const auto row = scores.row(indexInBatch, frame);
        const auto logProbs = chunk.logProbs.row(frame);
        const float normalizer = VDSPOperations::logSumExp(row);
        for (std::size_t i = 0; i < row.size(); ++i) logProbs[i] = row[i] - normalizer;

        const std::size_t winner = platform::indexOfGreatest(row);
        const auto& speakers = powerset[knownClass(winner)];
        std::copy(speakers.begin(), speakers.end(), chunk.speakerWeights.row(frame).begin());
        diagnostics.add(logProbs, winner);
    }
}

void logFirstChunk(const SegmentationChunk& chunk, float threshold) {
    std::array<int, localSpeakers> frames{};
    for (std::size_t frame = 0; frame < chunk.speakerWeights.rows(); ++frame)
        for (std::size_t speaker = 0; speaker < localSpeakers; ++speaker)
            frames[speaker] += chunk.speakerWeights(frame, speaker) >= threshold;
    logger().debug(fmt::format("Chunk 0 speaker frame counts: [{}]", fmt::join(frames, ", ")));
}

platform::MLModel::Features predict(const platform::MLModel& model, const MLMultiArray& audio) {
    return model.prediction(platform::MLDictionaryFeatureProvider({{"audio", audio}}));
}

/// Runs the model once on silence, because its first prediction is its slowest.
void warmUp(const platform::MLModel& model, std::int64_t windowLength) {
    try {
        predict(model, MLMultiArray({1, 1, windowLength}, platform::MLMultiArrayDataType::float32));
    } catch (const std::exception& error) {
        logger().debug(fmt::format("Segmentation warmup skipped due to error: {}", error.what()));
    }
}

} // namespace

SegmentationOutput process(const AudioSampleSource& audioSource, const platform::MLModel& segmentationModel,
                           const OfflineDiarizerConfig& config, const ChunkHandler& chunkHandler,
                           int firstChunk, bool keepsLogProbs) {
    const std::int64_t total = audioSource.sampleCount();
    if (total <= 0) throw OfflineDiarizationError(Case::noSpeechDetected);
    const auto& settings = config.segmentation;
    const std::int64_t windowLength = config.samplesPerWindow(), step = config.samplesPerStep();
    logger().debug(fmt::format("Offline segmentation: chunkSize={}, stepSize={}, totalSamples={}",
                               windowLength, step, total));
    if (settings.batchSize < 1) // no batch could hold a window
        throw OfflineDiarizationError(Case::processingFailed, "Segmentation produced no analysis windows");
    warmUp(segmentationModel, windowLength);

    SegmentationOutput result;
    result.numSpeakers = localSpeakers;
    Diagnostics diagnostics(settings.speechOnsetThreshold);
    std::optional<MLMultiArray> audio;
    double preparationSeconds = 0, predictionSeconds = 0;
    bool callsHandler = bool(chunkHandler);
    const std::int64_t allChunks = (total - 1) / step + 1;
    for (std::int64_t batchStart = firstChunk; batchStart < allChunks; batchStart += settings.batchSize) {
        platform::checkCancellation();
        const double start = steadySeconds();
        const std::int64_t count = std::min<std::int64_t>(settings.batchSize, allChunks - batchStart);
        if (!audio || audio->shape()[0] != count)
            audio = MLMultiArray({count, 1, windowLength}, platform::MLMultiArrayDataType::float32);
        for (std::int64_t i = 0; i < count; ++i) {
            const std::span samples(audio->data<float>() + i * windowLength, std::size_t(windowLength));
            const std::int64_t offset = (batchStart + i) * step;
            audioSource.copySamples(samples, offset);
            // The last chunks extend beyond the end of the recording.
            const auto filled = std::min<std::int64_t>(windowLength, total - offset);
            std::fill(samples.begin() + filled, samples.end(), 0.0f);
        }
        const double predictionStart = steadySeconds();
        preparationSeconds += predictionStart - start;

        const auto output = predict(segmentationModel, *audio);
        predictionSeconds += steadySeconds() - predictionStart;
        const Scores scores = readScores(*output, std::size_t(count));
        result.numFrames = int(scores.frames);
        result.frameDuration = settings.windowDurationSeconds / double(scores.frames);

        for (std::size_t i = 0; i < scores.chunks; ++i) {
            SegmentationChunk chunk;
            chunk.chunkIndex = firstChunk + result.numChunks++;
            chunk.chunkOffsetSeconds = double((batchStart + std::int64_t(i)) * step) / settings.sampleRate;
            chunk.frameDuration = result.frameDuration;
            decode(scores, i, chunk, diagnostics);
            if (chunk.chunkIndex == 0) logFirstChunk(chunk, settings.speechOnsetThreshold);

            result.chunkOffsets.push_back(chunk.chunkOffsetSeconds);
            if (keepsLogProbs) result.logProbs.push_back(chunk.logProbs);
            result.speakerWeights.push_back(chunk.speakerWeights);
            if (callsHandler)
                callsHandler = chunkHandler(std::move(chunk)) == SegmentationChunkContinuation::proceed;
        }
        platform::checkCancellation();
    }

    diagnostics.throwIfAllNaN();
    diagnostics.log(result.frameDuration);
    const std::int64_t submitted = allChunks - firstChunk;
    logProfile(logger(),
               fmt::format("Segmentation timings: windows={} prepareTotal={:.2f}ms (perWindow={:.4f}ms) "
                           "predictionTotal={:.2f}ms (perWindow={:.4f}ms)",
                           submitted, preparationSeconds * 1e3, preparationSeconds * 1e3 / double(submitted),
                           predictionSeconds * 1e3, predictionSeconds * 1e3 / double(submitted)));
    return result;
}

} // namespace vantor::OfflineSegmentationProcessor
