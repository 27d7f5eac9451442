#pragma once

#include "Auralex/Core/Auralex.h"
#include "Auralex/Models/WhisperError.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <functional>
#include <string>
#include <vector>

namespace auralex {

constexpr std::int64_t second = 16'000;
/// A sample with this value makes the run fail.
constexpr float fault = 99;

/// "Transcribes" each array as its length in seconds, in a segment from 1 s to 2 s.
class CountingEngine : public Auralex {
public:
    std::atomic<int> running = 0, maxRunning = 0;
    std::atomic<bool> waits = false;     ///< until cancelled
    std::atomic<int> requiredAtOnce = 0; ///< each run waits until this many run at once
    std::atomic<bool> fails = false;
    std::atomic<int> faults = 1'000'000; ///< after this many, faults in the samples are ignored

    TranscriptionResults runTranscribeTask(std::span<const float> audioArray,
                                           const std::optional<DecodingOptions>& options,
                                           const TranscriptionCallback& callback,
                                           const SegmentDiscoveryCallback& segmentCallback) override {
        const int now = ++running;
        for (int most = maxRunning; most < now && !maxRunning.compare_exchange_weak(most, now);) {
        }
        struct End {
            std::atomic<int>& running;
            ~End() { --running; }
        } end{running};
        if (waits) platform::sleepSeconds(600);
        for (int left = 30'000; maxRunning < requiredAtOnce && left > 0; --left)
            platform::sleepSeconds(0.001);
        if (fails) throw WhisperError(WhisperError::Case::decodingFailed, "told to fail");
        if (!audioArray.empty() && audioArray.front() >= 1) // some take longer than others
            platform::sleepSeconds(audioArray.front() / 100);
        const auto at = std::find(audioArray.begin(), audioArray.end(), fault);
        if (at != audioArray.end() && faults-- > 0)
            throw WhisperError(WhisperError::Case::decodingFailed,
                               "fault at " + std::to_string((at - audioArray.begin()) / second));
        EXPECT_TRUE(!options || options->clipTimestamps.empty());
        const std::vector<TranscriptionSegment> segments{
            {.start = 1, .end = 2, .words = std::vector<WordTiming>{{.word = "word", .start = 1, .end = 2}}}};
        if (callback) callback({});
        if (segmentCallback) segmentCallback(segments);
        return {std::make_shared<TranscriptionResult>(std::to_string(audioArray.size() / second), segments,
                                                      "en", TranscriptionTimings())};
    }
};

inline std::vector<std::string> texts(const TranscriptionResults& results) {
    std::vector<std::string> all;
    for (const auto& result : results) all.push_back(result->text.get());
    return all;
}

inline std::string errorOf(const std::function<void()>& work) {
    try {
        work();
    } catch (const WhisperError& error) {
        return error.what();
    }
    return "no error";
}

} // namespace auralex
