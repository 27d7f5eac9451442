#include "VantorAudio/VoiceActivity/FsmnVadManager.h"

#include "Platform/Tasks/Cancellation.h"
#include "VantorAudio/Foundation/AudioConverter.h"
#include "VantorAudio/Foundation/NanCounter.h"
#include "VantorAudio/ModelHub/ModelNames.h"
#include "VantorAudio/Recognition/ASRError.h"
#include "VantorAudio/Recognition/ModelFamily.h"
#include "VantorAudio/Recognition/SpeechFrames.h"

#include <algorithm>
#include <array>
#include <optional>

namespace vantor {

namespace names = ModelNames::FsmnVad;

namespace {

using platform::MLMultiArray;

/// The preprocessor turns each 160 samples (10 ms) into a frame of 400 values.
constexpr std::int64_t frameHop = 160, featureWidth = 400, frameMs = 10;
constexpr std::array<std::int64_t, 4> frameBuckets{512, 1024, 2048, 3072}; ///< input lengths of the scorer
/// A recording is processed in chunks of 30.52 s, which fit into the longest input.
constexpr std::int64_t chunkLength = 3052 * frameHop;
/// Consecutive chunks share this many frames. For these, the results of the later chunk are dropped.
constexpr std::int64_t overlapFrames = 2;

const ModelFamily family{"FSMN-VAD", "FsmnVadModels", Repo::fsmnVad, names::requiredModels()};

} // namespace

platform::Path FsmnVadModels::download(bool force, const ProgressHandler& progressHandler) {
    return family.download(force, progressHandler);
}

bool FsmnVadModels::modelsExist(const platform::Path& folder) { return family.modelsExist(folder); }

FsmnVadModels FsmnVadModels::load(const platform::Path& folder) {
    FsmnVadModels models{
        family.loadModel(folder, names::preprocessorFile, platform::MLComputeUnits::cpuOnly),
        family.loadModel(folder, names::scorerFile, platform::MLComputeUnits::cpuAndNeuralEngine)};
    AppLogger(family.loggerCategory).info("Loaded FSMN-VAD models");
    return models;
}

FsmnVadModels FsmnVadModels::downloadAndLoad(const ProgressHandler& progressHandler) {
    return family.downloadAndLoad(progressHandler, load);
}

std::vector<FsmnVadSegment> FsmnVadManager::detect(std::span<const float> audio) const {
    return decide(silenceProbabilities(audio));
}

std::vector<FsmnVadSegment> FsmnVadManager::detect(const platform::Path& file) const {
    return detect(AudioConverter().resampleAudioFile(file));
}

std::vector<float> FsmnVadManager::silenceProbabilities(std::span<const float> audio) const {
    std::vector<float> silence;
    const std::int64_t length = std::ssize(audio);
    for (std::int64_t start = 0; start < length;) {
        platform::checkCancellation();
        const auto chunk =
            audio.subspan(std::size_t(start), std::size_t(std::min(chunkLength, length - start)));
        const std::vector<float> scores = chunkSilence(chunk);
        const std::int64_t dropped = start == 0 ? 0 : overlapFrames;
        if (dropped >= std::ssize(scores)) break;
        silence.insert(silence.end(), scores.begin() + dropped, scores.end());
        if (start + chunkLength >= length) break;
        // The next chunk begins with the last frames of this one.
        const std::int64_t next = (std::ssize(silence) - overlapFrames) * frameHop;
        if (next <= start) throw ASRError::processingFailed("FSMN-VAD preprocessor produced too few frames");
        start = next;
    }
    NanCounter nanCounter; // checks each frame separately, because a few frames with NaN are harmless
    for (const float& frame : silence) nanCounter.check({&frame, 1});
    nanCounter.throwIfAllNaN("FSMN-VAD scorer", "frames", AppLogger(family.loggerCategory),
                             ASRError::processingFailed);
    return silence;
}

std::vector<float> FsmnVadManager::chunkSilence(std::span<const float> chunk) const {
    const MLMultiArray features =
        SpeechFrames::features(models_.preprocessor, chunk, featureWidth, "FSMN-VAD");
    const std::int64_t frames = features.shape()[1];
    if (frames == 0) return {};
    const std::int64_t length = SpeechFrames::inputLengthFor(frameBuckets, frames);
    if (length < frames)
        throw ASRError::processingFailed("FSMN-VAD preprocessor produced too many frames for the scorer");

    const MLMultiArray scores =
        SpeechFrames::predict(models_.scorer, {{"feats", SpeechFrames::padded(features, frames, length)}},
                              "scores", "FSMN-VAD scorer");
    if (scores.shape().size() != 3 || scores.shape()[1] < frames || scores.shape()[2] < 1)
        throw ASRError::processingFailed("FSMN-VAD scorer produced too few `scores`");
    std::vector<float> silence;
    // The first score of each frame is the probability of silence.
    for (std::int64_t frame = 0; frame < frames; ++frame) silence.push_back(float(scores[{0, frame, 0}]));
    return silence;
}

std::vector<FsmnVadSegment> FsmnVadManager::decide(std::span<const float> silence) {
    // A frame counts as speech if its probability of silence is at most 0.2. Speech begins when 15 of the
    // last 20 frames count as speech, and lasts while 16 do. With exactly 15, it stops and begins again in
    // alternate frames. That does no harm, because a segment goes on until 80 frames in a row are silent.
    constexpr float maxSilenceProbability = 0.2f;
    constexpr int enterSpeech = 15, staySpeech = 16;
    // Lengths in frames of 10 ms. A segment starts 35 frames before speech is detected. It ends when there
    // have been 80 frames of silence, and its end is then set back by 70 frames. A segment of 6000 frames, a
    // minute, ends at once.
    constexpr std::int64_t startBackOff = 35, endSilence = 80, endBackOff = 70, maxSegmentFrames = 6000;

    std::vector<FsmnVadSegment> segments;
    // Whether each of the last 20 frames counts as speech. Each new frame replaces the oldest one.
    std::array<bool, 20> recent{};
    int speechFrames = 0;
    bool isSpeech = false;
    std::optional<std::int64_t> start;
    std::int64_t silentFrames = 0;
    const auto close = [&](std::int64_t end) {
        segments.push_back({*start * frameMs, end * frameMs});
        start.reset();
        isSpeech = false;
    };
    const std::int64_t frameCount = std::ssize(silence);
    for (std::int64_t frame = 0; frame < frameCount; ++frame) {
        bool& oldest = recent[std::size_t(frame) % recent.size()];
        speechFrames -= oldest;
        oldest = silence[std::size_t(frame)] <= maxSilenceProbability;
        speechFrames += oldest;
        isSpeech = speechFrames >= (isSpeech ? staySpeech : enterSpeech);
        if (!start) {
            if (!isSpeech) continue;
            start = std::max<std::int64_t>(frame - startBackOff, 0);
            silentFrames = 0;
        } else {
            silentFrames = isSpeech ? 0 : silentFrames + 1;
            if (silentFrames == endSilence) {
                close(frame - endBackOff);
                continue;
            }
        }
        if (frame - *start >= maxSegmentFrames) close(frame);
    }
    if (start) close(frameCount);
    return segments;
}

} // namespace vantor
