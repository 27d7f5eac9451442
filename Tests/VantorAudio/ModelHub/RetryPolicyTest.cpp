#include "VantorAudio/ModelHub/RetryPolicy.h"
#include "Platform/Net/Http.h"
#include "Platform/System/Log.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/ModelHub/DownloadProgress.h"
#include "VantorAudio/ModelHub/ProgressEmitter.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace vantor;
using platform::HttpError;
using testing::ElementsAre;

TEST(RetryPolicy, BacksOffAndRespectsRetryAfter) {
    std::string line;
    const platform::LogCapture capture([&](const auto& entry) { line = entry.message; });
    const AppLogger logger("DownloadUtils");
    const auto busy = DownloadError::rateLimited(429, "downloading a");
    const struct {
        int attempt;
        double retryAfter; // as the server asks; 0 if it doesn't
        std::optional<double> delay;
        std::string logged;
    } cases[] = {
        {.attempt = 1, .retryAfter = 0, .delay = 1, .logged = "Retrying in 1.0s."},
        {.attempt = 2, .retryAfter = 0, .delay = 2, .logged = "Retrying in 2.0s."},
        {.attempt = 3, .retryAfter = 0, .delay = 4, .logged = "Retrying in 4.0s."},
        {.attempt = 4, .retryAfter = 0, .delay = std::nullopt, .logged = ""},
        {.attempt = 1, .retryAfter = 10, .delay = 10, .logged = "Retrying in 10.0s (server Retry-After)."},
        // No delay is longer than 30 s.
        {.attempt = 1, .retryAfter = 90, .delay = 30, .logged = "Retrying in 30.0s (server Retry-After)."},
        {.attempt = 2, .retryAfter = 0.5, .delay = 2, .logged = "Retrying in 2.0s."},
    };
    for (const auto& c : cases) {
        line.clear();
        EXPECT_EQ(RetryPolicy::delayAfter(busy, c.retryAfter, "a", c.attempt, /*maxAttempts=*/4,
                                          /*minBackoff=*/1, logger),
                  c.delay);
        EXPECT_TRUE(line.ends_with(c.logged)) << line;
    }
}

TEST(RetryPolicy, ThrowsTheLastFailureWithoutTheHint) {
    const AppLogger logger("DownloadUtils");
    constexpr int maxAttempts = 3;
    constexpr double minBackoff = 0.001;
    int calls = 0;
    const auto fail = [&](int attempt) {
        EXPECT_EQ(attempt, ++calls);
        throw RetryPolicy::RetryAfterHint(DownloadError::rateLimited(503, "listing files"), /*seconds=*/0);
    };
    EXPECT_THROW(RetryPolicy::withRetry("a", maxAttempts, minBackoff, logger, fail), DownloadError);
    EXPECT_EQ(calls, maxAttempts);
    const auto succeed = [](int attempt) { return attempt; };
    EXPECT_EQ(RetryPolicy::withRetry("a", maxAttempts, minBackoff, logger, succeed), 1);
}

TEST(RetryPolicy, DistinguishesTemporaryFromPermanentErrors) {
    using Case = HttpError::Case;
    EXPECT_TRUE(RetryPolicy::isRetryable(HttpError(Case::timedOut)));
    EXPECT_TRUE(RetryPolicy::isRetryable(HttpError(Case::offline)));
    EXPECT_FALSE(RetryPolicy::isRetryable(platform::CancellationError()));
    EXPECT_FALSE(RetryPolicy::isRetryable(HttpError(Case::certificate)));
    EXPECT_TRUE(RetryPolicy::isRetryable(DownloadError::downloadFailed("a", 503)));
    EXPECT_FALSE(RetryPolicy::isRetryable(DownloadError::downloadFailed("a", 404)));
    EXPECT_TRUE(RetryPolicy::isRetryable(DownloadError::stalled("a", 90.9)));
    EXPECT_FALSE(RetryPolicy::isRetryable(DownloadError::htmlErrorResponse("a", "")));
    EXPECT_FALSE(RetryPolicy::isRetryable(std::runtime_error("disk")));

    EXPECT_TRUE(RetryPolicy::isCancellation(platform::CancellationError()));
    EXPECT_FALSE(RetryPolicy::isCancellation(HttpError(Case::timedOut)));
    // A cancellation may be the cause of another error.
    try {
        try {
            throw platform::CancellationError();
        } catch (...) {
            std::throw_with_nested(std::runtime_error("load"));
        }
    } catch (const std::exception& error) {
        EXPECT_TRUE(RetryPolicy::isCancellation(error));
    }
}

TEST(DownloadError, HasMessagesForUsers) {
    EXPECT_STREQ(DownloadError::stalled("a.bin", 90.9).what(),
                 "Download of a.bin stalled (no meaningful progress for 90s); cancelled for retry.");
    EXPECT_STREQ(DownloadError::modelMissing("kokoro", {"a", "b"}).what(),
                 "VantorAudio offline mode: required models missing for kokoro: a, b");
}

TEST(ConcurrentProgress, NeverDecreases) {
    // Two files with 60 and 40 bytes. Their download is the first half of the whole operation.
    std::vector<double> fractions;
    const ProgressReporter reporter{
        .handler = [&](const auto& step) { fractions.push_back(step.fractionCompleted); },
        .downloadPhaseWeight = 0.5};
    ConcurrentProgress progress(reporter, /*totalBytes=*/100, /*totalFiles=*/2);
    const auto reportFirst = progress.liveBytesCallback(/*fileIndex=*/0);
    reportFirst(50);
    reportFirst(0); // the file starts over
    EXPECT_EQ(progress.fileCompleted(/*fileIndex=*/0, 60), 1) << "returns how many files are complete";
    EXPECT_EQ(progress.fileCompleted(/*fileIndex=*/1, 40), 2);
    EXPECT_THAT(fractions, ElementsAre(0.25, 0.25, 0.3, 0.5));
}

TEST(ProgressEmitter, EndsTheStreamWithTheSession) {
    ProgressEmitter emitter;
    emitter.finishSession(); // does nothing without a session
    auto stream = emitter.startSession();
    emitter.startSession(); // returns the same stream
    emitter.report(1.7);
    emitter.report(-0.2);
    emitter.finishSession();
    std::vector<double> values;
    while (const auto value = stream.next()) values.push_back(*value);
    // The start, the two reports, limited to the range from 0 to 1, and the end.
    EXPECT_THAT(values, ElementsAre(0, 1, 0, 1));

    auto failed = emitter.startSession();
    emitter.failSession(std::make_exception_ptr(std::runtime_error("no model")));
    EXPECT_EQ(failed.next(), 0);
    EXPECT_THROW(failed.next(), std::runtime_error);
}
