#include "VantorAudio/Vocabulary/VocabularyBoostingSession.h"

#include "Tests/Support/FolderContents.h"
#include "Tests/VantorAudio/ModelHub/HubTest.h"
#include "Tests/VantorAudio/TrainedSpeech.h"
#include "VantorAudio/Recognition/AsrModelsError.h"
#include "VantorAudio/Transducer/AsrManager.h"
#include "VantorAudio/Vocabulary/CanaryKeywordBooster.h"
#include "VantorAudio/Vocabulary/CtcDecoding.h"

#include <gmock/gmock.h>

#include <cmath>
#include <numeric>
#include <random>

using namespace vantor;
using platform::Json;
using platform::Path;
using testing::ElementsAre;
using trainedSpeech::recording;
namespace files = platform::files;

namespace {

constexpr auto folderName = "parakeet-ctc-110m-coreml";
constexpr int vocabularySize = 1024, blankId = vocabularySize; ///< the blank follows the other tokens
const Path resources = trainedSpeech::folder();

/// Transcribes the sound without a custom vocabulary.
ASRResult hear(const std::vector<float>& samples) {
    static const AsrManager recognizer({}, trainedSpeech::models());
    TdtDecoderState state(recognizer.decoderLayerCount());
    return recognizer.transcribe(samples, state);
}

const CtcModels& ctcModels() {
    static const CtcModels models = CtcModels::loadDirect(resources / folderName, CtcModelVariant::ctc110m);
    return models;
}

CustomVocabularyContext vocabularyOf(const std::vector<std::string>& terms) {
    CustomVocabularyContext vocabulary;
    for (const std::string& term : terms) vocabulary.terms.emplace_back(term);
    return vocabulary;
}

/// Transcribes a recording, and corrects the text with the terms.
std::string boosted(const std::string& name, const std::vector<std::string>& terms) {
    const std::vector<float> samples = recording(name);
    const ASRResult heard = hear(samples);
    const VocabularyBoostingSession session(vocabularyOf(terms), ctcModels());
    const auto result = session.rescore(heard.text, *heard.tokenTimings, samples);
    return result ? result->text : heard.text;
}

} // namespace

class VocabularyBoostingTest : public HubTest {
protected:
    const Path folder = root / folderName;

    static std::map<std::string, std::string> hubFiles() { return test::contentsOf(resources / folderName); }
};

TEST_F(VocabularyBoostingTest, DownloadsModelsAndBoostsAText) {
    server.add("VantorInference/parakeet-ctc-110m-coreml", hubFiles());
    files::write(root / "terms.txt", "Tuesday\nMaria\nmeeting: meting\n");
    const std::vector<float> samples = recording("en-boost.wav");
    const ASRResult heard = hear(samples);
    EXPECT_EQ(heard.text, "Anna will help us on Thuesday.");

    const CtcModels models = CtcModels::downloadAndLoad(CtcModelVariant::ctc110m, folder);
    const auto vocabulary = CustomVocabularyContext::loadVocabularyFile(root / "terms.txt");
    const VocabularyBoostingSession session(vocabulary, models);
    const auto boosted = session.rescore(heard.text, *heard.tokenTimings, samples);
    EXPECT_EQ(boosted->text, "Anna will help us on Tuesday.");

    EXPECT_TRUE(boosted->wasModified);
    EXPECT_THAT(boosted->detectedTerms, ElementsAre("Tuesday"));
    ASSERT_EQ(boosted->replacements.size(), 1u);
    EXPECT_EQ(boosted->replacements[0].originalWord, "Thuesday.");
    EXPECT_EQ(boosted->replacements[0].replacementWord, "Tuesday") << "the text keeps the full stop";
}

TEST_F(VocabularyBoostingTest, CorrectsOnlyMisheardWords) {
    EXPECT_EQ(boosted("pl-boost.wav", {"dziesiątej", "poniedziałek", "Marek"}),
              "Proszę zamknąć plan o dziesiątej.");
    // Whichever terms are given, spoken or not, correct words must not change.
    const std::vector<std::vector<std::string>> vocabularies{
        {"Anna", "Tuesday", "interview", "Wednesday", "fifteen minutes", "Marek", "dziesiątej"},
        {"Annah", "budgie", "reporter", "szkolnie", "Piotrek", "message board", "training plan", "czwarta",
         "meetings", "Maria Nowak", "eleventh"}};
    const Json expected = Json::parse(files::read(resources / "speech/expected.json"));
    for (const auto& [name, speech] : *expected.object()) {
        const bool isMisheard = name.find("boost") != name.npos;
        const bool isLong = name.ends_with(".flac"); // only long recordings are compressed
        if (isLong || isMisheard) continue;
        for (const auto& terms : vocabularies)
            EXPECT_EQ(boosted(name, terms), *speech.find("spoken")->string()) << name;
    }
}

