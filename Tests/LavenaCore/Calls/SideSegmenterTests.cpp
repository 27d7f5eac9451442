#include "LavenaCore/Calls/SideSegmenter.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <iterator>

using namespace lavena;
using testing::SizeIs;

namespace {

/// A word of half a second, again and again. It has a pitch, and it fades.
float speech(std::int64_t at) { return std::exp(-float(at % 120) / 10) * (1 - float(at % 8'000) / 8'000); }

TEST(SideSegmenterTests, NoWordsOfAQuietMicrophoneAreLostOrMoved) {
    constexpr float quiet = 0.025f, noSamples = -1;
    constexpr bool newMicrophone = true;
    struct Sound {
        int seconds;
        float loudness;
        bool isFromNewMicrophone = false;
    };
    struct Times {
        double start, end;
    };
    const struct {
        const char* what;
        std::vector<Sound> sounds;
        std::vector<Times> expected; ///< in seconds. Endless speech is cut after a word, within 25 s.
    } cases[] = {
        {"the call ends with the user's only sentence", {{1, 0}, {4, quiet}}, {{1, 5}}},
        {"speaks without a pause", {{1, 0}, {40, quiet}}, {{1, 25.5}, {25.5, 41}}},
        {"gets louder", {{1, 0}, {5, quiet}, {5, 2 * quiet}, {1, 0}}, {{1, 6}, {6, 11}}},
        {"gets louder and goes on for long", {{1, 0}, {10, quiet}, {20, 2 * quiet}}, {{1, 25.5}, {25.5, 31}}},
        // At first, only the louder seconds from 19 to 21 are heard, in an utterance that ends 0.7 s later.
        // The speech around them is found afterwards, and cut within 25 s.
        {"two louder seconds are heard before the rest",
         {{1, 0}, {17, quiet}, {1, 0.7f * quiet}, {2, 2 * quiet}, {10, quiet}},
         {{1, 19}, {19, 21.7}, {21.7, 26}, {26, 31}}},
        {"changes the microphone while speaking",
         {{1, 0}, {3, quiet}, {1, 0}, {2, quiet}, {6, quiet, newMicrophone}, {1, 0}},
         {{1, 4}, {5, 13}}},
        {"changes to a louder microphone while speaking",
         {{1, 0}, {3, quiet}, {1, 0}, {3, quiet}, {4, 3 * quiet, newMicrophone}, {3, quiet}, {1, 0}},
         {{1, 4}, {5, 15}}},
        {"changes the microphone after the first sentence",
         {{1, 0}, {3, quiet}, {2, 0, newMicrophone}},
         {{1, 4}}},
        {"the microphone delivers nothing for a while",
         {{1, 0}, {2, quiet}, {3, noSamples}, {2, quiet}, {1, 0}},
         {{1, 3}, {6, 8}}},
        {"a quiet voice after the user's usual one is somebody else's",
         {{1, 0}, {3, quiet}, {1, 0}, {3, 10 * quiet}, {1, 0}, {3, quiet}, {1, 0}},
         {{1, 4}, {5, 8}}},
    };
    for (const auto& [what, sounds, expected] : cases) {
        SideSegmenter segmenter(Speaker::me);
        std::vector<Utterance> utterances;
        std::int64_t at = 0;
        for (const auto& [seconds, loudness, isFromNewMicrophone] : sounds) {
            const std::int64_t begin = at;
            for (; at < begin + seconds * 16'000; at += 1600) {
                if (loudness == noSamples) continue;
                std::vector<float> samples(1600);
                for (int i = 0; i < 1600; ++i) samples[std::size_t(i)] = speech(at + i) * loudness;
                constexpr bool othersSpeak = false;
                const bool isNewMicrophone = isFromNewMicrophone && at == begin;
                std::ranges::move(segmenter.feed(samples, at, othersSpeak, isNewMicrophone),
                                  std::back_inserter(utterances));
            }
        }
        std::ranges::move(segmenter.flush(), std::back_inserter(utterances));
        std::ranges::sort(utterances, {}, &Utterance::startSample);
        ASSERT_THAT(utterances, SizeIs(expected.size())) << what;
        // An utterance may include 0.2 s of sound before the speech, and 0.7 s of silence after it.
        for (std::size_t i = 0; i < expected.size(); ++i) {
            const double start = double(utterances[i].startSample) / 16'000;
            const double end = start + double(utterances[i].samples.size()) / 16'000;
            EXPECT_NEAR(start, expected[i].start, 0.3) << what;
            EXPECT_NEAR(end, expected[i].end, 0.8) << what;
        }
    }
}

} // namespace
