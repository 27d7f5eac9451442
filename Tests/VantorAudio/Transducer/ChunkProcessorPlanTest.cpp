#include "VantorAudio/Foundation/AudioSampleSource.h"
#include "VantorAudio/Transducer/ChunkProcessor.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

using namespace vantor;
using enum AsrModelVersion;

namespace {

constexpr int frameSamples = 1280; // 80 ms

/// A stretch of sound in which all samples have the same level.
struct Stretch {
    float level;
    double frames;
};
constexpr float loud = 0.1f, silent = 0;

/// Returns the frames of each window into which the recording is cut, such as "0-187, 162-349 (from 160)":
/// the second window also gets the two frames before it. "last" means that the recording ends in the window.
std::string windowsOf(const std::vector<Stretch>& recording, AsrModelVersion version,
                      bool hasShortEncoders = false, int warmupFrames = 0) {
    std::vector<float> samples;
    for (const auto& [level, frames] : recording)
        samples.insert(samples.end(), std::size_t(frames * frameSamples), level);
    const ChunkProcessor processor{.sampleSource = std::make_shared<ArrayAudioSampleSource>(samples),
                                   .totalSamples = std::ssize(samples),
                                   .noMelWarmupPrefixFrames = warmupFrames};
    const auto frame = [](std::int64_t position) { return double(position) / frameSamples; };
    std::string text;
    for (const auto& window : processor.plan(version, /*melChunkContext=*/version == v2, hasShortEncoders)) {
        text += fmt::format("{}{}-{}", text.empty() ? "" : ", ", frame(window.start), frame(window.audioEnd));
        if (window.firstSample() < window.start)
            text += fmt::format(" (from {})", frame(window.firstSample()));
        if (window.isLastChunk) text += " last";
    }
    return text;
}

} // namespace

TEST(ChunkProcessorPlan, WindowsOverlap) {
    // The next window begins 25 frames before the end of this one. The English models also get the frame
    // before a window.
    EXPECT_EQ(windowsOf({{loud, 400.25}}, v2), "0-186, 161-347 (from 160), 322-400.25 (from 321) last");
}

TEST(ChunkProcessorPlan, WindowsStartInPauses) {
    // The pause is 50 frames before the usual start, 162. The last window also gets the 9 frames before it.
    EXPECT_EQ(windowsOf({{loud, 111}, {silent, 2}, {loud, 177}}, v3), "0-187, 112-290 (from 103) last");
}

TEST(ChunkProcessorPlan, WindowsForShortEncodersEndInTheirLastPause) {
    // The second silence is shorter than 5 frames, and may be a consonant. So the second window finds no
    // pause to end in, and has all of the 187 frames that fit.
    for (const float level : {0.1f, 0.001f})
        EXPECT_EQ(windowsOf({{level, 150}, {silent, 7}, {level, 23}, {silent, 4}, {level, 206}}, v3,
                            /*hasShortEncoders=*/true),
                  "0-153, 153-340, 315-390 (from 203) last")
            << level;
}

TEST(ChunkProcessorPlan, LeavesOutSilenceAtTheEnd) {
    // Whole frames are left out, counted back from the end of the recording.
    EXPECT_EQ(windowsOf({{loud, 100}, {silent, 50.25}}, v3), "0-100.25 last");
    EXPECT_EQ(windowsOf({{loud, 330}, {silent, 100}}, v3), "0-187, 162-349")
        << "the silence after 349 gets no window, so none is the last";
    EXPECT_EQ(windowsOf({{silent, 100}}, v3), "0-100 last") << "a silent recording is kept";
}

TEST(ChunkProcessorPlan, ShortensAWarmupIfTheWindowIsFull) {
    // The second window must reach the third one, so only 6 of its 187 frames are left for the warm-up, from
    // 156 to 162. The last window is filled up with earlier sound.
    const std::vector<Stretch> recording{{loud, 161}, {silent, 2}, {loud, 179}, {silent, 2}, {loud, 46}};
    EXPECT_EQ(windowsOf(recording, v3, /*hasShortEncoders=*/false, /*warmupFrames=*/7),
              "0-187, 162-343 (from 156), 343-390 (from 203) last");
}
