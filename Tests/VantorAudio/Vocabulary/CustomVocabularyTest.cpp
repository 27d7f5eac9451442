#include "VantorAudio/Recognition/CustomVocabulary.h"

#include "Platform/Json/Json.h"
#include "Platform/System/Files.h"
#include "Platform/System/Log.h"
#include "Tests/Support/Environment.h"
#include "VantorAudio/Vocabulary/BKTree.h"
#include "VantorAudio/Vocabulary/CtcTokenizer.h"
#include "VantorAudio/Vocabulary/VocabularyRescorer.h"

#include <gmock/gmock.h>

using namespace vantor;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::UnorderedElementsAre;
using Term = CustomVocabularyTerm;
namespace files = platform::files;

namespace {

CustomVocabularyContext load(const std::string& content) {
    const platform::TemporaryFolder folder;
    files::write(folder / "terms", content);
    return CustomVocabularyContext::loadVocabularyFile(folder / "terms");
}

} // namespace

TEST(CustomVocabulary, LoadsTextFiles) {
    const auto vocabulary = load("\xEF\xBB\xBF# names\r\n  # more\n\n" // a byte order mark and comments
                                 " Łódź \n"
                                 "Lavena: la vena , ,  lavenna 2\n" // a term with two aliases
                                 ": nothing\nend:");
    constexpr float weight = 10; // the same for all, as these files have no weights
    EXPECT_EQ(vocabulary, (CustomVocabularyContext{{Term("Łódź", weight),
                                                    Term("Lavena", weight, {"la vena", "lavenna 2"}),
                                                    Term("end", weight)}}));
    EXPECT_EQ(load(" \n\n"), CustomVocabularyContext());
    EXPECT_THROW(load("caf\xE9"), platform::FileError);
}

TEST(CustomVocabulary, LoadsJsonFiles) {
    std::string log;
    const platform::LogCapture capture([&](const auto& entry) { log += entry.message + "\n"; });
    const auto vocabulary = load(R"( {"terms": [
        {"text": "Zoë", "weight": 2.5, "minSimilarity": 1.7, "aliases": ["zoey", "\t"], "tokenIds": [1, 2]},
        {"text": "tab\tbed", "minSimilarity": -0.2, "ctcTokenIds": [-1]},
        {"text": "R2-D2"}, {"text": "\n"}], "minTermLength": 2, "other": 1})");
    EXPECT_EQ(
        vocabulary,
        (CustomVocabularyContext{
            .terms = {Term("Zoë", 2.5f, {"zoey"}, std::vector{1, 2}, {}, /*minSimilarity=*/1.f),
                      Term("tabbed", {}, {}, {}, std::vector{-1}, /*minSimilarity=*/0.f), Term("R2-D2")},
            .minTermLength = 2}));
    for (const char* line :
         {"Term 'Zoë': contains diacritics - consider adding ASCII alias\n",
          "Term 'tab\tbed': contains control characters\n",
          "Term 'R2-D2': contains numbers, contains unusual characters\n", "is empty after sanitization"})
        EXPECT_THAT(log, HasSubstr(line));
    EXPECT_THROW(load(R"({"alpha": 1})"), platform::JsonError);

    const CustomVocabularyConfig config{.alpha = 0.25f, .terms = vocabulary.terms, .minTermLength = 4};
    EXPECT_EQ(CustomVocabularyConfig::fromJson(config.toJson()), config);
    EXPECT_EQ((CustomVocabularyConfig{.terms = {Term("a")}, .minTermLength = 4}).toJson().write(),
              R"({"terms":[{"text":"a"}],"minTermLength":4})");
}

TEST(CustomVocabulary, ReadsSettingsFromTheEnvironment) {
    using namespace ContextBiasingConstants;
    // "Cbw" is the context biasing weight, a bonus for terms. It may "taper": short terms then get less. The
    // "rescue" proposes terms that are heard, even if the text has no similar words.
    constexpr int defaultPivot = 1;
    constexpr float defaultExponent = 2;
    const struct {
        const char* value;
        int pivot;
        float exponent;
        bool rescue;
    } cases[] = {{"+4", 4, 4, true},
                 {" 4", defaultPivot, defaultExponent, true},
                 {"4.0", defaultPivot, 4, true}, // the pivot must be an integer
                 {"1.5e", defaultPivot, defaultExponent, true},
                 {"0", 0, 0, false},
                 {"OFF", defaultPivot, defaultExponent, false},
                 {"", defaultPivot, defaultExponent, true}};
    for (const auto& [value, pivot, exponent, rescue] : cases) {
        const test::ScopedEnvironment a("VANTOR_CBW_TAPER_PIVOT", value), b("VANTOR_CBW_TAPER_EXP", value),
            c("VANTOR_SPOTTER_RESCUE", value);
        EXPECT_EQ(defaultShortTermCbwTaperPivot(), pivot) << value;
        EXPECT_EQ(defaultShortTermCbwTaperExponent(), exponent) << value;
        EXPECT_EQ(defaultSpotterRescueEnabled(), rescue) << value;
    }
}

