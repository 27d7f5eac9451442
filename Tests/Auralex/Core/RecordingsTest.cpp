#include "Auralex/Core/Auralex.h"

#include "Auralex/Audio/AudioEncoder.h"
#include "Auralex/Audio/AudioProcessor.h"
#include "Auralex/Audio/FeatureExtractor.h"
#include "Auralex/Models/WhisperError.h"
#include "Auralex/Text/TextDecoder.h"
#include "Platform/Json/Json.h"
#include "Platform/System/Files.h"
#include "Tests/Support/Resources.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <iterator>
#include <sstream>

using namespace auralex;
using platform::Json;
using platform::Path;

namespace {

const Path speechMini = test::resources() / "speech-mini";

/// A recording, what the small model writes for it, and what was really said.
struct Recording {
    Path file;
    std::string text, language;
    std::vector<TranscriptionSegment> segments;
    std::vector<TranscriptionSegment> spoken;
};

std::vector<TranscriptionSegment> segments(const Json& json) {
    std::vector<TranscriptionSegment> result;
    for (const Json& entry : *json.array()) {
        const platform::JsonRecord record(entry);
        result.push_back({.start = record.required<float>("start"),
                          .end = record.required<float>("end"),
                          .text = record.required<std::string>("text")});
    }
    return result;
}

const std::vector<Recording>& recordings() {
    static const std::vector<Recording> all = [] {
        std::vector<Recording> result;
        const Json json = Json::parse(platform::files::read(speechMini / "speech" / "expected.json"));
        for (const auto& [name, entry] : *json.object()) {
            const Json& decoded = *entry.find("decoded");
            result.push_back({speechMini / "speech" / name, *decoded.find("text")->string(),
                              *decoded.find("language")->string(), segments(*decoded.find("segments")),
                              segments(*entry.find("spokenSegments"))});
        }
        return result;
    }();
    return all;
}

const Recording& recording(const std::string& name) {
    for (const Recording& one : recordings())
        if (one.file.filename() == name) return one;
    throw std::runtime_error("no recording " + name);
}

Auralex& engine() {
    static Auralex shared({.modelFolder = speechMini});
    return shared;
}

const DecodingOptions options{.detectLanguage = true, .skipSpecialTokens = true};

std::vector<float> samplesOf(const Recording& recording) {
    return AudioProcessor::loadAudioAsFloatArray(recording.file, AudioInputOptions::SumChannels());
}

/// Expects what the small model always writes for this recording.
void expectUsualResult(const TranscriptionResults& results, const Recording& recording) {
    SCOPED_TRACE(recording.file.filename());
    ASSERT_EQ(results.size(), 1u);
    EXPECT_EQ(results[0]->text.get(), recording.text);
    EXPECT_EQ(results[0]->language.get(), recording.language);
    const auto found = results[0]->segments.get();
    ASSERT_EQ(found.size(), recording.segments.size());
    for (std::size_t i = 0; i < found.size(); ++i) {
        EXPECT_EQ(found[i].text, recording.segments[i].text);
        EXPECT_NEAR(found[i].start, recording.segments[i].start, 0.1);
        EXPECT_NEAR(found[i].end, recording.segments[i].end, 0.1);
    }
}

/// Returns how many of the spoken sentences were recognised correctly and at the right time. Unlike the
/// expected segments, this doesn't depend on where the audio was cut.
std::size_t countRecognisedSentences(const TranscriptionResults& results, const Recording& recording) {
    std::size_t count = 0;
    for (const TranscriptionSegment& spoken : recording.spoken)
        for (const auto& result : results)
            for (const TranscriptionSegment& segment : result->segments.get())
                count += segment.text == " " + spoken.text && std::abs(segment.start - spoken.start) < 0.3 &&
                         std::abs(segment.end - spoken.end) < 0.3;
    return count;
}

} // namespace

TEST(RecordingsTest, TranscribesOneByOneAndInParallel) {
    std::vector<std::vector<float>> samples;
    for (const Recording& one : recordings()) {
        samples.push_back(samplesOf(one));
        expectUsualResult(engine().transcribe(samples.back(), options), one);
    }
    const auto outcomes = engine().transcribeWithResults({samples.begin(), samples.end()}, options);
    ASSERT_EQ(outcomes.size(), recordings().size());
    for (std::size_t i = 0; i < outcomes.size(); ++i) expectUsualResult(outcomes[i].get(), recordings()[i]);
}

