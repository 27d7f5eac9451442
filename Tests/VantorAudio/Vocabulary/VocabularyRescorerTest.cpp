#include "VantorAudio/Vocabulary/VocabularyRescorer.h"

#include "Tests/Support/Resources.h"
#include "VantorAudio/Vocabulary/BaseWordRanges.h"
#include "VantorAudio/Vocabulary/RescoringPass.h"
#include "VantorAudio/Vocabulary/RescoringRules.h"

#include <gmock/gmock.h>

using namespace vantor;
using namespace vantor::Rescoring;
using testing::ElementsAre;
using testing::IsEmpty;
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
    EXPECT_EQ(text::lexicalForm("Dr. O’Brien-Smith,  Jr."), "dr o'brien-smith jr");
    EXPECT_EQ(text::normalizeForSimilarity("Dr. O’Brien-Smith,\t\nJr.\rA "), "dr obrien-smith jra");
    EXPECT_EQ(text::normalizeForSimilarity("Ło\u0301dź — ?!"), "łódź");
    EXPECT_EQ(text::stringSimilarity("", ""), 1);
    EXPECT_EQ(text::stringSimilarity("Kubernetes", "kubernetis"), 0.9f);
    EXPECT_EQ(text::stringSimilarity("café", "cafe\u0301"), 1);
    for (const auto& [lexical, key, matches] : {std::tuple("acme's", "acme", true),
                                                {"acme's", "acme's", true},
                                                {"bosses'", "bosses", true},
                                                {"acmes", "acme", false}})
        EXPECT_EQ(text::isCanonicalMatch(lexical, key), matches) << lexical;
    for (const auto& [original, term, written] : {std::tuple("acne's", "Acme", "Acme's"),
                                                  {"ACNE’S,", "Acme", "Acme’S"},
                                                  {"acnes'", "Acmes", "Acmes'"},
                                                  {"acnes'", "Acme", "Acme"},
                                                  {"jame's", "James", "James"},
                                                  {"acne clouds", "Acme", "Acme"},
                                                  {"acne cloud's", "Acme", "Acme"},
                                                  {"acne cloud's", "Acme Cloud", "Acme Cloud's"}})
        EXPECT_EQ(text::preservingPossessive(term, original), written) << original;
    using Words = std::vector<std::string>;
    for (const auto& [words, term, written] : {std::tuple(Words{"(acme),"}, "Acme", "(Acme),"),
                                               {Words{"acme."}, "Acme.", "Acme."},
                                               {Words{"“acme", "", "cloud”?"}, "Acme", "“Acme”?"},
                                               {Words{"(", "x."}, "Acme", "Acme"},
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
        std::vector<Range> ranges;
    };
    const Range none;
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
    const auto words = Rescoring::buildWordTimings(std::vector<TokenTiming>{{"▁New", 1, 0, 1, 0.9f},
                                                                            {"▁Yo", 2, 1, 2, 0.8f},
                                                                            {"<blank>", 0, 2, 3, 0.1f},
                                                                            {"rk", 3, 3, 4, 0.7f},
                                                                            {"▁", 4, 4, 5, 0.2f},
                                                                            {"City", 5, 5, 6, 0.6f}});
    EXPECT_THAT(words, ElementsAre(TimedWord{"New", 0, 1, IndexRange{0, 1}, 0.9f},
                                   TimedWord{"York", 1, 4, std::nullopt, 0.7f},
                                   TimedWord{"City", 5, 6, IndexRange{5, 6}, 0.6f}));
    constexpr float none = std::numeric_limits<float>::quiet_NaN();
    for (const auto& [first, second] : {std::pair(none, 0.5f), {0.5f, none}})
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
    for (const auto& [span, term, preserves] : {std::tuple(std::vector{3, 4}, "Acme Cloud", true),
                                                {std::vector{3, 4}, "Cloudacme", false},
                                                {std::vector{2, 3}, "Cloud Acne", false}, // cuts "acme cloud"
                                                {std::vector{3}, "Acme", true}})
        EXPECT_EQ(preservesRecognizedSpans(candidate(span, "x", term), recognized, words), preserves) << term;
}

