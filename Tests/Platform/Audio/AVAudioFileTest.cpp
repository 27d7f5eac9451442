#include "Platform/Audio/AVAudioFile.h"
#include "Platform/Audio/AVAudioPCMBuffer.h"
#include "Platform/Audio/AudioError.h"
#include "Platform/Audio/SampleReader.h"
#include "Platform/Process/ChildProcess.h"
#include "Platform/System/Files.h"
#include "Platform/Tasks/Task.h"
#include "Tests/Support/WaveFile.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <string>
#include <sys/stat.h>
#include <utility>
#include <vector>

namespace {

using platform::AudioError;
using platform::AVAudioFile;
using platform::AVAudioPCMBuffer;
using platform::SampleReader;

constexpr double originalSeconds = 1.9;
constexpr std::size_t originalFrames = 91200; // at 48 kHz

/// A folder with `original.wav`: a rising tone on the left and a steady one on the right.
class AVAudioFileTest : public testing::Test {
protected:
    AVAudioFileTest() {
        run("sox", {"-n", "-r", "48000", "-c", "2", "-b", "16", file("original.wav"), "synth", "1.9", "sine",
                    "200:3000", "sine", "300", "gain", "-6"});
    }

    std::string file(const std::string& name) const { return folder_ / name; }

    static void run(const std::string& program, const std::vector<std::string>& arguments) {
        const auto result = platform::run({.program = "/usr/bin/" + program, .arguments = arguments}, "");
        ASSERT_EQ(result.exit.code, 0) << result.errors;
    }

    /// Converts the original to the format that the new file's extension stands for.
    void encode(std::vector<std::string> arguments, const std::string& name) {
        arguments.insert(arguments.begin(), {"-v", "error", "-i", file("original.wav")});
        arguments.push_back(file(name));
        run("ffmpeg", arguments);
    }

