#pragma once

#include "Platform/Audio/SampleConverter.h"
#include "Platform/System/Path.h"
#include "VantorAudio/Diarization/LSEEND/LSEENDModel.h"
#include "VantorAudio/Diarization/LSEEND/StreamingChunkQueue.h"
#include "VantorAudio/Foundation/AudioMelSpectrogram.h"

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace vantor {

/// Turns a stream of audio into chunks of features for an LS-EEND network. Features are log-mel frames, the
/// loudness of several frequency bands. Not thread-safe.
///
///     provider.enqueueAudio(samples, /*sampleRate=*/48000);
///     for (; const LSEENDInput* chunk = provider.emitNextChunk(); provider.advance()) …
class LSEENDFeatureProvider {
public:
    explicit LSEENDFeatureProvider(const LSEENDMetadata& metadata);

    /// Returns the number of complete chunks. Audio whose features aren't computed yet doesn't count.
    std::size_t readyChunks() const { return stream_.melQueue.readyChunks(); }
    /// Adds mono audio, by default at the model's rate. Pieces of the same rate form one signal.
    /// `eagerPreprocessing` computes the features now instead of with the next chunk. Throws
    /// platform::AudioError for an invalid rate.
    void enqueueAudio(std::span<const float> samples, std::optional<double> sampleRate,
                      bool eagerPreprocessing = true);
    /// Adds a file, and returns its length in samples at the model's rate. Throws what AudioConverter throws.
    std::size_t enqueueAudioFile(const platform::Path& file);
    /// Ends the stream with silence, so that the network returns its last results: it needs some audio after
    /// each sound (the right context), and its output is delayed. `flush` computes the features now.
    void drainRightContextWithSilence(bool flush = true);
    /// Returns the next chunk, or null if its audio isn't complete. Returns the same chunk again until
    /// `advance` is called. Each call overwrites the result of the last one.
    LSEENDInput* emitNextChunk();
    void advance(); ///< moves on to the following chunk
    void reset();

private:
    /// The state of the stream, except for what the network remembers.
    struct StreamState {
        StreamingChunkQueue melQueue, audioQueue;
        std::vector<float> cmnMean; ///< mean of all feature frames so far, subtracted from each
        std::int64_t cmnCount = 0;
        std::int64_t decoderMaskStart = 0; ///< where the next chunk's part of `decoderMask_` begins
    };

public:
    class Snapshot {
        friend LSEENDFeatureProvider;
        Snapshot(LSEENDState networkState, StreamState streamState)
            : network(std::move(networkState)), stream(std::move(streamState)) {}
        LSEENDState network;
        StreamState stream;
    };
    Snapshot takeSnapshot();
    /// Returns to the snapshot's position in the stream. With `keepingState`, the network's own memory isn't
    /// restored: it still includes what the network has heard since then.
    void rollback(Snapshot snapshot, bool keepingState);

private:
    void drainConverter(); ///< moves the converter's last few samples to the audio queue
    void computeFeatures();

    AudioMelSpectrogram melSpectrogram_;
    platform::SampleConverter converter_;
    LSEENDInput input_;
    StreamState stream_;
    /// Tells the network which frames of a stream have a result: 0 for the first `convDelay` ones, then 1.
    const std::vector<float> decoderMask_;
    const std::size_t finalSilenceLength_; ///< samples of silence that end a stream
    const std::int64_t chunkFrames_;
};

} // namespace vantor