TEST(VocabularyRescorer, SearchWindowExcludesAdjacentTerms) {
    std::vector<TimedWord> words{{"acme", 0.5, 0.8, {}, {}}, {"acne", 1, 1.4, {}, {}}};
    CTCMatchCandidate proposed = candidate({1}, "acne", "Acme");
    proposed.spanStartTime = 1;
    proposed.spanEndTime = 1.4;
    const auto window = [&](const std::vector<std::string>& terms, int frames = 100) {
        return protectedSearchWindow(proposed, words, recognizedVocabularySpans(words, termsOf(terms)), 0.08,
                                     frames, 0.5);
    };
    EXPECT_EQ(window({"Acme"}), (SearchWindow{{10, 23}, true}));
    EXPECT_EQ(window({}), (SearchWindow{{6, 23}, false}));
    EXPECT_EQ(window({}, 20), (SearchWindow{{6, 20}, false}));
    EXPECT_EQ(window({"Acne", "Acme"}), (SearchWindow{{10, 23}, true}));
    proposed.vocabTerm = "Acme Cloud"; // begins like the term before it
    EXPECT_EQ(window({"Acme"}), (SearchWindow{{10, 23}, true}));
    proposed.vocabTerm = "Acne"; // already in the text
    EXPECT_TRUE(window({"Acne"}).frames.isEmpty());
}

TEST(VocabularyRescorer, ResolvesConflictingProposals) {
    struct Proposal {
        std::vector<int> span;
        float similarity;
        Range heard = {}, written = {};
    };
    const auto winners = [](const std::vector<Proposal>& proposals) {
        std::vector<PendingReplacement> pending;
        for (const auto& [span, similarity, heard, written] : proposals)
            pending.push_back({int(pending.size()),
                               candidate(span, "x", "Term", similarity),
                               {.acousticFrameRange = heard, .sourceFrameRange = written}});
        std::vector<int> ids;
        for (const auto& replacement : arbitratePendingReplacements(std::move(pending)))
            ids.push_back(*replacement.candidateID);
        return ids;
    };
    const IndexRange near{10, 15}, far{30, 35};
    EXPECT_THAT(winners({{{1}, 0.874f}, {{1, 2}, 0.876f}}), ElementsAre(1));
    EXPECT_THAT(winners({{{1, 2}, 0.874f}, {{1}, 0.86f}}), ElementsAre(1));
    // What was heard once is written once, where it was heard.
    EXPECT_THAT(winners({{{1}, 0.9f, near, far}, {{2}, 0.8f, near, far}}), ElementsAre(0));
    EXPECT_THAT(winners({{{1}, 0.9f, near, far}, {{2}, 0.5f, near, near}}), ElementsAre(1));
    EXPECT_THAT(winners({{{1}, 0.9f, near, near}, {{2}, 0.5f, near, near}}), ElementsAre(0, 1));
    EXPECT_THAT(winners({{{1}, 0.9f, near, far}, {{3}, 0.9f}, {{2, 3}, 0.5f, near, near}}),
                ElementsAre(0, 1));
}

/// The tokenizer of the small speech model, and made-up sound with one frame per token.
class RescoringTest : public testing::Test {
protected:
    const platform::Path folder = test::resources() / "tdt-mini/parakeet-ctc-110m-coreml";
    const CtcTokenizer tokenizer = CtcTokenizer::load(folder);
    const platform::MLModel nothing{platform::MLModelDescription(), {}};
    VocabularyRescorer::Config config;

