#include "VantorAudio/Vocabulary/CtcDecoding.h"

#include "Platform/System/Files.h"
#include "Platform/System/Log.h"
#include "Tests/VantorAudio/Transducer/ScriptedTransducer.h"
#include "VantorAudio/Recognition/ASRError.h"
#include "VantorAudio/Vocabulary/ARPALanguageModel.h"
#include "VantorAudio/Vocabulary/CtcKeywordSpotter.h"

#include <gmock/gmock.h>

#include <cmath>
#include <limits>

using namespace vantor;
using CtcDPAlgorithm::Match;
using testing::ElementsAre;
using Array = platform::MLMultiArray;
namespace files = platform::files;

namespace {

constexpr int a = 0, b = 1, blank = 2, any = -1;
const TokenPieces pieces{{a, "▁a"}, {b, "b"}};

/// Returns one frame per letter: 'a', 'b', or '-' for the blank. Its token is certain, the others are almost
/// impossible. For '?', the frame only has NaN.
CtcLogProbs spelled(const std::string& tokens) {
    CtcLogProbs rows;
    for (const char token : tokens) {
        rows.push_back({-20, -20, -20});
        if (token == '?')
            rows.back() = {NAN, NAN, NAN};
        else
            rows.back()[std::string("ab-").find(token)] = 0;
    }
    return rows;
}

std::vector<Match> spot(const CtcLogProbs& sound, const std::vector<int>& term) {
    return CtcDPAlgorithm::ctcWordSpotMultiple(sound, term, /*minScore=*/-5, /*mergeOverlap=*/true, blank);
}

} // namespace

TEST(CtcDPAlgorithm, FindsTermsByTheRulesOfCtc) {
    const struct {
        const char* spoken;
        std::vector<int> term;
        std::vector<Match> found; ///< scores (0 is certain), first frames, and ends
    } cases[] = {
        {"--a--", {a}, {{0, 2, 3}}},
        {"-aa-b-", {a, b}, {{0, 1, 5}}}, // a token may last several frames
        {"-aa-", {a, a}, {}},            // so this is one "a"
        {"-a-a-", {a, a}, {{0, 1, 4}}},
        {"a-b--ab-", {a, b}, {{0, 0, 3}, {0, 5, 7}}},
        {"ab?ab-a?b", {a, b}, {{0, 0, 2}, {0, 3, 5}}}, // a frame of NaN spoils only the term around it
        {"a-b", {a, any, b}, {{0, 0, 3}}},
        {"ab", {a, any, b}, {}}, // the wildcard needs a frame
        {"a", {a, b}, {}},
        {"", {a}, {}},
        {"a", {}, {}},
        {"a", {7}, {}}, // no such token
    };
    for (const auto& [spoken, term, found] : cases) EXPECT_EQ(spot(spelled(spoken), term), found) << spoken;
}

TEST(CtcDPAlgorithm, TheScoreIsTheMeanOfTheTokens) {
    const std::vector<float> maybeA{-1, -5, -4}, maybeB{-5, -2, -4}, silence{-5, -5, 0}, unclear{-9, -9, -9};
    const float mean = (-1 - 2) / 2.f;
    EXPECT_THAT(spot({silence, maybeA, maybeB, silence, silence}, {a, b}),
                ElementsAre(Match{.score = mean, .startFrame = 1, .endFrame = 3}));
    EXPECT_THAT(spot({maybeA, unclear, maybeB}, {a, any, b}),
                ElementsAre(Match{.score = mean, .startFrame = 0, .endFrame = 3}))
        << "the wildcard doesn't count";
}

TEST(CtcDecoding, DecodesGreedilyAndWithBeamSearch) {
    EXPECT_EQ(ctcGreedyDecode(spelled("aa-abb"), pieces, blank), "a ab");
    EXPECT_EQ(ctcGreedyDecode(scripted::scores({b, b, a}, /*width=*/3), pieces, blank), "b a");
    EXPECT_EQ(ctcBeamSearch(spelled("aa-abb"), pieces, blank), "a ab");

    // Each frame is silent with 60 %, but both are only with 0.6 * 0.6 = 36 %. So "a" is more likely.
    const float a40 = std::log(0.4f), silent60 = std::log(0.6f), b0 = -std::numeric_limits<float>::infinity();
    const CtcLogProbs quiet{{a40, b0, silent60}, {a40, b0, silent60}};
    EXPECT_EQ(ctcGreedyDecode(quiet, pieces, blank), "");
    EXPECT_EQ(ctcBeamSearch(quiet, pieces, blank), "a");
    EXPECT_EQ(ctcBeamSearch(quiet, pieces, blank, /*lm=*/nullptr, {.tokenCandidates = 0}), "")
        << "no token is tried";
    EXPECT_EQ(ctcBeamSearch(CtcLogProbs(), pieces, blank), "");
}

