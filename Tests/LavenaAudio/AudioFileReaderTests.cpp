#include "LavenaAudio/AudioFileReader.h"

#include "Platform/Audio/AudioError.h"
#include "Platform/Tasks/Cancellation.h"
#include "Tests/Platform/Audio/SoundProbe.h"
#include "Tests/Support/Resources.h"

#include <gtest/gtest.h>

using namespace lavena;

TEST(AudioFileReaderTests, ReadsAnyFileWhole) {
    const platform::Path resources = test::resources();
    const auto samples = AudioFileReader::samples(resources / "voices-mini/meetings/meeting1.flac");
    EXPECT_NEAR(double(samples.size()), 34 * 16'000.0, 16'000);
    EXPECT_GT(countAbove(0.005f, samples), 5 * 16'000u);
    EXPECT_THROW(AudioFileReader::samples("/nowhere/call.wav"), platform::AudioError);

    const platform::Cancellation flag;
    flag.cancel();
    const platform::CancellationScope scope(flag);
    EXPECT_THROW(AudioFileReader::samples(resources / "voices-mini/meetings/meeting1.flac"),
                 platform::CancellationError);
}