TEST(CustomVocabulary, TheBiasDependsOnTheNumberOfTokens) {
    using namespace ContextBiasingConstants;
    // The more terms there are, the more similar to a term a word must be. The bias stays the same.
    for (const auto& [size, similarity] : {std::pair(10, 0.5f), {11, 0.55f}, {100, 0.55f}, {101, 0.6f}})
        EXPECT_EQ(rescorerConfig(std::size_t(size)), (VocabSizeConfig{similarity, 4.5f}));
    const VocabularyRescorer::Config config{.shortTermCbwTaperPivot = 1},
        tapered{.shortTermCbwTaperPivot = 4};
    // Terms with up to three tokens get the normal bias, the "context biasing weight" (Cbw). Each doubling of
    // the tokens adds 30 % of it.
    for (const auto& [tokens, factor] : {std::pair(1, 1.f), {3, 1.f}, {6, 1.3f}, {12, 1.6f}})
        EXPECT_FLOAT_EQ(config.adaptiveCbw(4.5f, tokens), 4.5f * factor);
    // Below the pivot of four tokens, the bias shrinks with the square of their number.
    EXPECT_FLOAT_EQ(tapered.adaptiveCbw(4, 2), 4 * (2 / 4.f) * (2 / 4.f));
    EXPECT_FLOAT_EQ(tapered.adaptiveCbw(4, 0), 4 * (1 / 4.f) * (1 / 4.f)) << "like one token";
}

TEST(BKTree, FindsAllNearbyTerms) {
    std::vector<Term> terms;
    for (const char* text : {"Anna", "Hanna", "Annika", "anna", "Hannover", "Maria", "Mariá", "Łódź", "Lodz"})
        terms.emplace_back(text);
    const BKTree tree(terms);
    EXPECT_EQ(tree.count(), 9);
    const auto found = [&](const std::string& query, int distance) {
        std::vector<std::string> texts;
        for (const auto& result : tree.search(query, distance)) texts.push_back(result.term.text);
        return texts;
    };
    EXPECT_THAT(found("ANNA", 0), UnorderedElementsAre("Anna", "anna"));
    EXPECT_THAT(found("anna", 2), UnorderedElementsAre("Anna", "anna", "Hanna", "Annika"));
    EXPECT_THAT(found("łodz", 2), UnorderedElementsAre("Łódź", "Lodz"));
    EXPECT_THAT(found("quite different", 3), testing::IsEmpty());
    EXPECT_TRUE(BKTree({}).isEmpty());
    EXPECT_THAT(BKTree({}).search("x", 3), testing::IsEmpty());

    // Many equal terms form one long chain.
    EXPECT_EQ(BKTree(std::vector<Term>(2000, Term("x"))).search("x", 1).size(), 2000u);
}

TEST(CtcTokenizer, JoinsPiecesByRank) {
    const platform::TemporaryFolder folder;
    const auto load = [&](const std::string& json) {
        files::write(folder / "tokenizer.json", json);
        return CtcTokenizer::load(folder.path());
    };
    // In "merges", the second "a b" and the incomplete "odd" have no effect.
    const CtcTokenizer tokenizer = load(R"({"added_tokens": [{"id": 9, "content": "<unk>"}, {"id": 1}],
        "model": {"type": "BPE", "vocab": {"a": 1, "b": 2, "ab": 3, "▁": 4, "▁a": 5, "▁ab": 6, "fi": 7},
                  "merges": ["a b", "▁ ab", "▁ a", "a b", "f i", "odd"]}})");
    EXPECT_THAT(tokenizer.encode("Ab AB"), ElementsAre(6, 6));
    EXPECT_THAT(tokenizer.encodeWithoutBoundary("Ab AB"), ElementsAre(3, 6)) << "without the first \"▁\"";
    EXPECT_THAT(tokenizer.encode("aab"), ElementsAre(5, 3));
    constexpr int unknown = 9;
    EXPECT_THAT(tokenizer.encodeWithoutBoundary("a  ﬁ?\t"), ElementsAre(1, 4, 4, 7, unknown, unknown))
        << "the ligature is split into two letters, which form a piece";
    EXPECT_EQ(tokenizer.encodeVariants("a").size(), 2u) << "as a word, and as the end of one";
    using Aliases = std::vector<std::string>; // they help if the tokenizer lacks letters of the term
    for (const auto& [term, aliases, spoken] : {std::tuple("Ab ab", Aliases{"b"}, "Ab ab"),
                                                {"Äb", Aliases{"é", "bab", "ab"}, "bab"},
                                                {"Äb", Aliases{"é"}, "Äb"}})
        EXPECT_EQ(tokenizer.encodableSpelling(CustomVocabularyTerm(term, {}, aliases)), spoken);
    EXPECT_THAT(tokenizer.encodeVariants(""), ElementsAre(testing::IsEmpty()));

    for (const auto& [json, message] :
         {std::pair("[]", "Invalid JSON: Root is not a dictionary"),
          {R"({"model": {"type": "bpe"}})", "Unsupported tokenizer type: bpe. Only 'BPE' is supported."},
          {R"({"model": {"type": "BPE", "vocab": {}, "merges": [["a", "b"]]}})", // should be "a b"
           "Missing required field: model.merges"}})
        try {
            load(json);
            ADD_FAILURE() << json;
        } catch (const CtcTokenizer::Error& error) {
            EXPECT_EQ(error.what(), std::string("Failed to initialize HuggingFace tokenizer: ") + message);
        }
    EXPECT_THROW(CtcTokenizer::load(folder / "nowhere"), CtcTokenizer::Error);
}
