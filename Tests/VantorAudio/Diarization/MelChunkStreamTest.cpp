#include "VantorAudio/Diarization/MelChunkStream.h"

#include <gtest/gtest.h>

#include <cmath>

using namespace vantor;

namespace {

/// Returns a tone that rises all the time, so that no two frames are alike.
std::vector<float> sweep(double seconds, double rate) {
    std::vector<float> samples(std::size_t(seconds * rate));
    for (std::size_t i = 0; i < samples.size(); ++i) {
        const double time = double(i) / rate;
        samples[i] = 0.5f * float(std::sin(2 * M_PI * (200 + 50 * time) * time));
    }
    return samples;
}

constexpr std::int64_t bands = MelChunkStream::melFeatures;

/// Returns the frames of all chunks without their contexts, for sound that arrives in pieces.
std::vector<float> streamedFrames(std::span<const float> samples, double rate, std::size_t pieceLength) {
    MelChunkStream stream({.core = 48, .leftContext = 8, .rightContext = 56});
    std::vector<float> frames;
    const auto collectChunks = [&](bool hasEnded) {
        for (; const auto chunk = stream.next(/*allowIncomplete=*/hasEnded); stream.advance())
            frames.insert(frames.end(), chunk->features.begin() + chunk->leftContext * bands,
                          chunk->features.end() - chunk->rightContext * bands);
    };
    while (!samples.empty()) {
        const auto piece = samples.first(std::min(samples.size(), pieceLength));
        stream.append(piece, rate);
        collectChunks(/*hasEnded=*/false);
        samples = samples.subspan(piece.size());
    }
    stream.end();
    collectChunks(/*hasEnded=*/true);
    return frames;
}

} // namespace

TEST(MelChunkStream, MatchesTheFramesOfTheWholeRecording) {
    for (const double seconds : {0.001, 0.3, 7.77}) {
        const auto samples = sweep(seconds, 16000);
        const auto whole = AudioMelSpectrogram().computeFlatTransposed(samples).mel;
        for (const std::size_t pieceLength : {1, 501, 1'000'000})
            EXPECT_EQ(streamedFrames(samples, 16000, pieceLength), whole);
    }
}

TEST(MelChunkStream, DoesNotDriftAtOtherSampleRates) {
    const auto samples = sweep(60, 44100);
    // At 16 kHz, a piece isn't a whole number of samples. Rounding each one would add up.
    const auto inPieces = streamedFrames(samples, 44100, /*pieceLength=*/100);
    EXPECT_EQ(std::ssize(inPieces), 6001 * bands) << "one every 10 ms, the first at 0";
    EXPECT_EQ(inPieces, streamedFrames(samples, 44100, /*pieceLength=*/samples.size()));
}
