#include "VantorAudio/Vocabulary/VocabularyRescorer.h"

#include "Tests/Support/Resources.h"
#include "VantorAudio/Vocabulary/BaseWordRanges.h"
#include "VantorAudio/Vocabulary/RescoringPass.h"
#include "VantorAudio/Vocabulary/RescoringRules.h"

#include <gmock/gmock.h>

#include <list>

using namespace vantor;
using namespace vantor::Rescoring;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;
using Search = VocabularyRescorer::Search;
namespace text = VocabularyText;

namespace {

using Range = std::optional<IndexRange>;

std::vector<CustomVocabularyTerm> termsOf(const std::vector<std::string>& texts) {
    std::vector<CustomVocabularyTerm> terms;
    for (const std::string& text : texts) terms.emplace_back(text);
    return terms;
}

/// Returns words that begin half a second apart.
std::vector<TimedWord> wordsOf(const std::vector<std::string>& texts) {
    std::vector<TimedWord> words;
    for (const std::string& text : texts) {
        const double start = 0.5 * double(words.size());
        words.push_back({text, start, start + 0.4, {}, {}});
    }
    return words;
}

/// Proposes to replace some of the words that `wordsOf` returns. `span` has their indices.
CTCMatchCandidate candidate(std::vector<int> span, const std::string& phrase, const std::string& term,
                            float similarity = 0.5f) {
    return {.originalPhrase = phrase,
            .vocabTerm = term,
            .similarity = similarity,
            .spanIndices = span,
            .spanStartTime = 0.5 * span.front(),
            .spanEndTime = 0.5 * span.back() + 0.4};
}

} // namespace

TEST(VocabularyText, ComparesWordsAndKeepsTheirPunctuation) {
    EXPECT_EQ(text::matchKey("Dr. O’Brien-Smith,  Jr."), "dr o'brien-smith jr");
    EXPECT_EQ(text::normalizeForSimilarity("Dr. O’Brien-Smith,\t\nJr.\rA "), "dr obrien-smith jra")
        << "a carriage return isn't a space";
    EXPECT_EQ(text::normalizeForSimilarity("Ło\u0301dź — ?!"), "łódź");
    EXPECT_EQ(text::stringSimilarity("", ""), 1);
    EXPECT_EQ(text::stringSimilarity("Kubernetes", "kubernetis"), 0.9f);
    EXPECT_EQ(text::stringSimilarity("café", "cafe\u0301"), 1);
    for (const auto& [words, term, matches] : {std::tuple("acme's", "acme", true),
                                               {"acme's", "acme's", true},
                                               {"bosses'", "bosses", true},
                                               {"acmes", "acme", false}})
        EXPECT_EQ(text::isCanonicalMatch(words, term), matches) << words;
    // "Acne" is a misheard "Acme".
    for (const auto& [original, term, written] :
         {std::tuple("acne's", "Acme", "Acme's"),
          {"ACNE’S,", "Acme", "Acme’S"},
          {"acnes'", "Acmes", "Acmes'"},
          {"acnes'", "Acme", "Acme"},   // "Acme'" would be wrong
          {"jame's", "James", "James"}, // the "s" belongs to the term
          {"acne clouds", "Acme", "Acme"},
          {"acne cloud's", "Acme", "Acme"}, // only the cloud has an "'s"
          {"acne cloud's", "Acme Cloud", "Acme Cloud's"}})
        EXPECT_EQ(text::preservingPossessive(term, original), written) << original;
    using Words = std::vector<std::string>;
    for (const auto& [words, term, written] : {std::tuple(Words{"(acme),"}, "Acme", "(Acme),"),
                                               {Words{"acme."}, "Acme.", "Acme."},
                                               {Words{"“acme", "", "cloud”?"}, "Acme", "“Acme”?"},
                                               {Words{"(", "x."}, "Acme", "Acme"}, // "(" isn't a word
                                               {Words{""}, "Acme", "Acme"}})
        EXPECT_EQ(text::preservingBoundaryPunctuation(term, words), written);
    EXPECT_EQ(text::preserveCapitalization("Acme", "iPhone"), "IPhone");
    EXPECT_EQ(text::preserveCapitalization("acme", "iPhone"), "iPhone");
    EXPECT_EQ(text::preserveCapitalization("Łódź", "źdźbło"), "Źdźbło");
}

