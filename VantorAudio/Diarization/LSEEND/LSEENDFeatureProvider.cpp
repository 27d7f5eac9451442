#include "VantorAudio/Diarization/LSEEND/LSEENDFeatureProvider.h"

#include "VantorAudio/Foundation/AudioConverter.h"

#include <algorithm>
#include <utility>

namespace vantor {
namespace {

AudioMelSpectrogram::Settings melSettings(const LSEENDMetadata& metadata) {
    return {.sampleRate = int(metadata.sampleRate),
            .nMels = int(metadata.nMels),
            .nFFT = int(metadata.nFFT()),
            .hopLength = int(metadata.hopLength),
            .winLength = int(metadata.winLength),
            .preemph = 0,
            .logFloor = 1e-10f,
            .logFloorMode = AudioMelSpectrogram::LogFloorMode::clamped,
            .windowPeriodic = true};
}

/// The network has no output for its first `convDelay` frames. Returns 0 for these, and 1 for all later ones.
std::vector<float> decoderMask(const LSEENDMetadata& metadata) {
    std::vector<float> mask(std::size_t(metadata.convDelay + metadata.chunkSize), 1);
    std::fill_n(mask.begin(), metadata.convDelay, 0.0f);
    return mask;
}

} // namespace

LSEENDFeatureProvider::LSEENDFeatureProvider(const LSEENDMetadata& metadata)
    : melSpectrogram_(melSettings(metadata)),
      converter_(double(metadata.sampleRate)),
      input_(metadata),
      // Each queue takes the lengths of chunk, left and right context, and the number of values per frame.
      position_{.melQueue = {metadata.subsampling * metadata.chunkSize, metadata.contextSize,
                             metadata.contextSize - metadata.subsampling + 1, metadata.nMels},
                .audioQueue = {metadata.samplesPerChunk(), metadata.nFFT() / 2,
                               metadata.nFFT() / 2 - metadata.hopLength, 1},
                .cmnMean = std::vector<float>(std::size_t(metadata.nMels))},
      decoderMask_(decoderMask(metadata)),
      // Long enough for the right context, the network's delay and the last spectrum.
      flushSampleCount_(std::size_t(metadata.hopLength *
                                        (metadata.contextSize + metadata.convDelay * metadata.subsampling) +
                                    metadata.nFFT() / 2)),
      chunkFrames_(metadata.chunkSize) {}

void LSEENDFeatureProvider::enqueueAudio(std::span<const float> samples, std::optional<double> sampleRate,
                                         bool eagerPreprocessing) {
    std::vector<float> converted;
    converter_.convert(samples, sampleRate.value_or(converter_.targetRate()), converted);
    position_.audioQueue.append(converted);
    if (eagerPreprocessing) computeFeatures();
}

std::size_t LSEENDFeatureProvider::enqueueAudioFile(const platform::Path& file) {
    const std::vector<float> samples = AudioConverter(converter_.targetRate()).resampleAudioFile(file);
    enqueueAudio(samples, {});
    return samples.size();
}

/// Flushes the last few samples out of the converter.
void LSEENDFeatureProvider::finishSignal() {
    std::vector<float> rest;
    converter_.finish(rest);
    position_.audioQueue.append(rest);
}

void LSEENDFeatureProvider::drainRightContextWithSilence(bool flush) {
    finishSignal();
    position_.audioQueue.appendSilence(flushSampleCount_);
    position_.audioQueue.completeWithSilence();
    if (flush) computeFeatures();
}

void LSEENDFeatureProvider::computeFeatures() {
    constexpr float log10Scale = 0.4342945f; // 1 / ln 10, turns natural logarithms into decimal ones
    const auto sound = position_.audioQueue.popAllChunks();
    if (sound.empty()) return;
    auto [features, frames, _] =
        melSpectrogram_.computeFlatTransposed(sound, 0, AudioMelSpectrogram::PaddingMode::prePadded);
    const std::size_t bands = position_.cmnMean.size();
    features.resize(std::size_t(frames) * bands);
    // From each feature, subtract its mean over all frames so far.
    for (std::size_t start = 0; start < features.size(); start += bands) {
        const float count = float(++position_.cmnCount);
        for (std::size_t band = 0; band < bands; ++band) {
            float &value = features[start + band], &mean = position_.cmnMean[band];
            value *= log10Scale;
            mean += (value - mean) / count;
            value -= mean;
        }
    }
    position_.melQueue.append(features);
}

LSEENDInput* LSEENDFeatureProvider::emitNextChunk() {
    computeFeatures();
    const auto features = position_.melQueue.nextChunk();
    if (features.empty()) return nullptr;
    const auto mask = std::span(decoderMask_).subspan(std::size_t(position_.decoderMaskStart));
    input_.loadInputs(features, mask.first(std::size_t(chunkFrames_)),
                      std::min(chunkFrames_, std::ssize(mask) - chunkFrames_));
    return &input_;
}

void LSEENDFeatureProvider::advance() {
    position_.melQueue.advance();
    position_.decoderMaskStart =
        std::min(std::ssize(decoderMask_) - chunkFrames_, position_.decoderMaskStart + chunkFrames_);
}

LSEENDFeatureProvider::Snapshot LSEENDFeatureProvider::takeSnapshot() {
    finishSignal();
    return {input_.state().copy(), position_};
}

void LSEENDFeatureProvider::rollback(Snapshot snapshot, bool keepingState) {
    converter_.reset();
    position_ = std::move(snapshot.position);
    if (!keepingState) input_.setState(std::move(snapshot.state));
}

void LSEENDFeatureProvider::reset() {
    converter_.reset();
    std::fill(position_.cmnMean.begin(), position_.cmnMean.end(), 0.0f);
    position_.cmnCount = 0;
    position_.decoderMaskStart = 0;
    position_.audioQueue.reset();
    position_.melQueue.reset();
    input_.resetState();
}

} // namespace vantor
