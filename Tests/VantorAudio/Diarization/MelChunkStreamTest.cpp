#include "VantorAudio/Diarization/MelChunkStream.h"

#include <gtest/gtest.h>

#include <cmath>

using namespace vantor;

namespace {

std::vector<float> sweep(double seconds, double rate) {
    std::vector<float> samples(std::size_t(seconds * rate));
    for (std::size_t i = 0; i < samples.size(); ++i) {
        const double time = double(i) / rate;
        samples[i] = 0.5f * float(std::sin(2 * M_PI * (200 + 50 * time) * time));
    }
    return samples;
}

/// Returns the cores of all chunks, for sound that arrives in pieces.
std::vector<float> cores(std::span<const float> samples, double rate, std::size_t pieceLength) {
    MelChunkStream stream({.core = 48, .leftContext = 8, .rightContext = 56});
    std::vector<float> frames;
    const auto take = [&](bool isLast) {
        for (; const auto chunk = stream.next(isLast); stream.advance())
            frames.insert(frames.end(), chunk->features.begin() + chunk->leftContext * 128,
                          chunk->features.end() - chunk->rightContext * 128);
    };
    for (; !samples.empty(); take(false)) {
        const auto piece = samples.first(std::min(samples.size(), pieceLength));
        stream.append(piece, rate);
        samples = samples.subspan(piece.size());
    }
    stream.end();
    take(true);
    return frames;
}

} // namespace

TEST(MelChunkStream, MatchesTheFramesOfTheWholeRecording) {
    for (const double seconds : {0.001, 0.3, 7.77}) {
        const auto samples = sweep(seconds, 16000);
        const auto whole = AudioMelSpectrogram().computeFlatTransposed(samples).mel;
        for (const std::size_t pieceLength : {1, 501, 1000000})
            EXPECT_EQ(cores(samples, 16000, pieceLength), whole);
    }
}

TEST(MelChunkStream, DoesNotDriftAtOtherSampleRates) {
    // At 16 kHz, each piece has a fraction of a sample too many.
    const auto pieces = cores(sweep(60, 44100), 44100, 100), whole = cores(sweep(60, 44100), 44100, 1 << 30);
    EXPECT_EQ(pieces.size(), 6001u * 128);
    EXPECT_EQ(pieces, whole);
}