TEST(VocabularyRescorer, AlignsWordsWithTheText) {
    struct Row {
        const char* text;
        std::vector<std::string> words;
        std::vector<Range> ranges; ///< in bytes
    };
    const Range none;
    // Ranges leave out quotation marks and commas. Words with brackets or question marks have no range. If
    // there isn't exactly one way to find all words, no word has a range.
    for (const auto& [base, words, ranges] :
         {Row{"Hello, “world”.", {"Hello,", "“world”"}, {IndexRange{0, 5}, IndexRange{10, 15}}},
          Row{"a a a", {"a", "a"}, {none, none}}, Row{"a '' b", {"a", "'", "b"}, {none, none, none}},
          Row{"Naïve $5 x+y (so) why?",
              {"Naïve", "$5", "x+y", "(so)", "why?"},
              {IndexRange{0, 6}, IndexRange{7, 9}, IndexRange{10, 13}, none, none}},
          Row{"Word", {"word"}, {none}}, Row{"one", {"one", ""}, {none, none}}, Row{"", {}, {}}})
        EXPECT_EQ(alignBaseWordsToUTF8Ranges(base, words), ranges) << base;
    EXPECT_EQ(substringOfUTF8Range("naïve", {0, 2}), "na");
    for (const IndexRange range : {IndexRange{0, 3}, {-1, 2}, {0, 7}, {2, 1}})
        EXPECT_EQ(substringOfUTF8Range("naïve", range), std::nullopt);
    // A long repetitive text takes no time, and has no unique alignment.
    std::string repeated;
    for (int i = 0; i < 300; ++i) repeated += "' ' ' a ";
    EXPECT_EQ(alignBaseWordsToUTF8Ranges(repeated, std::vector<std::string>(301, "a"))[0], none);
}

TEST(VocabularyRescorer, JoinsTokensIntoWords) {
    // Tokens with their ids, starts, ends and confidences.
    const auto words = Rescoring::buildWordTimings(std::vector<TokenTiming>{{"▁New", 1, 0, 1, 0.9f},
                                                                            {"▁Yo", 2, 1, 2, 0.8f},
                                                                            {"<blank>", 0, 2, 3, 0.1f},
                                                                            {"rk", 3, 3, 4, 0.7f},
                                                                            {"▁", 4, 4, 5, 0.2f},
                                                                            {"City", 5, 5, 6, 0.6f}});
    EXPECT_THAT(words, ElementsAre(TimedWord{"New", 0, 1, IndexRange{0, 1}, 0.9f},
                                   TimedWord{"York", 1, 4, std::nullopt, 0.7f}, // a blank is in between
                                   TimedWord{"City", 5, 6, IndexRange{5, 6}, 0.6f}));
    constexpr float notANumber = std::numeric_limits<float>::quiet_NaN();
    for (const auto& [first, second] : {std::pair(notANumber, 0.5f), {0.5f, notANumber}})
        EXPECT_EQ(Rescoring::buildWordTimings(
                      std::vector<TokenTiming>{{"▁a", 1, 0, 1, first}, {"b", 1, 1, 2, second}})[0]
                      .minConfidence,
                  std::nullopt);
}

