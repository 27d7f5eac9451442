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
        double hint;
        std::optional<double> delay;
        std::string end;
    } cases[] = {
        {1, 0, 1, "Retrying in 1.0s."},
        {2, 0, 2, "Retrying in 2.0s."},
        {3, 0, 4, "Retrying in 4.0s."},
        {4, 0, std::nullopt, ""},
        {1, 10, 10, "Retrying in 10.0s (server Retry-After)."},
        {1, 90, 30, "Retrying in 30.0s (server Retry-After)."},
        {2, 0.5, 2, "Retrying in 2.0s."},
    };
    for (const auto& c : cases) {
        line.clear();
        EXPECT_EQ(RetryPolicy::delayAfter(busy, c.hint, "a", c.attempt, 4, 1, logger), c.delay);
        EXPECT_TRUE(line.ends_with(c.end)) << line;
    }
}

TEST(RetryPolicy, ThrowsTheLastFailureWithoutTheHint) {
    const AppLogger logger("DownloadUtils");
    int calls = 0;
    EXPECT_THROW(RetryPolicy::withRetry("a", 3, 0.001, logger,
                                        [&](int attempt) {
                                            EXPECT_EQ(attempt, ++calls);
                                            throw RetryPolicy::RetryAfterHint(
                                                DownloadError::rateLimited(503, "listing files"), 0);
                                        }),
                 DownloadError);
    EXPECT_EQ(calls, 3);
    EXPECT_EQ(RetryPolicy::withRetry("a", 3, 0.001, logger, [](int attempt) { return attempt; }), 1);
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
    std::vector<double> fractions;
    ConcurrentProgress progress({[&](const auto& p) { fractions.push_back(p.fractionCompleted); }, 0.5}, 100,
                                2);
    const auto first = progress.liveBytesCallback(0);
    first(50);
    first(0); // the file starts over
    EXPECT_EQ(progress.fileCompleted(0, 60), 1);
    EXPECT_EQ(progress.fileCompleted(1, 40), 2);
    EXPECT_THAT(fractions, ElementsAre(0.25, 0.25, 0.3, 0.5));
}

TEST(ProgressEmitter, EndsEachSessionWithItsStream) {
    ProgressEmitter emitter;
    emitter.finishSession();
    auto stream = emitter.startSession();
    emitter.startSession();
    emitter.report(1.7);
    emitter.report(-0.2);
    emitter.finishSession();
    std::vector<double> values;
    while (const auto value = stream.next()) values.push_back(*value);
    EXPECT_THAT(values, ElementsAre(0, 1, 0, 1));

    auto failed = emitter.startSession();
    emitter.failSession(std::make_exception_ptr(std::runtime_error("no model")));
    EXPECT_EQ(failed.next(), 0);
    EXPECT_THROW(failed.next(), std::runtime_error);
}
