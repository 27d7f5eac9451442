#include "VantorAudio/Diarization/Online/DiarizerManager.h"

#include "Platform/Compute/VectorMath.h"
#include "Platform/Models/ArrayConstraint.h"
#include "Platform/System/Date.h"
#include "Platform/Tasks/Cancellation.h"
#include "VantorAudio/Diarization/Online/SegmentationProcessor.h"
#include "VantorAudio/Foundation/AudioConverter.h"

#include <algorithm>
#include <cmath>
#include <iterator>

namespace vantor {

using platform::Matrix;
using platform::clocks::steadySeconds;
using Case = DiarizerError::Case;

namespace {

constexpr int modelSampleRate = 16000;
constexpr double frameStep = 0.016875; ///< seconds from one frame to the next
constexpr int maxFrames = 589;         ///< frames in the longest chunk

/// One speaker of one chunk. The functions below also take the chunk's `activity`: one row per frame and one
/// column per slot, 1 while its speaker talks.
struct LocalSpeaker {
    std::int64_t slot; ///< the speaker's number within the chunk
    std::string id;    ///< unique across all chunks
    const std::vector<float>& embedding;
    float activeFrames;
};

/// Appends the stretches of at least `minDuration` seconds in which the speaker talks without a pause.
void addTurns(const LocalSpeaker& speaker, const Matrix<float>& activity, double start, float minDuration,
              std::vector<TimedSpeakerSegment>& turns) {
    // The norm of an embedding shows how clearly the voice was heard. A norm of 10 or more counts fully.
    const float embeddingStrength =
        std::min(std::sqrt(platform::dotProduct(speaker.embedding, speaker.embedding)) / 10, 1.0f);
    const auto speaks = [&](std::size_t frame) { return activity(frame, std::size_t(speaker.slot)) > 0; };
    for (std::size_t frame = 0; frame < activity.rows(); ++frame) {
        if (!speaks(frame)) continue;
        const std::size_t first = frame;
        while (frame < activity.rows() && speaks(frame)) ++frame;
        const double begin = start + double(first) * frameStep, end = start + double(frame) * frameStep;
        // `activeFrames` counts the speaker's frames in the whole chunk, not just in this turn. So the
        // quality is higher for shorter turns, and can exceed 1.
        const float quality = speaker.activeFrames / float(frame - first) * embeddingStrength;
        if (float(end - begin) >= minDuration)
            turns.emplace_back(speaker.id, speaker.embedding, float(begin), float(end), quality);
    }
}

/// Returns the speaker's embedding, with the time from their first to their last frame in the chunk.
ChunkEmbedding chunkEmbedding(const LocalSpeaker& speaker, const Matrix<float>& activity, double start,
                              std::int64_t chunk) {
    std::size_t first = activity.rows(), end = 0;
    for (std::size_t frame = 0; frame < activity.rows(); ++frame)
        if (activity(frame, std::size_t(speaker.slot)) > 0) {
            first = std::min(first, frame);
            end = frame + 1;
        }
    return {speaker.id,
            chunk,
            speaker.slot,
            start + double(first) * frameStep,
            start + double(end) * frameStep,
            speaker.embedding,
            /*rho128=*/{}}; // only the offline diarizer has these features
}

/// Returns the number of frames into which the model divides a chunk. Some models don't declare it, because
/// they take several chunks at once. Such a model is run once to find out.
std::size_t frameCount(const platform::MLModel& segmentationModel) {
    const auto* const segments =
        platform::arrayConstraint(segmentationModel.modelDescription().outputDescriptionsByName, "segments");
    if (segments && segments->shape.size() > 1 && segments->shape[1] > 0)
        return std::size_t(segments->shape[1]);
    const std::size_t frames =
        SegmentationProcessor::getSegments({}, segmentationModel, EmbeddingExtractor::windowLength)
            .segments.rows();
    if (frames == 0)
        throw DiarizerError(Case::processingFailed,
                            "Cannot determine segmentation frame count from model output shape");
    return frames;
}

/// Returns one row per speaker: the frames in which they talk alone.
Matrix<float> soloMasks(const Matrix<float>& activity) {
    Matrix<float> masks(activity.columns(), activity.rows());
    for (std::size_t frame = 0; frame < activity.rows(); ++frame)
        if (platform::sum(activity.row(frame)) < 2)
            for (std::size_t slot = 0; slot < masks.rows(); ++slot)
                masks(slot, frame) = activity(frame, slot);
    return masks;
}

} // namespace

struct DiarizerManager::Chunk {
    std::vector<TimedSpeakerSegment> turns;
    std::vector<ChunkEmbedding> embeddings;
    double segmentationSeconds = 0, embeddingSeconds = 0, assignmentSeconds = 0;
};

DiarizerManager::DiarizerManager(const DiarizerConfig& config)
    : config_(config),
      // DiarizerConfig::clusteringThreshold explains the two factors.
      speakerManager_(/*speakerThreshold=*/config.clusteringThreshold * 1.2f,
                      /*embeddingThreshold=*/config.clusteringThreshold * 0.8f, config.minSpeechDuration,
                      config.minEmbeddingUpdateDuration) {
    const float duration = std::round(config.chunkDuration), overlap = std::round(config.chunkOverlap);
    constexpr float maxDuration = float(EmbeddingExtractor::windowLength) / modelSampleRate;
    if (!(duration >= 1 && duration <= maxDuration))
        throw DiarizerError(Case::processingFailed, "chunkDuration must be between 1 and 10 seconds");
    const double frames = std::min<double>(std::floor(double(duration) / frameStep), maxFrames);
    if (!(float(frames * frameStep) >= config.minSpeechDuration))
        throw DiarizerError(Case::processingFailed, "chunkDuration is too short for minSpeechDuration");
    if (!(overlap >= 0 && overlap < duration))
        throw DiarizerError(Case::processingFailed, "chunkOverlap must be shorter than chunkDuration");
}

void DiarizerManager::initialize(DiarizerModels models) {
    logger_.info("Initializing diarization system");
    embeddingExtractor_.emplace(models.embeddingModel);
    logger_.info("EmbeddingExtractor initialized with embedding model");
    models_.emplace(std::move(models));
}

void DiarizerManager::cleanup() {
    models_.reset();
    embeddingExtractor_.reset();
    logger_.info("Diarization resources cleaned up");
}

void DiarizerManager::initializeKnownSpeakers(const std::vector<Speaker>& speakers) {
    // `skip` ignores speakers whose id is already taken.
    speakerManager_.initializeKnownSpeakers(speakers, SpeakerInitializationMode::skip,
                                            /*preserveIfPermanent=*/true);
}

DiarizationResult
DiarizerManager::performCompleteDiarization(std::span<const float> samples, int sampleRate, double atTime,
                                            const std::function<void(double)>& progressHandler) {
    if (!models_) throw DiarizerError(Case::notInitialized);
    if (sampleRate < 1) throw DiarizerError(Case::invalidAudioData);
    std::vector<float> resampled;
    if (sampleRate != modelSampleRate) {
        resampled = AudioConverter().resample({samples.begin(), samples.end()}, sampleRate);
        samples = resampled;
    }
    const auto report = [&](double fraction) {
        if (progressHandler) progressHandler(fraction);
    };

    const auto length = std::size_t(std::round(config_.chunkDuration)) * modelSampleRate,
               step = length - std::size_t(std::round(config_.chunkOverlap)) * modelSampleRate;
    DiarizationResult result;
    std::vector<ChunkEmbedding> embeddings;
    double segmentationSeconds = 0, embeddingSeconds = 0, assignmentSeconds = 0;
    for (std::size_t start = 0, index = 0; start < samples.size(); start += step, ++index) {
        platform::checkCancellation();
        Chunk chunk = process(samples.subspan(start, std::min(length, samples.size() - start)),
                              std::int64_t(index), atTime + double(start) / modelSampleRate);
        std::move(chunk.turns.begin(), chunk.turns.end(), std::back_inserter(result.segments));
        std::move(chunk.embeddings.begin(), chunk.embeddings.end(), std::back_inserter(embeddings));
        segmentationSeconds += chunk.segmentationSeconds;
        embeddingSeconds += chunk.embeddingSeconds;
        assignmentSeconds += chunk.assignmentSeconds;
        report(double(std::min(start + step, samples.size())) / double(samples.size()));
    }
    report(1);

    if (config_.exposeChunkEmbeddings) result.chunkEmbeddings = std::move(embeddings);
    if (config_.debugMode) {
        result.speakerDatabase.emplace();
        for (const auto& [id, speaker] : speakerManager_.getAllSpeakers())
            result.speakerDatabase->emplace(id, speaker.currentEmbedding);
        result.timings = PipelineTimings(models_->compilationDuration, /*audioLoadingSeconds=*/0,
                                         segmentationSeconds, embeddingSeconds, assignmentSeconds,
                                         /*postProcessingSeconds=*/0);
    }
    return result;
}

DiarizerManager::Chunk DiarizerManager::process(std::span<const float> samples, std::int64_t index,
                                                double startSeconds) {
    Chunk chunk;
    const double segmentationStart = steadySeconds();
    // Pad the last chunk with silence. The embedding extractor would repeat shorter audio, which then
    // wouldn't match the frames.
    std::vector<float> whole(samples.begin(), samples.end());
    whole.resize(std::size_t(std::round(config_.chunkDuration)) * modelSampleRate);
    const Matrix<float> activity = SegmentationProcessor::getSegments(whole, models_->segmentationModel,
                                                                      EmbeddingExtractor::windowLength)
                                       .segments;
    const double embeddingStart = steadySeconds();
    const auto embeddings =
        embeddingExtractor_->getEmbeddings(whole, soloMasks(activity), config_.minActiveFramesCount);
    const double assignmentStart = steadySeconds();

    std::vector<LocalSpeaker> speakers;
    for (std::size_t slot = 0; slot < embeddings.size(); ++slot) {
        float activeFrames = 0;
        for (std::size_t frame = 0; frame < activity.rows(); ++frame) activeFrames += activity(frame, slot);
        if (std::string id = assignSpeaker(embeddings[slot], activeFrames); !id.empty())
            speakers.push_back({std::int64_t(slot), std::move(id), embeddings[slot], activeFrames});
    }
    chunk.segmentationSeconds = embeddingStart - segmentationStart;
    chunk.embeddingSeconds = assignmentStart - embeddingStart;
    chunk.assignmentSeconds = steadySeconds() - assignmentStart;

    for (const LocalSpeaker& speaker : speakers) {
        addTurns(speaker, activity, startSeconds, config_.minSpeechDuration, chunk.turns);
        if (config_.exposeChunkEmbeddings)
            chunk.embeddings.push_back(chunkEmbedding(speaker, activity, startSeconds, index));
    }
    std::stable_sort(chunk.turns.begin(), chunk.turns.end(),
                     [](const auto& a, const auto& b) { return a.startTimeSeconds < b.startTimeSeconds; });
    return chunk;
}

/// Returns the speaker's id across all chunks; empty if it can't be determined.
std::string DiarizerManager::assignSpeaker(const std::vector<float>& embedding, float activeFrames) {
    if (!(activeFrames > config_.minActiveFramesCount) || !validateEmbedding(embedding)) return "";
    const auto speaker = speakerManager_.assignSpeaker(embedding, activeFrames * float(frameStep));
    return speaker ? speaker->id() : "";
}

std::vector<float> DiarizerManager::extractSpeakerEmbedding(std::span<const float> samples) const {
    if (!models_) throw DiarizerError(Case::notInitialized);
    if (samples.empty()) throw DiarizerError(Case::invalidAudioData);
    const Matrix<float> fullMask(1, frameCount(models_->segmentationModel), 1); // listen to all frames
    const auto window =
        samples.first(std::min(samples.size(), std::size_t(EmbeddingExtractor::windowLength)));
    // The configured minimum is for a speaker's part in a conversation. Here, all frames count, and these are
    // always more than the default minimum.
    const float minActiveFrames = DiarizerConfig().minActiveFramesCount;
    return embeddingExtractor_->getEmbeddings(window, fullMask, minActiveFrames).at(0);
}

} // namespace vantor