TEST(VocabularyRescorer, PreservesTermsAlreadyInTheText) {
    const auto words = wordsOf({"our", "acme", "cloud's", "acne", "cloud"});
    const auto recognized = recognizedVocabularySpans(words, termsOf({"Acme", "Acme Cloud", "Cloud"}));
    EXPECT_THAT(recognized.spans,
                ElementsAre(IndexRange{1, 2}, IndexRange{1, 3}, IndexRange{2, 3}, IndexRange{4, 5}));
    EXPECT_THAT(recognized.byTerm.at("acme cloud"), ElementsAre(IndexRange{1, 3}));
    // `span` has the indices of the words that the term would replace.
    for (const auto& [span, term, preserves] :
         {std::tuple(std::vector{3, 4}, "Acme Cloud", true),
          {std::vector{3, 4}, "Cloudacme", false},  // doesn't end with the term "cloud"
          {std::vector{2, 3}, "Cloud Acne", false}, // cuts "acme cloud"
          {std::vector{3}, "Acme", true}})
        EXPECT_EQ(preservesRecognizedSpans(candidate(span, "x", term), recognized, words), preserves) << term;
}

TEST(VocabularyRescorer, SearchWindowExcludesAdjacentTerms) {
    std::vector<TimedWord> words{{"acme", 0.5, 0.8, {}, {}}, {"acne", 1, 1.4, {}, {}}};
    CTCMatchCandidate proposed = candidate({1}, "acne", "Acme");
    proposed.spanStartTime = 1;
    proposed.spanEndTime = 1.4;
    constexpr double frameDuration = 0.08, marginSeconds = 0.5;
    const auto window = [&](const std::vector<std::string>& terms, int frameCount = 100) {
        return protectedSearchWindow(proposed, words, recognizedVocabularySpans(words, termsOf(terms)),
                                     frameDuration, frameCount, marginSeconds);
    };
    // In frames, "acme" ends at 10, and "acne" lasts from 12 to 17. The margin is 6.
    constexpr int endOfAcme = 10, begin = 12 - 6, end = 17 + 6;
    const SearchWindow afterAcme{.frames = {endOfAcme, end}, .createsAdjacentDuplicate = true};
    EXPECT_EQ(window({"Acme"}), afterAcme);
    EXPECT_EQ(window({}), (SearchWindow{.frames = {begin, end}}));
    EXPECT_EQ(window({}, /*frameCount=*/20), (SearchWindow{.frames = {begin, 20}}));
    EXPECT_EQ(window({"Acne", "Acme"}), afterAcme);
    proposed.vocabTerm = "Acme Cloud"; // would repeat the "acme" before it
    EXPECT_EQ(window({"Acme"}), afterAcme);
    proposed.vocabTerm = "Acne"; // already in the text
    EXPECT_TRUE(window({"Acne"}).frames.isEmpty());
}

TEST(VocabularyRescorer, ResolvesConflictingProposals) {
    enum Heard { nowhere, atTheWords, elsewhere }; // where the term is heard
    struct Proposal {
        std::vector<int> words;
        float similarity;
        Heard heard = nowhere;
    };
    // Returns the indices of the proposals that are applied.
    const auto winners = [](const std::vector<Proposal>& proposals) {
        constexpr IndexRange framesOfTerm{10, 15}, otherFrames{30, 35};
        std::vector<PendingReplacement> pending;
        for (const auto& [words, similarity, heard] : proposals)
            pending.push_back({int(pending.size()),
                               candidate(words, "x", "Term", similarity),
                               {.acousticFrameRange = heard == nowhere ? Range() : framesOfTerm,
                                .sourceFrameRange = heard == atTheWords ? framesOfTerm : otherFrames}});
        std::vector<int> ids;
        for (const auto& replacement : arbitratePendingReplacements(std::move(pending)))
            ids.push_back(*replacement.candidateID);
        return ids;
    };
    // Similarities are rounded to steps of 0.05, such as 0.874 to 0.85, and 0.876 to 0.9. If they are equal,
    // the proposal for fewer words wins.
    EXPECT_THAT(winners({{{1}, 0.874f}, {{1, 2}, 0.876f}}), ElementsAre(1));
    EXPECT_THAT(winners({{{1, 2}, 0.874f}, {{1}, 0.86f}}), ElementsAre(1));
    // A term that is heard once is written once, preferably where it is heard.
    EXPECT_THAT(winners({{{1}, 0.9f, elsewhere}, {{2}, 0.8f, elsewhere}}), ElementsAre(0));
    EXPECT_THAT(winners({{{1}, 0.9f, elsewhere}, {{2}, 0.5f, atTheWords}}), ElementsAre(1));
    EXPECT_THAT(winners({{{1}, 0.9f, atTheWords}, {{2}, 0.5f, atTheWords}}), ElementsAre(0, 1))
        << "heard at both words";
    // A proposal that loses a word to a better one has no influence on the others.
    EXPECT_THAT(winners({{{1}, 0.9f, elsewhere}, {{3}, 0.9f}, {{2, 3}, 0.5f, atTheWords}}),
                ElementsAre(0, 1));
}

