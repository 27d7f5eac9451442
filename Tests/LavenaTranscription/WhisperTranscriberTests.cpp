#include "LavenaTranscription/WhisperTranscriber.h"

#include "LavenaAudio/AudioFileReader.h"
#include "LavenaCore/Settings/ModelLocator.h"
#include "Platform/System/Files.h"
#include "Platform/Tasks/Task.h"
#include "Tests/Support/Environment.h"
#include "Tests/Support/ModelHub.h"
#include "Tests/Support/Resources.h"

#include <gmock/gmock.h>

#include <algorithm>

using namespace lavena;
using Phase = WhisperTranscriber::Phase;
using platform::Path;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;
namespace files = platform::files;

namespace {

const Path speechMini = test::resources() / "speech-mini";

std::vector<float> recording(const std::string& name) {
    return AudioFileReader::samples(speechMini / "speech" / name);
}

Path modelFolder(const Path& base) { return base / "models" / ModelLocator::repo / "openai_whisper-mini"; }

class WhisperTranscriberTests : public testing::Test {
protected:
    WhisperTranscriberTests() {
        files::createFolder(modelFolder(bundle).parent_path());
        std::filesystem::create_directory_symlink(speechMini, modelFolder(bundle));
        settings.model = "mini";
        settings.language = std::nullopt;
        settings.downloadBase = folder / "downloads";
        settings.bundledBase = bundle;
    }

