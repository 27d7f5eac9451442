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
    struct Sound {
        int seconds;
        float loudness;
        bool isFirstFromDevice = false;
    };
    const struct {
        const char* what;
        std::vector<Sound> sounds;
        std::vector<std::pair<double, double>> written;
    } cases[] = {
        {"the call ends with his only sentence", {{1, 0}, {4, quiet}}, {{1, 5}}},
        {"he speaks without a pause", {{1, 0}, {40, quiet}}, {{1, 25.5}, {25.5, 41}}},
        {"and speaks up", {{1, 0}, {5, quiet}, {5, 2 * quiet}, {1, 0}}, {{1, 6}, {6, 11}}},
        {"and goes on for long", {{1, 0}, {10, quiet}, {20, 2 * quiet}}, {{1, 25.5}, {25.5, 31}}},
        {"a little of it was heard at once",
         {{1, 0}, {17, quiet}, {1, 0.7f * quiet}, {2, 2 * quiet}, {10, quiet}},
         {{1, 19}, {19, 21.7}, {21.7, 26}, {26, 31}}},
        {"he takes another microphone while he speaks",
         {{1, 0}, {3, quiet}, {1, 0}, {2, quiet}, {6, quiet, true}, {1, 0}},
         {{1, 4}, {5, 13}}},
        {"a louder one",
         {{1, 0}, {3, quiet}, {1, 0}, {3, quiet}, {4, 3 * quiet, true}, {3, quiet}, {1, 0}},
         {{1, 4}, {5, 15}}},
        {"also in his first sentence", {{1, 0}, {3, quiet}, {2, 0, true}}, {{1, 4}}},
        {"it stands still for a while",
         {{1, 0}, {2, quiet}, {3, noSamples}, {2, quiet}, {1, 0}},
         {{1, 3}, {6, 8}}},
        {"what is as quiet beside his usual voice isn't his",
         {{1, 0}, {3, quiet}, {1, 0}, {3, 10 * quiet}, {1, 0}, {3, quiet}, {1, 0}},
         {{1, 4}, {5, 8}}},
    };
    for (const auto& [what, sounds, written] : cases) {
        SideSegmenter segmenter(Speaker::me);
        std::vector<Utterance> utterances;
        std::int64_t at = 0;
        for (const auto& [seconds, loudness, isFirstFromDevice] : sounds) {
            const std::int64_t begin = at;
            for (; at < begin + seconds * 16'000; at += 1600) {
                if (loudness == noSamples) continue;
                std::vector<float> samples(1600);
                for (int i = 0; i < 1600; ++i) samples[std::size_t(i)] = speech(at + i) * loudness;
                const bool isNext = isFirstFromDevice && at == begin;
                std::ranges::move(segmenter.feed(samples, at, false, isNext), std::back_inserter(utterances));
            }
        }
        std::ranges::move(segmenter.flush(), std::back_inserter(utterances));
        std::ranges::sort(utterances, {}, &Utterance::startSample);
        ASSERT_THAT(utterances, SizeIs(written.size())) << what;
        for (std::size_t i = 0; i < written.size(); ++i) {
            const double start = double(utterances[i].startSample) / 16'000;
            EXPECT_NEAR(start, written[i].first, 0.3) << what;
            EXPECT_NEAR(start + double(utterances[i].samples.size()) / 16'000, written[i].second, 0.8)
                << what;
        }
    }
}

} // namespace