TEST_F(VocabularyBoostingTest, InsertsNoTermsBecauseOfNoise) {
    const VocabularyBoostingSession session(
        vocabularyOf({"Tom", "Peter", "noon", "interview", "Kowalski", "Berlin", "Friday", "window"}),
        ctcModels());
    for (const char* name : {"en-four.wav", "en-number.wav"})
        for (unsigned seed = 0; seed < 3; ++seed) {
            std::vector<float> samples = recording(name);
            const float energy = std::inner_product(samples.begin(), samples.end(), samples.begin(), 0.f);
            const float loudness = std::sqrt(energy / float(samples.size()));
            std::mt19937 random(seed);
            std::normal_distribution<float> noise(0, loudness); // as loud as the speech
            for (float& sample : samples) sample += noise(random);
            const ASRResult heard = hear(samples);
            const auto result = session.rescore(heard.text, *heard.tokenTimings, samples);
            EXPECT_EQ(result ? result->text : heard.text, heard.text);
        }
}

TEST_F(VocabularyBoostingTest, IgnoresPunctuationInComparisons) {
    const std::vector<float> samples = recording("en-meeting.wav");
    // "The meeting" is said, so no term may replace it. But if punctuation counted, "meeting," would fit the
    // sound worse than "meetings".
    for (const char* term : {"meetings", "the meetings"})
        for (const char* sign : {"", ",", "”", "…", ";"}) {
            std::vector<TokenTiming> tokens = *hear(samples).tokenTimings;
            tokens.at(1).token += sign; // "meeting"
            const VocabularyBoostingSession session(vocabularyOf({term}), ctcModels());
            EXPECT_EQ(session.rescore("", tokens, samples), std::nullopt) << term << sign;
        }
}

TEST_F(VocabularyBoostingTest, ReplacesDissimilarWordsIfTheTermIsHeard) {
    const std::vector<float> samples = recording("en-boost.wav");
    std::vector<TokenTiming> tokens = *hear(samples).tokenTimings;
    tokens.at(5).token = "▁pi"; // instead of "Thuesday", which was heard
    tokens.at(6).token = "zza";
    const auto rescore = [&](const VocabularyRescorer::Config& config) {
        return VocabularyBoostingSession(vocabularyOf({"Tuesday", "Maria"}), ctcModels(), config, {})
            .rescore("as it was", tokens, samples);
    };
    EXPECT_EQ(rescore(VocabularyRescorer::Config::standard())->text, "Anna will help us on Tuesday.");
    // These settings require some similarity, but the term is still reported.
    EXPECT_EQ(rescore(VocabularyBoostingSession::itnDefaultConfig()),
              (RescoreOutput{.text = "as it was", .wasModified = false, .detectedTerms = {"Tuesday"}}));
}

TEST_F(VocabularyBoostingTest, ReplacesOnlyOneWordPerDetectedTerm) {
    const std::vector<float> samples = recording("en-number.wav");
    std::vector<TokenTiming> tokens = *hear(samples).tokenTimings;
    // Write "five five" instead of "five twelve".
    tokens.at(4) = {"▁five", 0, tokens[4].startTime, tokens[5].startTime, 0.8f};
    const VocabularyBoostingSession session(vocabularyOf({"twelve"}), ctcModels());
    EXPECT_EQ(session.rescore("", tokens, samples)->text, "My number is five twelve ten two.");
}

