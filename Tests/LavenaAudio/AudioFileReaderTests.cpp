#include "LavenaAudio/AudioFileReader.h"

#include "Platform/Audio/AudioError.h"
#include "Platform/Process/ChildProcess.h"
#include "Platform/System/Files.h"
#include "Platform/Tasks/Cancellation.h"
#include "Tests/Platform/Audio/SoundProbe.h"
#include "Tests/Support/Resources.h"

#include <gtest/gtest.h>

using namespace lavena;

TEST(AudioFileReaderTests, ReadsTheWholeFileInAnyFormat) {
    const platform::Path resources = test::resources();
    constexpr unsigned second = 16'000;
    const auto samples = AudioFileReader::samples(resources / "voices-mini/meetings/meeting1.flac");
    EXPECT_NEAR(double(samples.size()), 34 * second, second);
    EXPECT_GT(countAbove(0.005f, samples), 5 * second);
    EXPECT_THROW(AudioFileReader::samples("/nowhere/call.wav"), platform::AudioError);

    // A film with the voices in the centre channel, and a second sound track.
    const platform::TemporaryFolder folder;
    const auto film = folder / "film.mka";
    const auto made = platform::run(
        {.program = "/usr/bin/ffmpeg",
         .arguments = {"-v", "error", "-f", "lavfi", "-i",
                       "aevalsrc=0|0|0.2*sin(2000*t)|0|0|0:c=5.1:s=48000:d=2", "-f", "lavfi", "-i",
                       "anullsrc=d=2", "-map", "0", "-map", "1", "-c:a", "flac", film.string()}},
        "");
    ASSERT_EQ(made.exit.code, 0) << made.errors;
    AudioFileReader::Missing missing;
    const auto voices = AudioFileReader::samples(film, &missing);
    constexpr double frequency = 2000 / (2 * std::numbers::pi); // of sin(2000*t)
    const float* const middle = voices.data() + second / 2;
    EXPECT_NEAR(levelOf(frequency, middle, second, /*sampleRate=*/second), 0.2, 0.01);
    EXPECT_TRUE(missing.otherTracks);
    EXPECT_FALSE(missing.end);
    AudioFileReader::samples(resources / "voices-mini/meetings/meeting1.flac", &missing);
    EXPECT_FALSE(missing.otherTracks);

    const platform::Cancellation flag;
    flag.cancel();
    const platform::CancellationScope scope(flag);
    EXPECT_THROW(AudioFileReader::samples(resources / "voices-mini/meetings/meeting1.flac"),
                 platform::CancellationError);
}