    VocabularyRescorer rescorer(std::vector<CustomVocabularyTerm> terms, Search search = Search::byTerm) {
        for (CustomVocabularyTerm& term : terms) term.ctcTokenIds = tokenizer.encodeTerm(term);
        return VocabularyRescorer::create({{nothing, nothing}, 1024}, {std::move(terms)}, config, folder,
                                          search);
    }
    /// Returns frames of 0.1 s in which each word is said at the beginning of its half second.
    CtcLogProbs soundOf(const std::vector<std::string>& words) {
        CtcLogProbs rows(words.size() * 5, std::vector<float>(1025, -20));
        for (std::size_t i = 0; i < rows.size(); ++i) rows[i][1024] = -0.01f;
        for (std::size_t i = 0; i < words.size(); ++i) {
            std::size_t frame = i * 5;
            for (const int token : tokenizer.encode(words[i])) {
                if (frame >= i * 5 + 5) break;
                rows[frame][1024] = -20;
                rows[frame++][std::size_t(token)] = -0.01f;
            }
        }
        return rows;
    }
    static std::vector<TokenTiming> tokens(const std::vector<std::string>& words) {
        std::vector<TokenTiming> list;
        for (const TimedWord& word : wordsOf(words))
            list.push_back({"▁" + word.word, 1, word.startTime, word.endTime, 0.8f});
        return list;
    }
    static VocabularyRescorer::Comparison comparison(const CtcLogProbs& sound) {
        return {sound, 0.1, 4.5f, 0.5, 0.5f};
    }
};

TEST_F(RescoringTest, ReplacesMisheardWords) {
    const std::vector<std::string> written{"Ask", "Ana", "on", "Monday,", "pleas."};
    const CtcLogProbs sound = soundOf({"ask", "anna", "on", "monday", "please"});
    const auto transcript = tokens(written);
    for (const Search search : {Search::byTerm, Search::byWord, Search::byWordInTree}) {
        const auto terms = rescorer(termsOf({"Anna", "Monday", "please"}), search);
        EXPECT_TRUE(terms.hasCTCRescoringCandidates(transcript, 0.5f));
        const auto output = terms.ctcTokenRescore("Ask Ana on Monday, pleas.", transcript, comparison(sound));
        EXPECT_EQ(output.text, "Ask Anna on Monday, please.");
        EXPECT_EQ(output.replacements.size(), 2u);
        EXPECT_EQ(terms.ctcTokenRescore("as  it is", {}, comparison(sound)).text, "as  it is");
        EXPECT_EQ(terms.ctcTokenRescore("as  it is", transcript, {}).text, "as  it is");
    }
    // With other sound, the words stay.
    const auto output = rescorer(termsOf({"Anna", "Monday", "please"}))
                            .ctcTokenRescore("", transcript, comparison(soundOf(written)));
    EXPECT_FALSE(output.wasModified);
    // A term without letters replaces no word, even if it is heard.
    EXPECT_FALSE(
        rescorer(termsOf({"   "})).ctcTokenRescore("", transcript, comparison(soundOf({"   "}))).wasModified);
    // Nor does a term replace a punctuation mark, with which live text may begin after an earlier word.
    EXPECT_FALSE(rescorer(termsOf({"message"}))
                     .ctcTokenRescore("", tokens({".", "please"}), comparison(soundOf({"message", "please"})))
                     .wasModified);
}

TEST_F(RescoringTest, InsertsTermsOnlyWhereTheyWereSaid) {
    using Words = std::vector<std::string>;
    using Term = CustomVocabularyTerm;
    struct Row {
        Words written, spoken;
        Term term;
        std::string text;
    };
    for (const auto& [written, spoken, term, text] : {
             // A written word that the model hears as well isn't replaced.
             Row{{"Please", "pizza", "the", "plan"},
                 {"please", "check", "the", "plan"},
                 Term("check"),
                 "Please check the plan"},
             Row{{"Please", "plan"}, {"please", "plan", "check"}, Term("check"), "Please plan"},
             // A word that the model can't spell needn't be a misheard term.
             Row{{"in", "11", "hours"}, {"in", "eleven", "hours"}, Term("noon"), "in 11 hours"},
             Row{{"call", "Řehořa"}, {"call", "peter"}, Term("Řehoř"), "call Řehořa"},
             // A text without spaces contains more than a name.
             Row{{"明日はアンナ"}, {"anna"}, Term("Anna"), "明日はアンナ"},
             // Terms with letters that the model lacks need an alias.
             Row{{"call", "pizza"}, {"call", "anna"}, Term("Äñna", {}, {"Äna", "anna"}), "call Äñna"},
             Row{{"call", "pizza's"}, {"call", "anna's"}, Term("Äñna", {}, {"anna"}), "call Äñna's"},
         })
        EXPECT_EQ(rescorer({term}).ctcTokenRescore("", tokens(written), comparison(soundOf(spoken))).text,
                  text)
            << term.text;
}