TEST_F(VocabularyBoostingTest, FindsTermsInLongRecordings) {
    const std::vector<std::string> terms{"interview", "saturday", "eleven", "message"};
    const std::vector<float> samples = recording("en-long.flac");
    const VocabularyBoostingSession session(vocabularyOf(terms), ctcModels());
    const auto detections = CtcKeywordSpotter(ctcModels(), blankId)
                                .spotKeywordsWithLogProbs(samples, session.vocabulary(), /*minScore=*/-1.f)
                                .detections;
    int spoken = 0;
    for (const auto& word : buildWordTimings(*hear(samples).tokenTimings)) {
        const std::string text = VocabularyText::normalizeForSimilarity(word.word);
        if (std::ranges::find(terms, text) == terms.end()) continue;
        ++spoken;
        EXPECT_TRUE(std::ranges::any_of(detections,
                                        [&](const auto& detection) {
                                            return detection.term->textLowercased == text &&
                                                   std::abs(detection.startTime - word.startTime) < 0.5;
                                        }))
            << text << " at " << word.startTime;
    }
    EXPECT_EQ(int(detections.size()), spoken);
    EXPECT_GT(spoken, 10);
}

TEST_F(VocabularyBoostingTest, FindsTermsWhereTheyAreSpoken) {
    const Json expected = Json::parse(files::read(resources / "speech/terms.json"));
    const CtcKeywordSpotter spotter(ctcModels(), blankId);
    const CtcTokenizer tokenizer = CtcTokenizer::load(resources / folderName);
    for (const auto& [name, json] : *expected.object()) {
        SCOPED_TRACE(name);
        const platform::JsonRecord speech(json);
        CustomVocabularyContext vocabulary;
        const auto terms = speech.records("terms");
        for (const auto& term : terms) {
            const auto text = term.required<std::string>("text");
            EXPECT_EQ(tokenizer.encode(text), term.required<std::vector<int>>("ids"));
            vocabulary.terms.emplace_back(text);
            vocabulary.terms.back().ctcTokenIds = tokenizer.encode(text);
        }
        const auto spotted = spotter.spotKeywordsWithLogProbs(recording(name), vocabulary);
        EXPECT_EQ(ctcGreedyDecode(spotted.logProbs, ctcModels().vocabulary, blankId),
                  speech.required<std::string>("greedy"));
        EXPECT_EQ(int(spotted.logProbs.size()), speech.required<int>("frames"));
        EXPECT_NEAR(spotted.frameDuration, speech.required<double>("secondsPerFrame"), 1e-6);
        for (const auto& term : terms) {
            const auto ids = term.required<std::vector<int>>("ids");
            const int firstFrame = -5, end = int(spotted.logProbs.size()); // negative frames are ignored
            const auto best = spotter.ctcWordSpotConstrained(spotted.logProbs, ids, firstFrame, end);
            EXPECT_NEAR(best.score, term.required<float>("score"), 0.02);
            EXPECT_EQ(best.startFrame, term.required<int>("firstFrame"));
            EXPECT_NEAR(best.endFrame, term.required<int>("end"), 1)
                << "some end a frame later in terms.json";
        }
    }
}

TEST_F(VocabularyBoostingTest, BoostsTranscriptsWithoutTimes) {
    const CanaryKeywordBooster::Settings settings{
        .minScore = -5, .minSimilarity = 0.6f, .insertOnMiss = true, .insertScoreFloor = -2};
    const CanaryKeywordBooster booster({ctcModels(), blankId}, CtcTokenizer::load(resources / folderName),
                                       settings);
    const std::vector<float> samples = recording("en-boost.wav");
    for (const auto& [transcript, text, applied] :
         std::vector<std::tuple<std::string, std::string, std::vector<std::string>>>{
             // The term replaces the word and its full stop.
             {"Anna  will help us on Thuesday.", "Anna will help us on Tuesday", {"Tuesday"}},
             // Words that differ from a term only in case stay.
             {"anna will help us on TUESDAY.", "anna will help us on TUESDAY.", {}},
             // Without the times of the words, the place of a missing one is only estimated.
             {"will help us on Tuesday.", "will Anna help us on Tuesday.", {"Anna"}},
             {"", "", {}}}) {
        const auto result =
            booster.boost(transcript, samples, vocabularyOf({"Tuesday", "Anna", "meeting", "ANNA"}));
        EXPECT_EQ(result.text, text);
        EXPECT_THAT(result.applied, testing::ElementsAreArray(applied));
        EXPECT_THAT(result.detected, ElementsAre("Anna", "Tuesday")) << "\"ANNA\" isn't another term";
    }
    const auto nothing = booster.boost("As  it was.", samples, vocabularyOf({"meeting"}));
    EXPECT_EQ(nothing, (CanaryKeywordBooster::Result{"As  it was.", {}, {}}));
}

