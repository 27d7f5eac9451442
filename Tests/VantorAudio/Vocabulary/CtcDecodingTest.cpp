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

/// One row per letter: its token is certain, the others are almost impossible.
CtcLogProbs spelled(const std::string& tokens) {
    CtcLogProbs rows;
    for (const char token : tokens) {
        rows.push_back({-20, -20, -20});
        rows.back()[std::string("ab-").find(token)] = 0;
    }
    return rows;
}

std::vector<Match> spot(const CtcLogProbs& rows, const std::vector<int>& term, float minScore = -5) {
    return CtcDPAlgorithm::ctcWordSpotMultiple(rows, term, minScore, true, blank);
}

} // namespace

TEST(CtcDPAlgorithm, FindsTermsByTheRulesOfCtc) {
    EXPECT_THAT(spot({{-5, -5, 0}, {-1, -5, -4}, {-5, -2, -4}, {-5, -5, 0}, {-5, -5, 0}}, {a, b}, -15),
                ElementsAre(Match{-1.5f, 1, 3}));
    struct Row {
        const char* spoken;
        std::vector<int> term;
        std::vector<Match> found;
    };
    for (const auto& [spoken, term, found] :
         {Row{"--a--", {a}, {{0, 2, 3}}}, Row{"-aa-b-", {a, b}, {{0, 1, 5}}}, Row{"-aa-", {a, a}, {}},
          Row{"-a-a-", {a, a}, {{0, 1, 4}}}, Row{"a-b--ab-", {a, b}, {{0, 0, 3}, {0, 5, 7}}},
          Row{"ab", {a, any, b}, {}}, Row{"a-b", {a, any, b}, {{0, 0, 3}}}, Row{"a", {a, b}, {}},
          Row{"", {a}, {}}, Row{"a", {}, {}}, Row{"a", {7}, {}}})
        EXPECT_EQ(spot(spelled(spoken), term), found) << spoken;
    // A wildcard costs nothing and doesn't count.
    EXPECT_THAT(spot({{-2, -9, -9}, {-9, -9, -9}, {-9, -4, -9}}, {a, any, b}), ElementsAre(Match{-3, 0, 3}));
}

TEST(CtcDecoding, DecodesGreedilyAndWithBeamSearch) {
    EXPECT_EQ(ctcGreedyDecode(spelled("aa-abb"), pieces, blank), "a ab");
    EXPECT_EQ(ctcGreedyDecode(Array::ofFloats({1, 3, 3}, {0, 1, 0, 0, 2, 0, 5, 0, 0}), pieces, blank), "b a");
    EXPECT_EQ(ctcBeamSearch(spelled("aa-abb"), pieces, blank), "a ab");

    // Each frame on its own is more likely silent, but not both together.
    const float yes = std::log(0.4f), no = std::log(0.6f), never = -std::numeric_limits<float>::infinity();
    const CtcLogProbs quiet{{yes, never, no}, {yes, never, no}};
    EXPECT_EQ(ctcGreedyDecode(quiet, pieces, blank), "");
    EXPECT_EQ(ctcBeamSearch(quiet, pieces, blank), "a");
    EXPECT_EQ(ctcBeamSearch(quiet, pieces, blank, nullptr, {.tokenCandidates = 0}), "");
    EXPECT_EQ(ctcBeamSearch(CtcLogProbs(), pieces, blank), "");

    // Words that often follow each other win over a slightly better match of the sound.
    const TokenPieces words{{0, "▁ice"}, {1, "▁cream"}, {2, "▁scream"}};
    const CtcLogProbs sound{{-0.1f, -9, -9, -9}, {-9, -1.2f, -0.7f, -9}};
    ARPALanguageModel lm;
    lm.unigrams = {{"ice", {-1, 0}}, {"cream", {-3, 0}}, {"scream", {-3, 0}}};
    lm.bigrams["ice"]["cream"] = {-0.5f, 0};
    EXPECT_EQ(ctcBeamSearch(sound, words, 3), "ice scream");
    EXPECT_EQ(ctcBeamSearch(sound, words, 3, &lm), "ice cream");
}

