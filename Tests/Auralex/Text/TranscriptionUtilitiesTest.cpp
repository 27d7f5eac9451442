#include "Auralex/Text/TranscriptionUtilities.h"

#include "Auralex/Text/TextUtilities.h"
#include "Tests/Auralex/Text/SpeechMini.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>

using namespace auralex;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

std::vector<WordTiming> words(const std::vector<std::string>& texts, float start = 0) {
    std::vector<WordTiming> result;
    for (const auto& text : texts) result.push_back({.word = text, .start = start});
    return result;
}

std::shared_ptr<TranscriptionResult> result(std::string text, std::size_t segmentCount, std::string language,
                                            const TranscriptionTimings& timings = {}) {
    return std::make_shared<TranscriptionResult>(std::move(text),
                                                 std::vector<TranscriptionSegment>(segmentCount),
                                                 std::move(language), timings, /*seekTime=*/3.0f);
}

} // namespace

TEST(TranscriptionUtilitiesTest, ShiftsSegmentsAndTheirWords) {
    const TranscriptionSegment segment{
        .id = 3, .seek = 100, .start = 1, .end = 2, .words = words({"a"}, 1.5f)};
    const auto later = TranscriptionUtilities::updateSegmentTimings(segment, 30.0f);
    EXPECT_EQ(later.id, 3);
    EXPECT_EQ(later.seek, 100 + 30 * 16'000);
    EXPECT_EQ(later.start, 31);
    EXPECT_EQ(later.end, 32);
    EXPECT_EQ(later.words->front().start, 31.5f);
    // In single precision a chunk's start in seconds doesn't always lead back to the same sample.
    EXPECT_EQ(TranscriptionUtilities::updateSegmentTimings(segment, 251 / 16'000.0f).seek, 100 + 250);
    EXPECT_EQ(TranscriptionUtilities::updateSegmentTimingsBySamples(segment, 251).seek, 100 + 251);
}

TEST(TranscriptionUtilitiesTest, MergesResults) {
    const auto merge = TranscriptionUtilities::mergeTranscriptionResults;
    const auto first = result("Dzień", /*segmentCount=*/3, "pl");
    const auto second = result("dobry", /*segmentCount=*/2, "en");
    const auto merged = merge({nullptr, first, second}, std::nullopt);
    EXPECT_EQ(merged->text.get(), " Dzień dobry") << "one space for the missing result";
    EXPECT_EQ(merged->language.get(), "pl");
    EXPECT_EQ(merged->seekTime.get(), std::nullopt);
    std::vector<std::int64_t> ids;
    for (const auto& segment : merged->segments.get()) ids.push_back(segment.id);
    EXPECT_THAT(ids, ElementsAre(0, 1, 2, 1, 2))
        << "each result's ids begin with the number of earlier results, so ids may repeat";
    const auto confirmedWords = words({" so", " far"});
    EXPECT_EQ(merge({result("Hello", 1, "en")}, confirmedWords)->text.get(), " so far");

    const auto nothing = merge({nullptr, nullptr}, std::nullopt);
    EXPECT_EQ(nothing->text.get(), " ");
    EXPECT_EQ(nothing->language.get(), "en");
    EXPECT_EQ(nothing->timings.get(),
              (TranscriptionTimings{.pipelineStart = 0, .firstTokenTime = 0, .inputAudioSeconds = 0}));
}

TEST(TranscriptionUtilitiesTest, MergedTimingsCountOverlappingRunsOnce) {
    // One run lasts from 10 to 15. The other one begins before its end, or later.
    for (const auto& [otherStart, fullPipeline] : {std::pair{12.0, 7.0}, {20.0, 5.0 + 5.0}}) {
        const auto merged = TranscriptionUtilities::mergeTranscriptionResults(
            {result("", 0, "en",
                    {.pipelineStart = otherStart, .modelLoading = 3, .logmels = 1, .fullPipeline = 5}),
             result("", 0, "en",
                    {.pipelineStart = 10,
                     .modelLoading = 2,
                     .encoderSpecializationTime = 1,
                     .logmels = 1,
                     .fullPipeline = 5})});
        const auto timings = merged->timings.get();
        EXPECT_EQ(timings.pipelineStart, 10);
        EXPECT_EQ(timings.fullPipeline, fullPipeline);
        EXPECT_EQ(timings.modelLoading, 3) << "the maximum, as both used the same models";
        EXPECT_EQ(timings.encoderSpecializationTime, 0) << "isn't merged";
        EXPECT_EQ(timings.logmels, 1 + 1);
    }
}

TEST(TranscriptionUtilitiesTest, ComparesWordsWithoutCaseAndPunctuation) {
    // The words of the result are those of the second list, which start at 2 s.
    const auto before = words({" Hello,", " it's", " twenty-one", " miles"}, /*start=*/1);
    const auto now = words({" hello", " its", " Twenty one", " Meters", " away"}, /*start=*/2);
    const auto common = TranscriptionUtilities::findLongestCommonPrefix(before, now);
    EXPECT_EQ(common, words({" hello", " its", " Twenty one"}, /*start=*/2));
    EXPECT_EQ(TranscriptionUtilities::findLongestDifferentSuffix(before, now),
              words({" Meters", " away"}, /*start=*/2));
    EXPECT_EQ(TranscriptionUtilities::findLongestDifferentSuffix({}, now), now);
    EXPECT_THAT(TranscriptionUtilities::findLongestCommonPrefix({}, {}), IsEmpty());
    EXPECT_EQ(TextUtilities::normalized("Hello-World,  Again!"), "hello world again");
}

TEST(TranscriptionUtilitiesTest, FormatsSegmentsAsLines) {
    const std::vector<TranscriptionSegment> segments = {{.start = 1.5f, .end = 2.25f, .text = " So."}};
    EXPECT_THAT(TranscriptionUtilities::formatSegments(segments), ElementsAre("[1.50 --> 2.25]  So."));
    EXPECT_THAT(TranscriptionUtilities::formatSegments(segments, /*withTimestamps=*/false),
                ElementsAre(" So."));
}

TEST(TextUtilitiesTest, RepetitionCompressesWell) {
    constexpr float threshold = 2.4f; // by default, text with a greater ratio is decoded again
    std::vector<int> distinct;
    for (int i = 0; i < 100; ++i) distinct.push_back(i * 7919 % 50'000);
    EXPECT_LT(TextUtilities::compressionRatio(distinct), threshold);
    EXPECT_GT(TextUtilities::compressionRatio(std::vector<int>(100, 1000)), 10);
    const std::vector<int> meetings = SpeechMini::shared().tokenizer->encode(
        " Proszę przeczytać projekt w sobotę. Proszę sprawdzić projekt w piątek. Piotr zadzwoni w czwartek."
        " Mój numer to jeden cztery jeden cztery. Proszę sprawdzić projekt w piątek. Proszę wysłać raport w"
        " środę. Piotr zadzwoni w piątek. Mój numer to cztery sześć cztery pięć. Piotr zadzwoni we wtorek.");
    EXPECT_LT(TextUtilities::compressionRatio(meetings), threshold) << "people repeat themselves, too";
    EXPECT_EQ(TextUtilities::compressionRatio(std::vector<int>()), 0)
        << "a window without tokens is accepted";
    EXPECT_EQ(TextUtilities::compressionRatio(""), INFINITY) << "an empty text isn't";
}