TEST_F(VocabularyBoostingTest, ReportsUnusableTerms) {
    CtcModels models = ctcModels();
    const VocabularyBoostingSession session(vocabularyOf({"Tuesday", "", "Anna"}), models);
    EXPECT_EQ(session.vocabulary().terms.size(), 2u);
    EXPECT_TRUE(logged("Tokenized 2 vocabulary term(s) with the CTC tokenizer"));
    EXPECT_TRUE(logged("Vocabulary term '' produced no CTC tokens; dropped"));
    const VocabularyBoostingSession strange(vocabularyOf({"Řehoř"}), models);
    EXPECT_TRUE(logged("Vocabulary term 'Řehoř' has letters that the CTC model lacks, so it won't be "
                       "detected; add an alias without them"));
    EXPECT_EQ(session.rescore("text", {}, std::vector<float>(16000)), std::nullopt);

    // Nothing is heard in silence, and an empty vocabulary finds nothing.
    const std::vector<TokenTiming> tokens{{"▁Tuesday", 4, 0.2, 0.6, 0.9f}};
    EXPECT_EQ(session.rescore("Tuesday", tokens, std::vector<float>(16000)), std::nullopt);
    const VocabularyBoostingSession empty({}, models);
    EXPECT_EQ(empty.rescore("Tuesday", tokens, recording("en-boost.wav")), std::nullopt);
    EXPECT_TRUE(logged("Vocabulary boosting configured with no usable terms; rescoring will be a no-op"));

    models.vocabulary.clear();
    EXPECT_THROW(VocabularyBoostingSession(vocabularyOf({"Tuesday"}), models), AsrModelsError);
}

TEST_F(VocabularyBoostingTest, DownloadsMissingModels) {
    auto published = hubFiles();
    server.add("VantorInference/parakeet-ctc-110m-coreml", published);
    EXPECT_FALSE(CtcModels::modelsExist(folder));
    std::vector<double> fractions;
    std::vector<DownloadPhase> phases;
    const auto note = [&](const DownloadProgress& progress) {
        fractions.push_back(progress.fractionCompleted);
        phases.push_back(progress.phase);
    };
    EXPECT_EQ(CtcModels::download(CtcModelVariant::ctc110m, folder, /*force=*/false, note), folder);
    EXPECT_TRUE(std::ranges::is_sorted(fractions));
    EXPECT_EQ(fractions.back(), 1);
    EXPECT_EQ(std::ranges::count(phases, DownloadPhase(downloadPhase::Compiling{})), 1);

    const std::size_t requestsBefore = server.hub.requests().size();
    CtcModels::download(CtcModelVariant::ctc110m, folder);
    EXPECT_EQ(server.hub.requests().size(), requestsBefore) << "nothing is missing";
    for (const char* file : {"vocab.json", "tokenizer.json", "AudioEncoder.mlmodelc/weights/weight.bin"}) {
        files::remove(folder / file);
        EXPECT_EQ(std::ssize(CtcModels::load(folder, CtcModelVariant::ctc110m).vocabulary), vocabularySize)
            << file;
        EXPECT_TRUE(CtcModels::modelsExist(folder)) << file;
    }

    // The models always go to a folder with their name, here next to the given folder. So the caller's own
    // files are safe, even if everything is downloaded again.
    const Path documents = root / "documents";
    files::createFolder(documents);
    files::write(documents / "letter.txt", "mine");
    EXPECT_EQ(CtcModels::download(CtcModelVariant::ctc110m, documents, /*force=*/true), folder);
    EXPECT_EQ(files::read(documents / "letter.txt"), "mine");

    published.erase("vocab.json");
    const std::string newCommit(40, 'b');
    server.add("VantorInference/parakeet-ctc-110m-coreml", published, newCommit);
    EXPECT_ANY_THROW(CtcModels::download(CtcModelVariant::ctc110m, root / "other" / folderName));
    EXPECT_THROW(CtcModels::loadDirect(root / "nowhere", CtcModelVariant::ctc110m), AsrModelsError);
}
