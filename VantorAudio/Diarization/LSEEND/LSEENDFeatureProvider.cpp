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

/// The network takes `melFrames()` feature frames at once: a chunk with its left and its right context.
StreamingChunkQueue makeMelQueue(const LSEENDMetadata& metadata) {
    const std::int64_t chunk = metadata.subsampling * metadata.chunkSize, leftContext = metadata.contextSize,
                       rightContext = metadata.melFrames() - leftContext - chunk;
    return {chunk, leftContext, rightContext, metadata.nMels};
}

/// A spectrum covers `halfSpectrum` samples on each side of its middle. The middle of a chunk's last spectrum
/// is `hopLength` samples before the end of the chunk.
StreamingChunkQueue makeAudioQueue(const LSEENDMetadata& metadata) {
    const std::int64_t halfSpectrum = metadata.nFFT() / 2;
    return {metadata.samplesPerChunk(), halfSpectrum, halfSpectrum - metadata.hopLength, /*stride=*/1};
}

} // namespace

LSEENDFeatureProvider::LSEENDFeatureProvider(const LSEENDMetadata& metadata)
    : melSpectrogram_(melSettings(metadata)),
      converter_(double(metadata.sampleRate)),
      input_(metadata),
      stream_{.melQueue = makeMelQueue(metadata),
              .audioQueue = makeAudioQueue(metadata),
              .cmnMean = std::vector<float>(std::size_t(metadata.nMels))},
      decoderMask_(decoderMask(metadata)),
      // Long enough for the right context, the network's delay and the last spectrum.
      finalSilenceLength_(std::size_t(metadata.hopLength *
                                          (metadata.contextSize + metadata.convDelay * metadata.subsampling) +
                                      metadata.nFFT() / 2)),
      chunkFrames_(metadata.chunkSize) {}

void LSEENDFeatureProvider::enqueueAudio(std::span<const float> samples, std::optional<double> sampleRate,
                                         bool eagerPreprocessing) {
    std::vector<float> converted;
    converter_.convert(samples, sampleRate.value_or(converter_.targetRate()), converted);
    stream_.audioQueue.append(converted);
    if (eagerPreprocessing) computeFeatures();
}

std::size_t LSEENDFeatureProvider::enqueueAudioFile(const platform::Path& file) {
    const std::vector<float> samples = AudioConverter(converter_.targetRate()).resampleAudioFile(file);
    enqueueAudio(samples, {});
    return samples.size();
}

void LSEENDFeatureProvider::drainConverter() {
    std::vector<float> rest;
    converter_.finish(rest);
    stream_.audioQueue.append(rest);
}

void LSEENDFeatureProvider::drainRightContextWithSilence(bool flush) {
    drainConverter();
    stream_.audioQueue.appendSilence(finalSilenceLength_);
    stream_.audioQueue.completeWithSilence(); // only complete chunks are processed
    if (flush) computeFeatures();
}

void LSEENDFeatureProvider::computeFeatures() {
    constexpr float log10Scale = 0.4342945f; // 1 / ln 10, turns natural logarithms into decimal ones
    const auto sound = stream_.audioQueue.popAllChunks();
    if (sound.empty()) return;
    auto [features, frames, _] =
        melSpectrogram_.computeFlatTransposed(sound, 0, AudioMelSpectrogram::PaddingMode::prePadded);
    const std::size_t bands = stream_.cmnMean.size();
    features.resize(std::size_t(frames) * bands);
    // From each feature, subtract its mean over all frames so far.
    for (std::size_t start = 0; start < features.size(); start += bands) {
        const float count = float(++stream_.cmnCount);
        for (std::size_t band = 0; band < bands; ++band) {
            float &value = features[start + band], &mean = stream_.cmnMean[band];
            value *= log10Scale;
            mean += (value - mean) / count;
            value -= mean;
        }
    }
    stream_.melQueue.append(features);
}

LSEENDInput* LSEENDFeatureProvider::emitNextChunk() {
    computeFeatures();
    const auto features = stream_.melQueue.nextChunk();
    if (features.empty()) return nullptr;
    input_.loadInputs(
        features,
        std::span(decoderMask_).subspan(std::size_t(stream_.decoderMaskStart), std::size_t(chunkFrames_)));
    return &input_;
}

void LSEENDFeatureProvider::advance() {
    stream_.melQueue.advance();
    // The last part of the mask consists of ones, and serves all later chunks.
    const std::int64_t lastPart = std::ssize(decoderMask_) - chunkFrames_;
    stream_.decoderMaskStart = std::min(stream_.decoderMaskStart + chunkFrames_, lastPart);
}

LSEENDFeatureProvider::Snapshot LSEENDFeatureProvider::takeSnapshot() {
    drainConverter(); // a snapshot doesn't include it
    return {input_.state().copy(), stream_};
}

void LSEENDFeatureProvider::rollback(Snapshot snapshot, bool keepingState) {
    converter_.reset();
    stream_ = std::move(snapshot.stream);
    if (!keepingState) input_.setState(std::move(snapshot.network)); // what the network remembers
}

void LSEENDFeatureProvider::reset() {
    converter_.reset();
    std::fill(stream_.cmnMean.begin(), stream_.cmnMean.end(), 0.0f);
    stream_.cmnCount = 0;
    stream_.decoderMaskStart = 0;
    stream_.audioQueue.reset();
    stream_.melQueue.reset();
    input_.resetState();
}

} // namespace vantor