/// The tokenizer of the small speech model, and made-up sound with one frame per token.
class RescoringTest : public testing::Test {
protected:
    const platform::Path folder = test::resources() / "tdt-mini/parakeet-ctc-110m-coreml";
    const CtcTokenizer tokenizer = CtcTokenizer::load(folder);
    const platform::MLModel noNetwork{platform::MLModelDescription(), {}};
    VocabularyRescorer::Config config;

    static constexpr std::size_t blank = 1024;
    static constexpr float certain = -0.01f, impossible = -20; ///< log probabilities
    static constexpr float bias = 4.5f;                        ///< added to the scores of terms

    VocabularyRescorer rescorerFor(std::vector<CustomVocabularyTerm> terms, Search search = Search::byTerm) {
        for (CustomVocabularyTerm& term : terms) term.ctcTokenIds = tokenizer.encodeTerm(term);
        return VocabularyRescorer::create({{noNetwork, noNetwork}, int(blank)}, {std::move(terms)}, config,
                                          folder, search);
    }
    /// Returns what the network hears if these words are said, to compare terms with: each token's
    /// probability in each frame. Each word begins half a second after the previous one, like those of
    /// `tokens`.
    VocabularyRescorer::Comparison spoken(const std::vector<std::string>& words) {
        constexpr double frameDuration = 0.1;
        constexpr std::size_t framesPerWord = 5;
        CtcLogProbs& frames = sounds_.emplace_back();
        for (const std::string& word : words) {
            std::vector<int> tokenIds = tokenizer.encode(word);
            tokenIds.resize(framesPerWord, int(blank));
            for (const int token : tokenIds) {
                frames.emplace_back(blank + 1, impossible);
                frames.back()[std::size_t(token)] = certain;
            }
        }
        return {frames, frameDuration, bias, /*marginSeconds=*/0.5, /*minSimilarity=*/0.5f};
    }
    static std::vector<TokenTiming> tokens(const std::vector<std::string>& words) {
        std::vector<TokenTiming> list;
        for (const TimedWord& word : wordsOf(words))
            list.push_back({"▁" + word.word, 1, word.startTime, word.endTime, 0.8f});
        return list;
    }

private:
    std::list<CtcLogProbs> sounds_; ///< results of `spoken` refer to them
};

TEST_F(RescoringTest, ReplacesMisheardWords) {
    const std::vector<std::string> written{"Ask", "Ana", "on", "Monday,", "pleas."};
    const auto sound = spoken({"ask", "anna", "on", "monday", "please"});
    const auto transcript = tokens(written);
    for (const Search search : {Search::byTerm, Search::byWord, Search::byWordInTree}) {
        const auto rescorer = rescorerFor(termsOf({"Anna", "Monday", "please"}), search);
        EXPECT_TRUE(rescorer.hasCTCRescoringCandidates(transcript, 0.5f));
        const auto output = rescorer.ctcTokenRescore("Ask Ana on Monday, pleas.", transcript, sound);
        EXPECT_EQ(output.text, "Ask Anna on Monday, please.");
        EXPECT_EQ(output.replacements.size(), 2u);
        EXPECT_EQ(rescorer.ctcTokenRescore("as  it is", {}, sound).text, "as  it is");
        EXPECT_EQ(rescorer.ctcTokenRescore("as  it is", transcript, {}).text, "as  it is");
    }
    using Words = std::vector<std::string>;
    const auto changesText = [&](const Words& terms, const Words& text, const Words& said) {
        return rescorerFor(termsOf(terms)).ctcTokenRescore("", tokens(text), spoken(said)).wasModified;
    };
    EXPECT_FALSE(changesText({"Anna", "Monday", "please"}, written, written)) << "said as it is written";
    EXPECT_FALSE(changesText({"   "}, written, {"   "})) << "a term without letters";
    // Live text may begin with a punctuation mark that belongs to an earlier word. No term may replace it.
    EXPECT_FALSE(changesText({"message"}, {".", "please"}, {"message", "please"}));
}