TEST(CtcDecoding, PrefersWordsThatOftenFollowEachOther) {
    const TokenPieces words{{0, "▁ice"}, {1, "▁cream"}, {2, "▁scream"}};
    const CtcLogProbs sound{{-0.1f, -9, -9, -9}, {-9, -1.2f, -0.7f, -9}}; // rather "scream" than "cream"
    ARPALanguageModel lm;
    lm.unigrams = {{"ice", {-1, 0}}, {"cream", {-3, 0}}, {"scream", {-3, 0}}};
    lm.bigrams["ice"]["cream"] = {-0.5f, 0};
    EXPECT_EQ(ctcBeamSearch(sound, words, /*blankId=*/3), "ice scream");
    EXPECT_EQ(ctcBeamSearch(sound, words, /*blankId=*/3, &lm), "ice cream");
}

TEST(ARPALanguageModel, SkipsMalformedLines) {
    const platform::TemporaryFolder folder;
    int warnings = 0;
    const platform::LogCapture capture(
        [&](const auto& entry) { warnings += entry.message.starts_with("Skipping malformed ARPA line: "); });
    const std::string indentation(70'000, ' '); // longer than what is read at once
    files::write(folder / "lm.arpa", "\\data\\\r\nngram 1=3\n\n"
                                     "\\1-grams:\r\n-1\tone\t-0.5\r\n-2\ttwo\n"
                                     "-1\tfour\tx\n"  // the last field may be missing or invalid
                                     "-2\tbad\xFF\n"  // malformed
                                     " oops\tthree\n" // malformed
                                     "\\2-grams:\n-0.5\tone\ttwo\n"
                                     "-1\tone two\t-0.3\n" // taken for the words "one two" and "-0.3"
                                     "\\3-grams:\n-1\tone\ttwo\tfour\n"
                                     "\\1-grams:\n" +
                                         indentation + "-3\tlast");
    const auto model = ARPALanguageModel::load(folder / "lm.arpa");
    EXPECT_EQ(model.unigrams.size(), 4u);
    EXPECT_EQ(model.bigrams.at("one two").at("-0.3").backoff, 0); // the line with a space instead of a tab
    EXPECT_EQ(warnings, 2);
    constexpr float afterOne = -0.5f; // added if the file doesn't have the pair of words
    constexpr float unknownWord = -10;
    for (const auto& [word, previous, score] :
         std::vector<std::tuple<const char*, std::optional<std::string>, float>>{
             {"two", "one", -0.5f},
             {"four", "one", afterOne - 1},
             {"four", "two", -1},
             {"last", {}, -3},
             {"none", "one", afterOne + unknownWord},
             {"none", "neither", unknownWord}})
        EXPECT_NEAR(model.score(word, previous), score * ARPALanguageModel::log10ToNat, 1e-3) << word;
    EXPECT_THROW(ARPALanguageModel::load(folder / "nowhere"), ARPAError);
}

/// Simulates the networks, which process 15 s at a time.
class CtcKeywordSpotterTest : public testing::Test {
protected:
    static constexpr int window = 240'000, overlap = 32'000, framesPerWindow = 188, melFrames = 1501;
    static constexpr double frameSeconds = 15. / framesPerWindow;
    std::vector<int> lengths;                                 ///< of the windows so far, without padding
    Array scores{{1, framesPerWindow, 3}, scripted::float32}; ///< returned by the encoder
    std::string scoresName = "ctc_head_raw_output", melName = "melspectrogram_features";

    CtcModels models() {
        return {.melSpectrogram = {
                    /*description=*/{},
                    [this](const auto& input, const auto*, const auto&) {
                        EXPECT_EQ(input.multiArray("audio")->count(), window);
                        EXPECT_EQ((*input.multiArray("audio"))[0], 0);
                        lengths.push_back(int((*input.multiArray("audio_length"))[0]));
                        return scripted::features({{melName, Array({1, 80, melFrames}, scripted::float32)}});
                    }},
                .encoder = {/*description=*/{}, [this](const auto& input, const auto*, const auto&) {
                                EXPECT_EQ((*input.multiArray("mel_length"))[0], melFrames);
                                return scripted::features({{scoresName, scores}});
                            }}};
    }
    CtcKeywordSpotter::SpotKeywordsResult spot(std::size_t samples, CustomVocabularyContext vocabulary = {}) {
        lengths.clear();
        std::vector<float> sound(samples);
        if (samples > 0) sound[0] = NAN; // must never reach the networks
        return CtcKeywordSpotter(models(), blank).spotKeywordsWithLogProbs(sound, vocabulary);
    }
};

TEST_F(CtcKeywordSpotterTest, ProcessesLongSoundInWindows) {
    const struct {
        int samples;
        std::vector<int> windowLengths;
        int frames;
    } cases[] = {
        {500'000, {window, window, 500'000 - 2 * (window - overlap)}, 392}, // rounded up from 391.7
        {window + 1, {window, overlap + 1}, framesPerWindow + 1},
        {window, {window}, framesPerWindow},
        {16'000, {16'000}, 13}, // rounded up from 12.5
        {1, {1}, 1},
        {0, {}, 0},
    };
    for (const auto& [samples, windowLengths, frames] : cases) {
        const auto result = spot(std::size_t(samples));
        EXPECT_EQ(lengths, windowLengths);
        EXPECT_EQ(int(result.logProbs.size()), frames);
        for (const auto& frame : result.logProbs)
            ASSERT_NEAR(frame[1], std::log(1 / 3.f), 1e-5) << "all three tokens are equally likely";
    }
    scores.fill(NAN);
    EXPECT_THROW(spot(16'000), ASRError);
    scores.fill(0);
    constexpr int tenMinutes = 600;
    EXPECT_NEAR(double(spot(tenMinutes * 16'000).logProbs.size()), tenMinutes / frameSeconds, 1)
        << "the frames don't drift";
}

TEST_F(CtcKeywordSpotterTest, AcceptsProbabilitiesInsteadOfScores) {
    scoresName = "ctc_head_output";
    scores = Array({1, 3, 1, framesPerWindow}, platform::MLMultiArrayDataType::float16); // tokens first
    constexpr int frameOfA = 4; // the others are blank
    for (int frame = 0; frame < framesPerWindow; ++frame)
        scores.set({0, frame == frameOfA ? a : blank, 0, frame}, 1);
    const std::vector<int> onlyA{a}, onlyB{b}, nothing;
    const CustomVocabularyContext vocabulary{
        {CustomVocabularyTerm("aaa", {}, {}, /*tokenIds=*/onlyB, /*ctcTokenIds=*/onlyA),
         CustomVocabularyTerm("none", {}, {}, /*tokenIds=*/onlyA, /*ctcTokenIds=*/nothing),
         CustomVocabularyTerm("bbb", {}, {}, onlyB),
         CustomVocabularyTerm("aa", {}, {}, onlyA)}}; // too short a text
    const auto result = spot(window, vocabulary);
    ASSERT_EQ(result.detections.size(), 1u);
    EXPECT_EQ(result.detections[0].term->text, "aaa");
    EXPECT_NEAR(result.detections[0].score, 0, 1e-3);
    EXPECT_NEAR(result.detections[0].startTime, frameOfA * frameSeconds, 1e-9);
}

TEST_F(CtcKeywordSpotterTest, LongTermsMayScoreLower) {
    const std::vector<int> threeTokens{a, b, a}, sixTokens{a, b, a, b, a, b};
    const CustomVocabularyContext vocabulary{{CustomVocabularyTerm("short", {}, {}, threeTokens),
                                              CustomVocabularyTerm("long", {}, {}, sixTokens)}};
    const CtcLogProbs nearlySilent(20, {-9, -9, -0.1f}); // so both terms score -9
    const CtcKeywordSpotter spotter(models(), blank);
    constexpr float minScore = -6; // and -9 for the long term: each token after the third lowers it by 1
    EXPECT_EQ(spotter.spotKeywordsFromLogProbs(nearlySilent, frameSeconds, vocabulary, minScore).size(), 1u);
    EXPECT_EQ(spotter.spotKeywordsFromLogProbs(nearlySilent, frameSeconds, vocabulary).size(), 2u);

    constexpr int start = 7, end = start + 5; // too few frames for six tokens
    EXPECT_EQ(spotter.ctcWordSpotConstrained(nearlySilent, sixTokens, start, end),
              (Match{-std::numeric_limits<float>::infinity(), start, start}));
}

TEST_F(CtcKeywordSpotterTest, RefusesNetworksWithOtherOutputs) {
    for (std::string* name : {&scoresName, &melName}) {
        const std::string rightName = std::exchange(*name, "other");
        EXPECT_THROW(spot(16'000), ASRError);
        *name = rightName;
    }
}
