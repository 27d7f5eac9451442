#include "VantorAudio/Transducer/PlanComparison.h"

#include <gtest/gtest.h>

using namespace vantor;

namespace {

/// The tokens that were found with one plan, which is a way of cutting a recording into windows.
PlanComparison::Statistics found(int tokenCount, float confidence) {
    return {.count = tokenCount, .confidenceSum = float(tokenCount) * confidence};
}
const PlanComparison::Statistics usual = found(20, 0.75f); // with windows that start in pauses

} // namespace

TEST(PlanComparison, PrefersRegularWindowsIfTheyFindMissedWords) {
    // A warm-up, which is some sound from before each window, makes no difference here.
    const auto best = [](const PlanComparison::Statistics& regular, int commonTokens) {
        const PlanComparison comparison{
            .atPauses = usual, .withWarmup = usual, .regular = regular, .commonTokens = commonTokens};
        return comparison.best();
    };
    EXPECT_EQ(best(found(25, 0.73f), 16), WindowPlan::regular);
    EXPECT_EQ(best(found(25, 0.71f), 16), WindowPlan::atPauses) << "they are too uncertain";
    EXPECT_EQ(best(found(25, 0.75f), 14), WindowPlan::atPauses) << "they miss too many of the usual tokens";
    EXPECT_EQ(best(found(23, 0.75f), 15), WindowPlan::regular) << "15 % more, with 75 % of the usual ones";
}

TEST(PlanComparison, PrefersAWarmupIfItAvoidsInventedWords) {
    // With a warm-up, the decoder also gets some sound from before each window.
    const auto best = [](const PlanComparison::Statistics& withWarmup) {
        const PlanComparison comparison{
            .atPauses = usual, .withWarmup = withWarmup, .regular = usual, .commonTokens = usual.count};
        return comparison.best();
    };
    EXPECT_EQ(best(found(15, 0.8f)), WindowPlan::withWarmup) << "fewer tokens, but more certain ones";
    EXPECT_EQ(best(found(15, 0.7505f)), WindowPlan::atPauses) << "hardly more certain";
    EXPECT_EQ(best(found(12, 0.8f)), WindowPlan::withWarmup) << "40 % fewer tokens aren't too few";
    EXPECT_EQ(best(found(18, 0.8f)), WindowPlan::withWarmup) << "10 % fewer tokens are difference enough";
}

TEST(PlanComparison, PrefersPausesIfThereIsNothingToCompare) {
    EXPECT_EQ(PlanComparison{.atPauses = usual}.best(), WindowPlan::atPauses);
    EXPECT_EQ(PlanComparison().best(), WindowPlan::atPauses);
    EXPECT_EQ(PlanComparison().description(),
              "[dual-decode probe] A=(n=0, conf=-inf) B=(n=0, conf=-inf) C=(n=0, conf=-inf) B/A=1.0 C/A=1.0 "
              "C-agree=1.0 -> A");
}

TEST(PlanComparison, CountsTokensThatWereFoundWithBothPlans) {
    constexpr double overlapSeconds = 2;
    constexpr int tolerance = 12; // half of the overlap, in frames
    constexpr int one = 1, two = 2, three = 3, four = 4;
    const RecognizedTokens tokens{{one, 10}, {two, 20}, {three, 30}},
        others{{one, 10 + tolerance}, {two, 20 + tolerance + 1}, {four, 30}};
    EXPECT_EQ(PlanComparison::countCommonTokens(tokens, others, overlapSeconds), 1) << "only `one`";
}