    platform::TemporaryFolder folder_;
};

/// Returns one channel of the whole file, read in pieces of this many frames.
std::vector<float> readAll(AVAudioFile& file, std::size_t pieceFrames = 10000, std::size_t channel = 0) {
    AVAudioPCMBuffer buffer(file.processingFormat(), pieceFrames);
    std::vector<float> samples;
    for (;;) {
        file.read(buffer);
        if (buffer.frameLength() == 0) return samples;
        const float* data = buffer.floatChannelData(channel);
        samples.insert(samples.end(), data, data + buffer.frameLength());
    }
}

/// Returns the correlation of two signals: 1 if they differ only in level.
double correlation(const std::vector<float>& a, const std::vector<float>& b) {
    double ab = 0, aa = 0, bb = 0;
    for (std::size_t i = 0; i < std::min(a.size(), b.size()); ++i) {
        ab += a[i] * b[i];
        aa += a[i] * a[i];
        bb += b[i] * b[i];
    }
    return ab / std::sqrt(aa * bb);
}

TEST_F(AVAudioFileTest, DecodesEveryFormatCompletely) {
    AVAudioFile original(file("original.wav"));
    const auto expected = readAll(original);
    ASSERT_EQ(expected.size(), originalFrames);

    struct Case {
        std::string name;
        std::vector<std::string> arguments;
        /// Whether the file states its exact length. If not, the sound ends with the padding that the encoder
        /// added to the last block.
        bool statesLength = true;
    };
    for (const auto& [name, arguments, statesLength] : std::vector<Case>{
             {"a.flac", {}},
             {"a.mp3", {}},
             {"a.m4a", {}},
             {"telephone.m4a", {"-bsf:a", "setts=ts=TS+floor(200*sin(N))"}, false}, // its timestamps jitter
             {"a.ogg", {}},
             {"a.opus", {"-c:a", "libopus", "-b:a", "128k"}},
             {"a.webm", {"-c:a", "libopus", "-b:a", "128k"}, false},
             {"a.8bit.wav", {"-c:a", "pcm_u8"}},
             {"a.float.wav", {"-c:a", "pcm_f64le"}},
             {"film.mp4", {"-f", "lavfi", "-i", "testsrc=d=1.9:s=64x64", "-c:v", "mpeg4", "-c:a", "aac"}},
         }) {
        SCOPED_TRACE(name);
        encode(arguments, name);
        AVAudioFile encoded(file(name));
        EXPECT_EQ(encoded.processingFormat(), platform::AVAudioFormat::standard(48000, 2));
        const auto samples = readAll(encoded);
        const double maxPadding = statesLength ? 0 : 1000;
        EXPECT_NEAR(static_cast<double>(samples.size()), originalFrames, maxPadding);
        EXPECT_NEAR(static_cast<double>(encoded.estimatedLength()), originalFrames, 5000);
        EXPECT_GT(correlation(samples, expected), 0.99);
    }
}

TEST_F(AVAudioFileTest, RestoresOmittedSilence) {
    // Like a browser's recording of somebody who muted their microphone from 0.5 to 1.2 s.
    for (const char* name : {"a.mka", "a.webm", "a.m4a"}) {
        SCOPED_TRACE(name);
        encode({"-af", "aselect='not(between(t,0.5,1.2))'"}, name);
        AVAudioFile sound(file(name));
        const auto samples = readAll(sound);
        EXPECT_NEAR(static_cast<double>(samples.size()), originalFrames, 1000);
        const auto isSilent = [&](double startSeconds, double endSeconds) {
            return std::all_of(samples.begin() + std::lround(startSeconds * 48000),
                               samples.begin() + std::lround(endSeconds * 48000),
                               [](float sample) { return std::abs(sample) < 0.01f; });
        };
        EXPECT_TRUE(isSilent(0.6, 1.1));
        EXPECT_FALSE(isSilent(1.46, 1.5)); // well after the pause, the sound goes on
    }

    // A film whose sound begins a second after the picture.
    run("ffmpeg", {"-v", "error", "-f", "lavfi", "-i", "testsrc=d=3:s=64x64", "-itsoffset", "1", "-i",
                   file("original.wav"), "-c:v", "mpeg4", file("late.mp4")});
    AVAudioFile film(file("late.mp4"));
    EXPECT_NEAR(static_cast<double>(readAll(film).size()), 48000 + originalFrames, 1100);

    // A phone's voice memo (AMR) consists of blocks of 20 ms. The first byte of each says whether 12 bytes of
    // sound follow, or nothing.
    const std::string sound = '\x04' + std::string(12, 'x'), pause = "\x7C";
    std::string memo = "#!AMR\n";
    for (int i = 0; i < 20; ++i) memo += sound + sound + pause + pause + pause;
    platform::files::write(file("memo.amr"), memo + sound);
    AVAudioFile telephone(file("memo.amr"));
    constexpr std::size_t blocks = 20 * 5 + 1, framesPerBlock = 160; // 20 ms at 8 kHz
    EXPECT_EQ(readAll(telephone).size(), blocks * framesPerBlock);
}

TEST_F(AVAudioFileTest, ReadsAPartAsMono) {
    encode({}, "a.mp3");
    const auto right = [](const AVAudioPCMBuffer& piece) {
        const float* samples = piece.floatChannelData(1);
        return std::vector<float>(samples, samples + piece.frameLength());
    };
    AVAudioFile sound(file("a.mp3"));
    const auto whole = readAll(sound, /*pieceFrames=*/777, /*channel=*/1);
    const auto frameAt = [](double seconds) {
        return std::lround(std::min(seconds, originalSeconds) * 48000);
    };
    for (const auto& [start, end] :
         {std::pair{0.0, originalSeconds}, {0.5, 0.6}, {1.8, 99.0}, {0.3, 0.3}, {5.0, 6.0}}) {
        SCOPED_TRACE(start);
        const auto part = SampleReader(file("a.mp3"), 48000, right, start, end).readAll();
        ASSERT_EQ(part.size(), static_cast<std::size_t>(frameAt(end) - frameAt(start)));
        EXPECT_TRUE(std::equal(part.begin(), part.end(), whole.begin() + frameAt(start)));
    }
}

// The header of original.wav, and where it states the sizes of the rest of the file and of the sound.
constexpr std::size_t headerSize = 44, fileSizeAt = 4, soundSizeAt = 40;

TEST_F(AVAudioFileTest, IgnoresWrongHeaders) {
    auto bytes = platform::files::read(file("original.wav"));
    constexpr std::size_t bytesPerFrame = 4;
    platform::files::write(file("cut.wav"), bytes.substr(0, headerSize + 1000 * bytesPerFrame));
    AVAudioFile cut(file("cut.wav"));
    EXPECT_EQ(readAll(cut).size(), 1000u);
    bytes.replace(soundSizeAt, 4, 4, '\0'); // as left by a recorder that never got to write the size
    platform::files::write(file("unfinished.wav"), bytes);
    AVAudioFile unfinished(file("unfinished.wav"));
    EXPECT_EQ(readAll(unfinished).size(), originalFrames);

    run("sox", {"-n", "-r", "8000", "-c", "1", file("empty.wav"), "trim", "0", "0"});
    AVAudioFile empty(file("empty.wav"));
    EXPECT_EQ(empty.processingFormat().sampleRate, 8000);
    EXPECT_TRUE(readAll(empty).empty());

    // The same samples with two extreme headers: the lowest sample rate, and the highest with the most
    // channels.
    const std::vector<float> samples(63 * 1000, 0.25f);
    test::writeWave(file("slow.wav"), samples, /*rate=*/1000);
    EXPECT_EQ(SampleReader(file("slow.wav"), 16000).readAll().size(), 63u * 16000);
    test::writeWave(file("wide.wav"), samples, /*rate=*/3'072'000, /*channels=*/63);
    EXPECT_EQ(SampleReader(file("wide.wav"), 16000).readAll().size(), 1000u * 16000 / 3'072'000);
}

TEST_F(AVAudioFileTest, DetectsTruncatedFiles) {
    encode({"-movflags", "+faststart"}, "a.m4a");
    encode({}, "a.flac");
    encode({}, "a.mp3");
    // Programs that write a WAV file to a pipe don't know its size, and state one of these instead.
    auto bytes = platform::files::read(file("original.wav"));
    for (const auto& [name, placeholder] :
         {std::pair{"piped1.wav", "\xFF\xFF\xFF\xFF"}, {"piped2.wav", "\x24\xF0\xFF\x7F"}}) {
        bytes.replace(fileSizeAt, 4, placeholder).replace(soundSizeAt, 4, placeholder);
        platform::files::write(file(name), bytes);
    }
    const struct {
        const char* name;
        bool statesLength;
    } cases[] = {{"original.wav", true}, {"a.m4a", true},       {"a.flac", true},
                 {"a.mp3", true},        {"piped1.wav", false}, {"piped2.wav", false}};
    for (const auto& [name, statesLength] : cases) {
        SCOPED_TRACE(name);
        SampleReader whole(file(name), 16000);
        EXPECT_NEAR(static_cast<double>(whole.readAll().size()), originalSeconds * 16000, 1);
        EXPECT_FALSE(whole.isTruncated());
        std::filesystem::resize_file(file(name), std::filesystem::file_size(file(name)) / 4);
        SampleReader part(file(name), 16000);
        EXPECT_GT(part.readAll().size(), 3000u);
        EXPECT_EQ(part.isTruncated(), statesLength);
    }

    // A file may leave out silence. So it can be complete although it has little sound for its length.
    encode({"-af", "aselect='not(between(t,0.2,1.7))'", "-movflags", "+faststart"}, "pause.m4a");
    SampleReader pause(file("pause.m4a"), 16000);
    pause.readAll();
    EXPECT_FALSE(pause.isTruncated());

    for (const char* name : {"film.mkv", "film.wmv"}) { // the picture is longer than the sound
        encode({"-f", "lavfi", "-i", "testsrc=d=5:s=64x64"}, name);
        SampleReader film(file(name), 16000);
        film.readAll();
        EXPECT_FALSE(film.isTruncated()) << name;
    }
}

TEST_F(AVAudioFileTest, TreatsNanAsSilence) {
    constexpr std::size_t frames = 16000, damagedFrame = 8000;
    std::vector<float> stereo(2 * frames, 0.25f);
    stereo[2 * damagedFrame] = std::nanf("");
    test::writeWave(file("nan.wav"), stereo, /*rate=*/16000, /*channels=*/2);
    AVAudioFile sound(file("nan.wav"));
    const auto left = readAll(sound);
    EXPECT_EQ(left[damagedFrame], 0);
    EXPECT_EQ(std::count(left.begin(), left.end(), 0.25f), frames - 1);
}

TEST_F(AVAudioFileTest, ThrowsIfTheFileIsTruncatedWhileReading) {
    constexpr std::size_t rate = 16000;
    test::writeWave(file("minute.wav"), std::vector<float>(60 * rate, 0.25f), rate);
    AVAudioFile sound(file("minute.wav"));
    AVAudioPCMBuffer buffer(sound.processingFormat(), rate); // for one second
    sound.read(buffer);
    std::filesystem::resize_file(file("minute.wav"), 10 * rate * sizeof(float));
    const auto readOn = [&] {
        for (int second = 1; second < 60; ++second) {
            sound.read(buffer);
            ASSERT_EQ(buffer.floatChannelData(0)[0], 0.25f);
        }
    };
    EXPECT_THROW(readOn(), AudioError);
    EXPECT_THROW(sound.read(buffer), AudioError);
}

TEST_F(AVAudioFileTest, ReadsAPipeAndCanBeCancelled) {
    ASSERT_EQ(mkfifo(file("pipe").c_str(), 0600), 0);
    {
        const platform::Task<> writer([&] {
            run("sh", {"-c", "sleep 0.2; cat '" + file("original.wav") + "' > '" + file("pipe") + "'"});
        });
        AVAudioFile sound(file("pipe"));
        EXPECT_EQ(readAll(sound).size(), originalFrames);
        writer.wait();
    }
    // Without a writer, the reader waits.
    const platform::Task<> reader([&] { AVAudioFile sound(file("pipe")); });
    EXPECT_FALSE(reader.waitFor(0.3));
    reader.cancel();
    EXPECT_TRUE(reader.waitFor(5));
}

TEST_F(AVAudioFileTest, ReportsWhyAFileCannotBeRead) {
    platform::files::write(file("text.wav"), "Dear diary, no sound today.");
    platform::files::write(file("list.m3u8"), "#EXTM3U\n#EXTINF:1,\nhttp://localhost/a.mp3\n");
    run("ffmpeg", {"-v", "error", "-f", "lavfi", "-i", "testsrc=d=1:s=64x64", file("silent.mp4")});
    encode({}, "part.m4a");
    std::filesystem::resize_file(file("part.m4a"), std::filesystem::file_size(file("part.m4a")) / 2);
    test::writeWave(file("crawling.wav"), std::vector<float>(200'000), /*rate=*/1);
    const struct {
        const char* name;
        AudioError::Case kind;
        const char* cause;
    } cases[] = {{"missing.wav", AudioError::Case::fileMissing, "no file"},
                 {"", AudioError::Case::fileUnreadable, ""}, // the folder itself
                 {"text.wav", AudioError::Case::fileUnsupported, "unknown file format"},
                 {"list.m3u8", AudioError::Case::fileUnsupported, ""},
                 {"silent.mp4", AudioError::Case::fileUnsupported, "no audio"},
                 {"part.m4a", AudioError::Case::fileUnsupported, "truncated"},
                 {"crawling.wav", AudioError::Case::fileUnsupported, ""}};
    for (const auto& [name, kind, cause] : cases) {
        SCOPED_TRACE(name);
        try {
            AVAudioFile sound(file(name));
            ADD_FAILURE() << "opened";
        } catch (const AudioError& error) {
            EXPECT_EQ(static_cast<int>(error.kind), static_cast<int>(kind)) << error.what();
            EXPECT_NE(std::string(error.what()).find(file(name)), std::string::npos) << error.what();
            EXPECT_NE(std::string(error.what()).find(cause), std::string::npos) << error.what();
        }
    }
}

} // namespace