TEST(ARPALanguageModel, SkipsMalformedLines) {
    const platform::TemporaryFolder folder;
    int warnings = 0;
    const platform::LogCapture capture(
        [&](const auto& entry) { warnings += entry.message.starts_with("Skipping malformed ARPA line: "); });
    files::write(folder / "lm.arpa", "\\data\\\r\nngram 1=3\n\n\\1-grams:\r\n-1\tone\t-0.5\r\n-2\ttwo\n"
                                     "-2\tbad\xFF\n oops\tthree\n-1\tfour\tx\n\\2-grams:\n-0.5\tone\ttwo\n"
                                     "-1\tone two\t-0.3\n\\3-grams:\n-1\tone\ttwo\tfour\n\\1-grams:\n" +
                                         std::string(70'000, ' ') + "-3\tlast");
    const auto model = ARPALanguageModel::load(folder / "lm.arpa");
    EXPECT_EQ(model.unigrams.size(), 4u);
    EXPECT_EQ(model.bigrams.at("one two").at("-0.3").backoff, 0);
    EXPECT_EQ(warnings, 2);
    for (const auto& [word, previous, score] :
         std::vector<std::tuple<const char*, std::optional<std::string>, float>>{{"two", "one", -0.5f},
                                                                                 {"four", "one", -1.5f},
                                                                                 {"four", "two", -1},
                                                                                 {"last", {}, -3},
                                                                                 {"none", "one", -0.5f - 10},
                                                                                 {"none", "neither", -10}})
        EXPECT_NEAR(model.score(word, previous), score * ARPALanguageModel::log10ToNat, 1e-3) << word;
    EXPECT_THROW(ARPALanguageModel::load(folder / "nowhere"), ARPAError);
}

/// Networks that recognise nothing, but record the lengths that they were given.
class CtcKeywordSpotterTest : public testing::Test {
protected:
    std::vector<int> lengths;
    Array heads{{1, 188, 3}, scripted::float32};
    std::string headName = "ctc_head_raw_output", melName = "melspectrogram_features";

    CtcModels models() {
        return {.melSpectrogram =
                    {{},
                     [this](const auto& input, const auto*, const auto&) {
                         EXPECT_EQ(input.multiArray("audio")->count(), 240'000);
                         EXPECT_EQ((*input.multiArray("audio"))[0], 0);
                         lengths.push_back(int((*input.multiArray("audio_length"))[0]));
                         return scripted::features({{melName, Array({1, 80, 1501}, scripted::float32)}});
                     }},
                .encoder = {{}, [this](const auto& input, const auto*, const auto&) {
                                EXPECT_EQ((*input.multiArray("mel_length"))[0], 1501);
                                return scripted::features({{headName, heads}});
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
    for (const auto& [samples, windows, rows] :
         {std::tuple(500'000, std::vector{240'000, 240'000, 84'000}, 392),
          {240'001, {240'000, 32'001}, 189},
          {240'000, {240'000}, 188},
          {16'000, {16'000}, 13},
          {1, {1}, 1},
          {0, {}, 0}}) {
        const auto result = spot(std::size_t(samples));
        EXPECT_EQ(lengths, windows);
        EXPECT_EQ(int(result.logProbs.size()), rows);
        for (const auto& row : result.logProbs) ASSERT_NEAR(row[1], std::log(1 / 3.f), 1e-5);
    }
    heads.fill(NAN);
    EXPECT_THROW(spot(16'000), ASRError);
    heads.fill(0);
    // The frames don't drift: those of ten minutes last ten minutes.
    EXPECT_NEAR(double(spot(9'600'000).logProbs.size()), 600 / (15 / 188.), 1);
}

TEST_F(CtcKeywordSpotterTest, AcceptsScoresAndProbabilities) {
    headName = "ctc_head_output";
    heads = Array({1, 3, 1, 188}, platform::MLMultiArrayDataType::float16); // tokens first
    for (int frame = 0; frame < 188; ++frame) heads.set({0, frame == 4 ? a : blank, 0, frame}, 1);
    CustomVocabularyContext vocabulary{
        {CustomVocabularyTerm("aaa", {}, {}, std::vector{b}, std::vector{a}),
         CustomVocabularyTerm("aa", {}, {}, std::vector{a}),
         CustomVocabularyTerm("none", {}, {}, std::vector{a}, std::vector<int>()),
         CustomVocabularyTerm("bbb", {}, {}, std::vector{b})}};
    const auto result = spot(240'000, vocabulary);
    ASSERT_EQ(result.detections.size(), 1u);
    EXPECT_EQ(result.detections[0].term->text, "aaa");
    EXPECT_NEAR(result.detections[0].score, 0, 1e-3);
    EXPECT_NEAR(result.detections[0].startTime, 4 * 15 / 188., 1e-9);

    // Terms with many tokens may score lower.
    const CtcKeywordSpotter spotter(models(), blank);
    const CtcLogProbs poor(20, {-9, -9, -0.1f});
    const std::vector<int> six{a, b, a, b, a, b};
    vocabulary.terms = {CustomVocabularyTerm("long", {}, {}, six),
                        CustomVocabularyTerm("short", {}, {}, std::vector{a, b, a})};
    EXPECT_EQ(spotter.spotKeywordsFromLogProbs(poor, 0.08, vocabulary, -6.f).size(), 1u);
    EXPECT_EQ(spotter.spotKeywordsFromLogProbs(poor, 0.08, vocabulary).size(), 2u);
    EXPECT_EQ(spotter.ctcWordSpotConstrained(poor, six, 7, 12),
              (Match{-std::numeric_limits<float>::infinity(), 7, 7}));

    for (std::string* name : {&headName, &melName}) {
        *name = "other";
        EXPECT_THROW(spot(16'000), ASRError);
    }
}