TEST_F(RescoringTest, InsertsTermsOnlyWhereTheyWereSaid) {
    using Words = std::vector<std::string>;
    using Term = CustomVocabularyTerm;
    struct Row {
        Words written, said;
        Term term;
        std::string text;
    };
    for (const auto& [written, said, term, text] : {
             Row{{"Please", "pizza", "the", "plan"},
                 {"please", "check", "the", "plan"},
                 Term("check"),
                 "Please check the plan"},
             // Words that were said stay, even if the term was said after them.
             Row{{"Please", "plan"}, {"please", "plan", "check"}, Term("check"), "Please plan"},
             // The model can't hear words that it can't spell. They may be right even so.
             Row{{"in", "11", "hours"}, {"in", "eleven", "hours"}, Term("noon"), "in 11 hours"},
             Row{{"call", "Řehořa"}, {"call", "peter"}, Term("Řehoř"), "call Řehořa"},
             // A text without spaces counts as one word. Not all of it is the name.
             Row{{"明日はアンナ"}, {"anna"}, Term("Anna"), "明日はアンナ"},
             // Terms with letters that the model lacks need an alias.
             Row{{"call", "pizza"}, {"call", "anna"}, Term("Äñna", {}, {"Äna", "anna"}), "call Äñna"},
             Row{{"call", "pizza's"}, {"call", "anna's"}, Term("Äñna", {}, {"anna"}), "call Äñna's"},
         })
        EXPECT_EQ(rescorerFor({term}).ctcTokenRescore("", tokens(written), spoken(said)).text, text)
            << term.text;
}

TEST_F(RescoringTest, ReportsEveryProposal) {
    const std::string transcript = "Ask Ana on Monday.";
    const auto output = rescorerFor(termsOf({"Anna", "Hana", "Mondays"}))
                            .ctcTokenEvaluateCandidates(transcript, tokens({"Ask", "Ana", "on", "Monday."}),
                                                        spoken({"ask", "anna", "on", "monday."}));
    EXPECT_EQ(output.baseText, transcript);
    int applied = 0;
    // "Legacy" is what the rescorer itself has decided. Its caller may decide otherwise.
    for (const CandidateEvidence& evidence : output.candidates) {
        SCOPED_TRACE(evidence.canonicalTerm + " for " + evidence.basePhrase);
        EXPECT_EQ(candidateOrigin(rawValue(evidence.origin)), evidence.origin);
        EXPECT_EQ(legacyApplicationOutcome(rawValue(evidence.legacyOutcome)), evidence.legacyOutcome);
        EXPECT_EQ(evidence.comparisonPassed,
                  evidence.legacyOutcome == LegacyApplicationOutcome::applied ||
                      evidence.legacyOutcome == LegacyApplicationOutcome::supersededByOverlap);
        if (evidence.legacyOutcome != LegacyApplicationOutcome::applied) continue;
        ++applied;
        EXPECT_EQ(evidence.canonicalTerm, "Anna");
        EXPECT_EQ(evidence.baseTextUTF8Range, (IndexRange{4, 7})) << "Ana";
        EXPECT_EQ(evidence.wordRange, (IndexRange{1, 2}));
        EXPECT_EQ(evidence.tokenRange, (IndexRange{1, 2}));
        EXPECT_THAT(evidence.reason, testing::StartsWith("CTC-vs-CTC: 'Anna'="));
    }
    EXPECT_EQ(applied, 1);
    EXPECT_GT(output.candidates.size(), 1u);
}