// Normally, only larger models run in 8 bits. Their sums have more terms, whose rounding errors largely
// cancel each other out. This small model may get a word wrong.
TEST(RecordingsTest, EightBitNetworksLoseFewWords) {
    Auralex quick({.modelFolder = speechMini, .load = false});
    for (auto* stage : {dynamic_cast<WhisperMLModel*>(quick.audioEncoder.get()),
                        dynamic_cast<WhisperMLModel*>(quick.textDecoder.get())})
        stage->minQuantizedMatrixWidth = 1;
    quick.loadModels();
    std::ptrdiff_t words = 0, lost = 0;
    for (const Recording& one : recordings()) {
        const auto wordsOf = [](const std::string& text) {
            std::istringstream stream(text);
            return std::vector<std::string>(std::istream_iterator<std::string>(stream), {});
        };
        const auto expected = wordsOf(one.text),
                   found = wordsOf(quick.transcribe(samplesOf(one), options).at(0)->text.get());
        EXPECT_EQ(found.size(), expected.size()) << one.file.filename();
        words += std::ssize(expected);
        for (std::size_t i = 0; i < std::min(expected.size(), found.size()); ++i)
            lost += found[i] != expected[i];
    }
    EXPECT_LE(lost, words / 100);
}

TEST(RecordingsTest, TimesWordsAccurately) {
    DecodingOptions withWords = options;
    withWords.wordTimestamps = true;
    for (const Recording& one : recordings()) {
        SCOPED_TRACE(one.file.filename());
        const auto results = engine().transcribe(samplesOf(one), withWords);
        EXPECT_EQ(results.at(0)->text.get(), one.text);
        if (one.text.empty()) continue;
        const auto found = results[0]->segments.get();
        ASSERT_EQ(found.size(), one.spoken.size());
        for (std::size_t i = 0; i < found.size(); ++i) {
            std::string text;
            float earliestStart = one.spoken[i].start - 0.3f;
            for (const WordTiming& word : *found[i].words) {
                text += word.word;
                EXPECT_GE(word.start, earliestStart);
                EXPECT_GE(word.end, word.start);
                earliestStart = word.start;
            }
            EXPECT_EQ(text, found[i].text);
            EXPECT_NEAR(found[i].words->back().end, one.spoken[i].end, 0.3);
        }
    }
}

TEST(RecordingsTest, CutsLongRecordingsAtSilences) {
    const Recording& longOne = recording("en-long.wav");
    DecodingOptions chunked = options;
    chunked.chunkingStrategy = ChunkingStrategy::vad;
    const auto results = engine().transcribe(samplesOf(longOne), chunked);
    EXPECT_GT(results.size(), 1u);
    EXPECT_GE(countRecognisedSentences(results, longOne) + 2, longOne.spoken.size()) << "two may be wrong";
}

TEST(RecordingsTest, TranscribesFiles) {
    std::vector<Path> files;
    for (const Recording& one : recordings()) files.push_back(one.file);
    const auto whole = engine().transcribeFilesWithOutcomes(files, std::nullopt, options);
    for (std::size_t i = 0; i < files.size(); ++i) expectUsualResult(whole.at(i).get(), recordings()[i]);

    const AudioInputOptions piecewise{.audioLoadingMode =
                                          AudioInputOptions::Incremental{.chunkDurationSeconds = 10}};
    expectUsualResult(engine().transcribeFile(recording("pl-call.wav").file, piecewise, options),
                      recording("pl-call.wav"));
    const Recording& longOne = recording("en-long.wav");
    const auto results = engine().transcribeFile(longOne.file, piecewise, options);
    EXPECT_GE(countRecognisedSentences(results, longOne) + 2, longOne.spoken.size()) << "two may be wrong";
}

TEST(RecordingsTest, DetectsTheLanguage) {
    for (const char* name : {"en-call.wav", "pl-call.wav"}) {
        const auto detected = engine().detectLanguageOfFile(recording(name).file);
        EXPECT_EQ(detected.language, recording(name).language);
        const double logProbability = detected.langProbs.at(detected.language);
        EXPECT_GT(logProbability, std::log(0.5));
    }
}

TEST(RecordingsTest, ReportsProgressAndResetsIt) {
    const platform::Progress progress = engine().progress(); // later work gets another one
    std::vector<double> fractions;
    engine().transcribe(samplesOf(recording("en-long.wav")), options, {},
                        [&](const auto&) { fractions.push_back(progress.fractionCompleted()); });
    EXPECT_TRUE(progress.isFinished());
    EXPECT_TRUE(std::is_sorted(fractions.begin(), fractions.end()));
    EXPECT_TRUE(
        std::any_of(fractions.begin(), fractions.end(), [](double now) { return now > 0.3 && now < 0.9; }));
    EXPECT_EQ(engine().progress().fractionCompleted(), 0);
}

TEST(RecordingsTest, ResetsProgressAfterSilenceAndFailure) {
    const TranscriptionResults nothing = engine().transcribe(std::span<const float>(), options);
    EXPECT_EQ(nothing.at(0)->text.get(), "");
    EXPECT_EQ(engine().progress().totalUnits(), 0);

    struct BrokenExtractor : FeatureExtractor {
        std::optional<FeatureExtractorOutputType>
        logMelSpectrogram(const AudioProcessorOutputType&) override {
            return std::nullopt;
        }
    };
    Auralex broken({.modelFolder = speechMini, .featureExtractor = std::make_shared<BrokenExtractor>()});
    EXPECT_THROW(broken.transcribe(samplesOf(recording("en-call.wav")), options), WhisperError);
    EXPECT_EQ(broken.progress().totalUnits(), 0);
}
