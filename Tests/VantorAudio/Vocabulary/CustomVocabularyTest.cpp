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
    const auto vocabulary = load("\xEF\xBB\xBF# names\r\n  # more\n\n Łódź \n"
                                 "Lavena: la vena , ,  lavenna 2\n: nothing\nend:");
    EXPECT_EQ(vocabulary,
              (CustomVocabularyContext{
                  {Term("Łódź", 10.f), Term("Lavena", 10.f, {"la vena", "lavenna 2"}), Term("end", 10.f)}}));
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
    EXPECT_EQ(vocabulary, (CustomVocabularyContext{
                              .terms = {Term("Zoë", 2.5f, {"zoey"}, std::vector{1, 2}, {}, 1.f),
                                        Term("tabbed", {}, {}, {}, std::vector{-1}, 0.f), Term("R2-D2")},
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
    for (const auto& [value, pivot, exponent, rescue] :
         std::vector<std::tuple<std::string, int, float, bool>>{{"+4", 4, 4, true},
                                                                {" 4", 1, 2, true},
                                                                {"4.0", 1, 4, true},
                                                                {"1.5e", 1, 2, true},
                                                                {"0", 0, 0, false},
                                                                {"OFF", 1, 2, false},
                                                                {"", 1, 2, true}}) {
        const test::ScopedEnvironment a("VANTOR_CBW_TAPER_PIVOT", value), b("VANTOR_CBW_TAPER_EXP", value),
            c("VANTOR_SPOTTER_RESCUE", value);
        EXPECT_EQ(defaultShortTermCbwTaperPivot(), pivot) << value;
        EXPECT_EQ(defaultShortTermCbwTaperExponent(), exponent) << value;
        EXPECT_EQ(defaultSpotterRescueEnabled(), rescue) << value;
    }
    for (const auto& [size, similarity] : {std::pair(10, 0.5f), {11, 0.55f}, {100, 0.55f}, {101, 0.6f}})
        EXPECT_EQ(rescorerConfig(std::size_t(size)), (VocabSizeConfig{similarity, 4.5f}));
    const VocabularyRescorer::Config config{.shortTermCbwTaperPivot = 1},
        tapered{.shortTermCbwTaperPivot = 4};
    for (const auto& [tokens, cbw] : {std::pair(1, 4.5f), {3, 4.5f}, {6, 5.85f}, {12, 7.2f}})
        EXPECT_FLOAT_EQ(config.adaptiveCbw(4.5f, tokens), cbw);
    EXPECT_FLOAT_EQ(tapered.adaptiveCbw(4, 2), 1);
    EXPECT_FLOAT_EQ(tapered.adaptiveCbw(4, 0), 0.25f);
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
    const CtcTokenizer tokenizer = load(R"({"added_tokens": [{"id": 9, "content": "<unk>"}, {"id": 1}],
        "model": {"type": "BPE", "vocab": {"a": 1, "b": 2, "ab": 3, "▁": 4, "▁a": 5, "▁ab": 6, "fi": 7},
                  "merges": ["a b", "▁ ab", "▁ a", "a b", "f i", "odd"]}})");
    EXPECT_THAT(tokenizer.encode("Ab AB"), ElementsAre(6, 6));
    EXPECT_THAT(tokenizer.encodeWithoutBoundary("Ab AB"), ElementsAre(3, 6));
    EXPECT_THAT(tokenizer.encode("aab"), ElementsAre(5, 3));
    EXPECT_THAT(tokenizer.encodeWithoutBoundary("a  ﬁ?\t"), ElementsAre(1, 4, 4, 7, 9, 9));
    EXPECT_EQ(tokenizer.encodeVariants("a").size(), 2u);
    using Aliases = std::vector<std::string>;
    for (const auto& [term, aliases, spoken] : {std::tuple("Ab ab", Aliases{"b"}, "Ab ab"),
                                                {"Äb", Aliases{"é", "bab", "ab"}, "bab"},
                                                {"Äb", Aliases{"é"}, "Äb"}})
        EXPECT_EQ(tokenizer.spokenForm(CustomVocabularyTerm(term, {}, aliases)), spoken);
    EXPECT_THAT(tokenizer.encodeVariants(""), ElementsAre(testing::IsEmpty()));

    for (const auto& [json, message] :
         {std::pair("[]", "Invalid JSON: Root is not a dictionary"),
          {R"({"model": {"type": "bpe"}})", "Unsupported tokenizer type: bpe. Only 'BPE' is supported."},
          {R"({"model": {"type": "BPE", "vocab": {}, "merges": [["a", "b"]]}})",
           "Missing required field: model.merges"}})
        try {
            load(json);
            ADD_FAILURE() << json;
        } catch (const CtcTokenizer::Error& error) {
            EXPECT_EQ(error.what(), std::string("Failed to initialize HuggingFace tokenizer: ") + message);
        }
    EXPECT_THROW(CtcTokenizer::load(folder / "nowhere"), CtcTokenizer::Error);
}
