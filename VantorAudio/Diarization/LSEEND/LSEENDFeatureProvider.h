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

/// Turns a stream of sound into the network's chunks. One thread at a time.
class LSEENDFeatureProvider {
public:
    explicit LSEENDFeatureProvider(const LSEENDMetadata& metadata);

    /// Of features, without the sound that `enqueueAudio` only put aside.
    std::size_t readyChunks() const { return now_.melQueue.readyChunks(); }
    /// Mono; without a rate it is the model's. Pieces of one rate are one signal. `eagerPreprocessing` works
    /// out the features at once. Throws platform::AudioError for a rate that no sound has.
    void enqueueAudio(std::span<const float> samples, std::optional<double> sampleRate,
                      bool eagerPreprocessing = true);
    /// Returns the number of samples, which have the model's rate. Throws as AudioConverter does.
    std::size_t enqueueAudioFile(const platform::Path& file);
    /// Ends the stream with so much silence that everything said before comes out of the network.
    void drainRightContextWithSilence(bool flush = true);
    /// The next chunk, again and again until `advance`: always the same object, filled anew. Null when there
    /// isn't a whole one.
    LSEENDInput* emitNextChunk();
    void advance();
    void reset();

private:
    /// Where the stream stands, but for the network's state.
    struct Position {
        StreamingChunkQueue melQueue, audioQueue;
        std::vector<float> cmnMean; ///< of all feature frames so far
        std::int64_t cmnCount = 0;
        std::int64_t decoderMaskStart = 0; ///< of the next chunk's part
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
    /// `keepingState`: the network goes on from what it has heard since.
    void rollback(Snapshot snapshot, bool keepingState);

private:
    void finishSignal();
    void computeFeatures();

    AudioMelSpectrogram melSpectrogram_;
    platform::SampleConverter converter_;
    LSEENDInput input_;
    Position now_;
    const std::vector<float> decoderMask_; ///< 0 while the network has nothing to say yet, then 1
    const std::size_t flushSampleCount_;
    const std::int64_t chunkFrames_;
};

} // namespace vantor