TEST_F(RescoringTest, ReportsEveryProposal) {
    const std::string transcript = "Ask Ana on Monday.";
    const auto output =
        rescorer(termsOf({"Anna", "Hana", "Mondays"}))
            .ctcTokenEvaluateCandidates(transcript, tokens({"Ask", "Ana", "on", "Monday."}),
                                        comparison(soundOf({"ask", "anna", "on", "monday."})));
    EXPECT_EQ(output.baseText, transcript);
    int applied = 0;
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
        EXPECT_EQ(evidence.baseTextUTF8Range, (IndexRange{4, 7}));
        EXPECT_EQ(evidence.wordRange, (IndexRange{1, 2}));
        EXPECT_EQ(evidence.tokenRange, (IndexRange{1, 2}));
        EXPECT_THAT(evidence.reason, testing::StartsWith("CTC-vs-CTC: 'Anna'="));
    }
    EXPECT_EQ(applied, 1);
    EXPECT_GT(output.candidates.size(), 1u);
}

TEST_F(RescoringTest, ProposesSimilarWords) {
    config.spotterRescueEnabled = false;
    struct Row {
        std::vector<std::string> words;
        CustomVocabularyTerm term;
        bool isProposed;
    };
    using Term = CustomVocabularyTerm;
    for (const auto& [words, term, isProposed] :
         {Row{{"cooper", "netes"}, Term("Kubernetes"), true}, Row{{"cube"}, Term("Kubernetes"), false},
          Row{{"Kubernetes's"}, Term("Kubernetes"), false}, Row{{"the"}, Term("They"), false},
          Row{{"kubernetis"}, Term("Kubernetes", {}, {}, {}, {}, 0.95f), false},
          Row{{"akme", "clout"}, Term("Acme Cloud"), true}, Row{{"acme-clout"}, Term("Acme Cloud"), true},
          Row{{"acme", "cloud"}, Term("Acme Cloud"), false},
          Row{{"ex", "me"}, Term("Acme", {}, {"ex me"}), true},
          Row{{"on", "duty"}, Term("a b c d e f", {}, {"duti"}), false}, Row{{"x"}, Term("xy"), false}})
        EXPECT_EQ(rescorer({term}).hasCTCRescoringCandidates(tokens(words), 0.5f), isProposed)
            << term.text << " for " << words[0];

    const auto names = [](const auto& matches) {
        std::vector<std::string> list;
        for (const auto& match : matches) list.push_back(match.term.text + std::to_string(match.spanLength));
        return list;
    };
    const auto terms = rescorer(termsOf({"Kubernetes", "cube", "cube net"}), Search::byWord);
    const std::vector<std::string> next{"netes"};
    EXPECT_THAT(names(terms.findCandidateTermsForWord("cube", next, 0.7f, 0.7f)),
                ElementsAre("cube1", "cube net2", "Kubernetes2"));
    EXPECT_THAT(names(terms.findCandidateTermsForWord("cube", next, 0.77f, 0.77f)),
                ElementsAre("cube1", "cube net2"));
    EXPECT_THAT(terms.findCandidateTermsForWord("", next, 0, 0), IsEmpty());
}

TEST_F(RescoringTest, NoBiasAgainstConfidentWords) {
    const auto terms = rescorer(termsOf({"message"}));
    const CtcLogProbs sound = soundOf({"report"});
    std::vector<TimedWord> words = wordsOf({"report"});
    const auto boost = [&](float similarity, std::optional<float> confidence) {
        words[0].minConfidence = confidence;
        CTCMatchCandidate proposed = candidate({0}, "report", "message", similarity);
        proposed.vocabTokens = tokenizer.encode("message");
        return terms.evaluateCTCMatch(proposed, words, {}, comparison(sound)).effectiveBoost;
    };
    EXPECT_EQ(boost(0.5f, 0.995f), 0);
    EXPECT_EQ(boost(0.5f, 0.98f), 4.5f);
    EXPECT_EQ(boost(0.5f, std::nullopt), 4.5f);
    EXPECT_EQ(boost(0.85f, 0.995f), 4.5f);
}
