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
const Path resources = trainedSpeech::folder();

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
    EXPECT_EQ(boosted->replacements[0].replacementWord, "Tuesday");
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
        if (name.ends_with(".flac") || name.find("boost") != name.npos) continue;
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
            std::mt19937 random(seed);
            std::normal_distribution<float> noise(0, std::sqrt(energy / float(samples.size())));
            for (float& sample : samples) sample += noise(random);
            const ASRResult heard = hear(samples);
            const auto result = session.rescore(heard.text, *heard.tokenTimings, samples);
            EXPECT_EQ(result ? result->text : heard.text, heard.text);
        }
}

TEST_F(VocabularyBoostingTest, IgnoresPunctuationInComparisons) {
    const std::vector<float> samples = recording("en-meeting.wav");
    const VocabularyBoostingSession session(vocabularyOf({"meetings"}), ctcModels());
    for (const char* sign : {"", ",", "”", "…", ";"}) {
        std::vector<TokenTiming> tokens = *hear(samples).tokenTimings;
        tokens.at(1).token += sign;
        EXPECT_EQ(session.rescore("", tokens, samples), std::nullopt) << sign;
        // The same between the words of a phrase.
        const VocabularyBoostingSession phrases(vocabularyOf({"the meetings"}), ctcModels());
        EXPECT_EQ(phrases.rescore("", tokens, samples), std::nullopt) << sign;
    }
}

TEST_F(VocabularyBoostingTest, ReplacesDissimilarWordsIfTheTermIsHeard) {
    const std::vector<float> samples = recording("en-boost.wav");
    std::vector<TokenTiming> tokens = *hear(samples).tokenTimings;
    tokens.at(5).token = "▁pi";
    tokens.at(6).token = "zza";
    const auto rescore = [&](const VocabularyRescorer::Config& config) {
        return VocabularyBoostingSession(vocabularyOf({"Tuesday", "Maria"}), ctcModels(), config, {})
            .rescore("as it was", tokens, samples);
    };
    EXPECT_EQ(rescore(VocabularyRescorer::Config::standard())->text, "Anna will help us on Tuesday.");
    // Live recognisers require some similarity, but still report the term.
    const auto live = rescore(VocabularyBoostingSession::itnDefaultConfig());
    EXPECT_EQ(live, (RescoreOutput{"as it was", {}, false, {"Tuesday"}}));
}

TEST_F(VocabularyBoostingTest, ReplacesOnlyOneWordPerDetectedTerm) {
    const std::vector<float> samples = recording("en-number.wav");
    std::vector<TokenTiming> tokens = *hear(samples).tokenTimings;
    tokens.at(4) = {"▁five", 0, tokens[4].startTime, tokens[5].startTime, 0.8f}; // "five twelve" was said
    const VocabularyBoostingSession session(vocabularyOf({"twelve"}), ctcModels());
    EXPECT_EQ(session.rescore("", tokens, samples)->text, "My number is five twelve ten two.");
}

TEST_F(VocabularyBoostingTest, FindsTermsInLongRecordings) {
    const std::vector<std::string> terms{"interview", "saturday", "eleven", "message"};
    const std::vector<float> samples = recording("en-long.flac");
    const VocabularyBoostingSession session(vocabularyOf(terms), ctcModels());
    const auto detections = CtcKeywordSpotter(ctcModels(), 1024)
                                .spotKeywordsWithLogProbs(samples, session.vocabulary(), -1.f)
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
    const CtcKeywordSpotter spotter(ctcModels(), 1024);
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
        EXPECT_EQ(ctcGreedyDecode(spotted.logProbs, ctcModels().vocabulary, 1024),
                  speech.required<std::string>("greedy"));
        EXPECT_EQ(int(spotted.logProbs.size()), speech.required<int>("frames"));
        EXPECT_NEAR(spotted.frameDuration, speech.required<double>("secondsPerFrame"), 1e-6);
        for (const auto& term : terms) {
            const auto ids = term.required<std::vector<int>>("ids");
            const auto best =
                spotter.ctcWordSpotConstrained(spotted.logProbs, ids, -5, int(spotted.logProbs.size()));
            EXPECT_NEAR(best.score, term.required<float>("score"), 0.02);
            EXPECT_EQ(best.startFrame, term.required<int>("firstFrame"));
            EXPECT_NEAR(best.endFrame, term.required<int>("end"), 1); // some are one frame longer in the list
        }
    }
}

TEST_F(VocabularyBoostingTest, BoostsTranscriptsWithoutTimes) {
    const CanaryKeywordBooster::Settings settings{
        .minScore = -5, .minSimilarity = 0.6f, .insertOnMiss = true, .insertScoreFloor = -2};
    const CanaryKeywordBooster booster({ctcModels(), 1024}, CtcTokenizer::load(resources / folderName),
                                       settings);
    const std::vector<float> samples = recording("en-boost.wav");
    for (const auto& [transcript, text, applied] :
         std::vector<std::tuple<std::string, std::string, std::vector<std::string>>>{
             {"Anna  will help us on Thuesday.", "Anna will help us on Tuesday", {"Tuesday"}},
             {"anna will help us on TUESDAY.", "anna will help us on TUESDAY.", {}},
             {"will help us on Tuesday.", "will Anna help us on Tuesday.", {"Anna"}},
             {"", "", {}}}) {
        const auto result =
            booster.boost(transcript, samples, vocabularyOf({"Tuesday", "Anna", "meeting", "ANNA"}));
        EXPECT_EQ(result.text, text);
        EXPECT_THAT(result.applied, testing::ElementsAreArray(applied));
        EXPECT_THAT(result.detected, ElementsAre("Anna", "Tuesday"));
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
    EXPECT_TRUE(logged("Vocabulary term 'Řehoř' has letters that the CTC model lacks and won't be heard; an "
                       "alias without them helps"));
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
    EXPECT_EQ(CtcModels::download(CtcModelVariant::ctc110m, folder, false, note), folder);
    EXPECT_TRUE(std::ranges::is_sorted(fractions));
    EXPECT_EQ(fractions.back(), 1);
    EXPECT_EQ(std::ranges::count(phases, DownloadPhase(downloadPhase::Compiling{})), 1);

    const std::size_t asked = server.hub.requests().size();
    CtcModels::download(CtcModelVariant::ctc110m, folder);
    EXPECT_EQ(server.hub.requests().size(), asked);
    for (const char* file : {"vocab.json", "tokenizer.json", "AudioEncoder.mlmodelc/weights/weight.bin"}) {
        files::remove(folder / file);
        EXPECT_EQ(CtcModels::load(folder, CtcModelVariant::ctc110m).vocabulary.size(), 1024u) << file;
        EXPECT_TRUE(CtcModels::modelsExist(folder)) << file;
    }

    // The caller's own files beside the models are kept, even when all models are downloaded again.
    const Path documents = root / "documents";
    files::createFolder(documents);
    files::write(documents / "letter.txt", "mine");
    EXPECT_EQ(CtcModels::download(CtcModelVariant::ctc110m, documents, true), folder);
    EXPECT_EQ(files::read(documents / "letter.txt"), "mine");

    published.erase("vocab.json");
    server.add("VantorInference/parakeet-ctc-110m-coreml", published, std::string(40, 'b'));
    EXPECT_ANY_THROW(CtcModels::download(CtcModelVariant::ctc110m, root / "other" / folderName));
    EXPECT_THROW(CtcModels::loadDirect(root / "nowhere", CtcModelVariant::ctc110m), AsrModelsError);
}
