#pragma once

#include "Auralex/Core/Auralex.h"
#include "Auralex/Models/WhisperError.h"
#include "Tests/Support/Failure.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

namespace auralex {

constexpr std::int64_t second = 16'000; ///< in samples
constexpr float failureMark = 99;       ///< a transcription fails if any sample has this value
constexpr float segmentStart = 1;       ///< where the only segment of each result begins, in seconds

/// An engine without models. The text that it "recognises" is the length of the audio, such as "45 s".
class FakeEngine : public Auralex {
public:
    std::atomic<int> running = 0, maxRunning = 0; ///< transcriptions at the same time
    std::atomic<int> awaitedTranscriptions = 0;   ///< each transcription waits until this many are running
    std::atomic<bool> waitsForCancellation = false;
    std::atomic<double> delayPerSecond = 0; ///< makes longer audio slower
    std::atomic<bool> alwaysFails = false;
    std::atomic<int> failuresLeft = 1'000'000; ///< when they are used up, `failureMark` has no effect

    TranscriptionResults runTranscribeTask(std::span<const float> audioArray,
                                           const std::optional<DecodingOptions>& options,
                                           const TranscriptionCallback& callback,
                                           const SegmentDiscoveryCallback& segmentCallback) override {
        {
            const std::lock_guard lock(mutex_);
            maxRunning = std::max<int>(maxRunning, ++running);
        }
        struct End {
            std::atomic<int>& running;
            ~End() { --running; }
        } end{running};
        if (waitsForCancellation) platform::sleepSeconds(600);
        for (int waitedMs = 0; maxRunning < awaitedTranscriptions && waitedMs < 30'000; ++waitedMs)
            platform::sleepSeconds(0.001);
        if (alwaysFails) throw WhisperError(WhisperError::Case::decodingFailed, "always fails");
        const std::int64_t seconds = std::ssize(audioArray) / second;
        platform::sleepSeconds(delayPerSecond * static_cast<double>(seconds));
        const auto at = std::find(audioArray.begin(), audioArray.end(), failureMark);
        if (at != audioArray.end() && failuresLeft-- > 0)
            throw WhisperError(WhisperError::Case::decodingFailed,
                               "failure at " + std::to_string((at - audioArray.begin()) / second) + " s");
        EXPECT_TRUE(!options || options->clipTimestamps.empty());
        const WordTiming word{.word = "word", .start = segmentStart, .end = segmentStart + 1};
        const std::vector<TranscriptionSegment> segments{
            {.start = word.start, .end = word.end, .words = std::vector{word}}};
        if (callback) callback({});
        if (segmentCallback) segmentCallback(segments);
        return {std::make_shared<TranscriptionResult>(std::to_string(seconds) + " s", segments, "en",
                                                      TranscriptionTimings())};
    }

private:
    std::mutex mutex_;
};

inline std::vector<std::string> texts(const TranscriptionResults& results) {
    std::vector<std::string> all;
    for (const auto& result : results) all.push_back(result->text.get());
    return all;
}

inline std::string errorOf(const std::function<void()>& work) { return test::failure<WhisperError>(work); }

} // namespace auralex
