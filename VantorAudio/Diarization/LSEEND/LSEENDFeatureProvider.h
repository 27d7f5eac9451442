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
class LSEENDFeatureProvider {
public:
    explicit LSEENDFeatureProvider(const LSEENDMetadata& metadata);

    /// Returns the number of complete chunks. Audio whose features aren't computed yet doesn't count.
    std::size_t readyChunks() const { return position_.melQueue.readyChunks(); }
    /// Adds mono audio, by default at the model's rate. Pieces of the same rate form one signal.
    /// `eagerPreprocessing` computes the features now. Throws platform::AudioError for an invalid rate.
    void enqueueAudio(std::span<const float> samples, std::optional<double> sampleRate,
                      bool eagerPreprocessing = true);
    /// Adds a file, and returns its length in samples at the model's rate. Throws what AudioConverter throws.
    std::size_t enqueueAudioFile(const platform::Path& file);
    /// Ends the stream with silence. The network's output is delayed, so the silence is long enough for the
    /// results of everything said before. `flush` computes the features now.
    void drainRightContextWithSilence(bool flush = true);
    /// Returns the next chunk, or null if it isn't complete. `advance` moves on to the following one. Every
    /// call returns the same object with other content.
    LSEENDInput* emitNextChunk();
    void advance();
    void reset();

private:
    /// The state of the stream outside the network.
    struct Position {
        StreamingChunkQueue melQueue, audioQueue;
        std::vector<float> cmnMean; ///< mean of all feature frames so far, subtracted from each
        std::int64_t cmnCount = 0;
        std::int64_t decoderMaskStart = 0; ///< where the next chunk's part of `decoderMask_` begins
    };

public:
    class Snapshot {
        friend LSEENDFeatureProvider;
        Snapshot(LSEENDState state_, Position position_)
            : state(std::move(state_)), position(std::move(position_)) {}
        LSEENDState state;
        Position position;
    };
    Snapshot takeSnapshot();
    /// Returns to a snapshot. With `keepingState`, the network remembers what it has heard since then.
    void rollback(Snapshot snapshot, bool keepingState);

private:
    void finishSignal();
    void computeFeatures();

    AudioMelSpectrogram melSpectrogram_;
    platform::SampleConverter converter_;
    LSEENDInput input_;
    Position position_;
    const std::vector<float> decoderMask_; ///< 0 while the network has no output yet, then 1
    const std::size_t flushSampleCount_;   ///< length of the silence that ends a stream
    const std::int64_t chunkFrames_;
};

} // namespace vantor