    const platform::TemporaryFolder folder;
    const Path bundle = folder / "bundle";
    WhisperTranscriber::Settings settings;
};

TEST_F(WhisperTranscriberTests, TranscribesSpeechWithWordTimes) {
    settings.vocabularyPrompt = "report, Friday";
    WhisperTranscriber transcriber(settings);
    EXPECT_EQ(transcriber.transcribe(recording("en-report.wav")), "Please finish the report next week.");
    EXPECT_TRUE(transcriber.isReady());

    for (const auto timed :
         {&WhisperTranscriber::transcribeWithRoughTimes, &WhisperTranscriber::transcribeWords}) {
        const auto speech = (transcriber.*timed)(recording("pl-meeting.wav"));
        EXPECT_THAT(speech.text, testing::StartsWith("Spotkanie"));
        ASSERT_THAT(speech.words, Not(IsEmpty()));
        EXPECT_EQ(speech.words[0].text, " Spotkanie");
        EXPECT_NEAR(speech.words[0].start, 0.5, 0.3);
    }
    EXPECT_EQ(transcriber.transcribe(std::vector<float>(40'000)), "");
}

TEST_F(WhisperTranscriberTests, TranscribesUtterancesOfLessThanASecond) {
    WhisperTranscriber transcriber(settings);
    const auto sound = recording("en-call.wav");
    EXPECT_THAT(transcriber.transcribe(std::span(sound).subspan(7000, 14'000)), Not(IsEmpty()));
}

TEST_F(WhisperTranscriberTests, KeepsTheModelUntilAnotherIsChosen) {
    WhisperTranscriber transcriber(settings);
    EXPECT_TRUE(WhisperTranscriber::isDownloaded(settings));
    EXPECT_FALSE(transcriber.isReady());
    std::vector<Phase::Kind> phases;
    const auto note = [&](Phase phase) { phases.push_back(phase.kind); };
    transcriber.prepare(note);
    settings.vocabularyPrompt = "Friday";
    transcriber.update(settings);
    EXPECT_TRUE(transcriber.isReady());
    transcriber.prepare(note);
    EXPECT_THAT(phases, ElementsAre(Phase::Kind::loading, Phase::Kind::ready, Phase::Kind::ready));

    settings.model = "other";
    transcriber.update(settings);
    EXPECT_FALSE(transcriber.isReady());
    EXPECT_FALSE(WhisperTranscriber::isDownloaded(settings));
}

TEST_F(WhisperTranscriberTests, DownloadsAMissingModelAndRepairsADamagedOne) {
    test::ModelHub hub;
    const test::ScopedEnvironment endpoint("HF_ENDPOINT", hub.endpoint());
    std::map<std::string, std::string> contents;
    files::walk(speechMini, [&](const Path& path, const files::Info& info) {
        const std::string name = path.lexically_relative(speechMini);
        if (name == "speech" || name == "reference") return files::Walk::skip;
        if (!info.isFolder) contents["openai_whisper-mini/" + name] = files::read(path);
        return files::Walk::into;
    });
    hub.add(std::string(ModelLocator::repo), contents);
    settings.bundledBase = std::nullopt;

    WhisperTranscriber transcriber(settings);
    std::vector<Phase> phases;
    // The second caller waits for the first.
    const platform::Task<> other([&] { transcriber.prepare(); });
    transcriber.prepare([&](Phase phase) { phases.push_back(phase); });
    other.value();
    EXPECT_EQ(phases.back().kind, Phase::Kind::ready);
    EXPECT_THAT(hub.content.requests(), SizeIs(contents.size()));

    const Path encoder = modelFolder(settings.downloadBase) / "AudioEncoder.mlmodelc" / "model.mil";
    ASSERT_TRUE(files::exists(encoder));
    std::filesystem::remove(encoder);
    ASSERT_TRUE(WhisperTranscriber::isDownloaded(settings)) << "nobody notices before the model is loaded";
    WhisperTranscriber next(settings);
    phases.clear();
    next.prepare([&](Phase phase) { phases.push_back(phase); });
    EXPECT_EQ(phases[0].kind, Phase::Kind::loading);
    EXPECT_EQ(phases[1], (Phase{Phase::Kind::downloading, 0}));
    EXPECT_EQ(phases.back().kind, Phase::Kind::ready);
    EXPECT_EQ(next.transcribe(recording("en-report.wav")), "Please finish the report next week.");
    EXPECT_THAT(hub.content.requests(), SizeIs(contents.size() + 1));

    // The mark of an interrupted download names config.json, which has arrived after all. But a disk error
    // has damaged the encoder, which must be downloaded again.
    files::write(modelFolder(settings.downloadBase) / ".incomplete", "openai_whisper-mini/config.json");
    files::write(encoder, std::string(files::read(encoder).size(), 'x'));
    WhisperTranscriber(settings).prepare();
    EXPECT_THAT(hub.content.requests(), SizeIs(contents.size() + 2));
}

TEST_F(WhisperTranscriberTests, ReportsDownloadProgressInBytes) {
    test::ModelHub hub;
    const test::ScopedEnvironment endpoint("HF_ENDPOINT", hub.endpoint());
    hub.add(std::string(ModelLocator::repo),
            {{"openai_whisper-small/config.json", "{}"},
             {"openai_whisper-small/weight.bin", std::string(2'160'000, 'x')}});
    settings.model = "small";
    std::vector<Phase> phases;
    EXPECT_THROW(WhisperTranscriber(settings).prepare([&](Phase phase) { phases.push_back(phase); }),
                 platform::Error); // it isn't a model
    const auto end = std::ranges::find(phases, Phase::Kind::loading, &Phase::kind);
    ASSERT_GT(end - phases.begin(), 1);
    EXPECT_NEAR((end - 1)->fraction, 0.01, 0.001) << "2.16 of the 216 MB that the real model has";
}

TEST_F(WhisperTranscriberTests, FailedDownloadDoesNotBlockTheNextModel) {
    test::ModelHub hub;
    const test::ScopedEnvironment endpoint("HF_ENDPOINT", hub.endpoint());
    settings.model = "other";
    WhisperTranscriber transcriber(settings);
    EXPECT_THROW(transcriber.transcribe(std::vector<float>(16'000)), platform::Error);
    EXPECT_THROW(transcriber.prepare(), platform::Error);
    settings.model = "mini";
    transcriber.update(settings);
    transcriber.prepare();
    EXPECT_TRUE(transcriber.isReady());
}

} // namespace