TEST_F(RescoringTest, ProposesSimilarWords) {
    config.spotterRescueEnabled = false;
    using Term = CustomVocabularyTerm;
    const Term strict("Kubernetes", {}, {}, {}, {}, /*minSimilarity=*/0.95f);
    const Term tooManyWords("a b c d e f", {}, {"duti"}); // so its alias, like "duty", is ignored, too
    const struct {
        std::vector<std::string> words;
        Term term;
        bool isProposed;
    } cases[] = {
        {{"cooper", "netes"}, Term("Kubernetes"), true},
        {{"akme", "clout"}, Term("Acme Cloud"), true},
        {{"acme-clout"}, Term("Acme Cloud"), true},
        {{"ex", "me"}, Term("Acme", {}, {"ex me"}), true},
        {{"cube"}, Term("Kubernetes"), false}, // not similar enough
        {{"kubernetis"}, strict, false},
        {{"Kubernetes's"}, Term("Kubernetes"), false}, // already the term
        {{"acme", "cloud"}, Term("Acme Cloud"), false},
        {{"the"}, Term("They"), false}, // too common a word
        {{"x"}, Term("xy"), false},     // too short a term
        {{"on", "duty"}, tooManyWords, false},
    };
    for (const auto& [words, term, isProposed] : cases)
        EXPECT_EQ(rescorerFor({term}).hasCTCRescoringCandidates(tokens(words), 0.5f), isProposed)
            << term.text << " for " << words[0];
}

TEST_F(RescoringTest, FindsTermsForAWordAndTheNextOne) {
    const auto rescorer = rescorerFor(termsOf({"Kubernetes", "cube", "cube net"}), Search::byWord);
    const auto termsFor = [&](const char* word, float minSimilarity) {
        std::vector<std::pair<std::string, int>> found; // terms, and how many words they would replace
        const std::vector<std::string> nextWords{"netes"};
        const float searchFloor = minSimilarity; // would be lower if a term had a lower minimum
        for (const auto& match :
             rescorer.findCandidateTermsForWord(word, nextWords, minSimilarity, searchFloor))
            found.emplace_back(match.term.text, match.spanLength);
        return found;
    };
    EXPECT_THAT(termsFor("cube", 0.7f),
                ElementsAre(Pair("cube", 1), Pair("cube net", 2), Pair("Kubernetes", 2)));
    EXPECT_THAT(termsFor("cube", 0.77f), ElementsAre(Pair("cube", 1), Pair("cube net", 2)))
        << "\"cubenetes\" isn't similar enough to \"Kubernetes\"";
    EXPECT_THAT(termsFor("", 0), IsEmpty());
}

TEST_F(RescoringTest, NoBiasForDissimilarTermsAgainstConfidentWords) {
    const auto rescorer = rescorerFor(termsOf({"message"}));
    const auto sound = spoken({"report"});
    std::vector<TimedWord> words = wordsOf({"report"});
    const auto biasFor = [&](float similarity, std::optional<float> confidence) {
        words[0].minConfidence = confidence; // the lowest of the word's tokens
        CTCMatchCandidate proposed = candidate({0}, "report", "message", similarity);
        proposed.vocabTokens = tokenizer.encode("message");
        return rescorer.evaluateCTCMatch(proposed, words, {}, sound).effectiveBoost;
    };
    constexpr float dissimilar = 0.5f, similar = 0.85f;            // the limit is 0.8
    constexpr float confident = 0.995f, notQuiteConfident = 0.98f; // the limit is 0.99
    EXPECT_EQ(biasFor(dissimilar, confident), 0);
    EXPECT_EQ(biasFor(dissimilar, notQuiteConfident), bias);
    EXPECT_EQ(biasFor(dissimilar, std::nullopt), bias);
    EXPECT_EQ(biasFor(similar, confident), bias);
}
