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

/// Turns a stream of audio into the network's chunks. One thread at a time.
class LSEENDFeatureProvider {
public:
    explicit LSEENDFeatureProvider(const LSEENDMetadata& metadata);

    /// Counts only computed features, not audio that `enqueueAudio` has merely buffered.
    std::size_t readyChunks() const { return position_.melQueue.readyChunks(); }
    /// Takes mono audio, by default at the model's rate; pieces of one rate form one signal.
    /// `eagerPreprocessing` computes the features now. Throws platform::AudioError for an impossible rate.
    void enqueueAudio(std::span<const float> samples, std::optional<double> sampleRate,
                      bool eagerPreprocessing = true);
    /// Returns the number of samples at the model's rate. Throws as AudioConverter does.
    std::size_t enqueueAudioFile(const platform::Path& file);
    /// Ends the stream with enough silence for the network to output everything said before.
    void drainRightContextWithSilence(bool flush = true);
    /// Returns the next chunk, or null if it isn't complete. `advance` consumes it. The object is reused.
    LSEENDInput* emitNextChunk();
    void advance();
    void reset();

private:
    /// The state of the stream, except for the network's.
    struct Position {
        StreamingChunkQueue melQueue, audioQueue;
        std::vector<float> cmnMean; ///< of all feature frames so far
        std::int64_t cmnCount = 0;
        std::int64_t decoderMaskStart = 0; ///< where the next chunk's part begins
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
    /// With `keepingState`, the network keeps what it has heard since the snapshot.
    void rollback(Snapshot snapshot, bool keepingState);

private:
    void finishSignal();
    void computeFeatures();

    AudioMelSpectrogram melSpectrogram_;
    platform::SampleConverter converter_;
    LSEENDInput input_;
    Position position_;
    const std::vector<float> decoderMask_; ///< 0 while the network has no output yet, then 1
    const std::size_t flushSampleCount_;
    const std::int64_t chunkFrames_;
};

} // namespace vantor
