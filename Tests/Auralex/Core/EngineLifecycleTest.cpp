#include "Auralex/Core/Auralex.h"

#include "Auralex/Audio/FeatureExtractor.h"
#include "Auralex/Text/TextDecoder.h"
#include "Platform/System/Files.h"
#include "Tests/Auralex/Core/FakeEngine.h"
#include "Tests/Auralex/LogRecorder.h"
#include "Tests/Support/ModelHub.h"
#include "Tests/Support/Resources.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>

using namespace auralex;
using tensyl::ModelState;
using testing::ElementsAre;

namespace {

const platform::Path speechMini = test::resources() / "speech-mini";

/// Records the engine's current state, and every state that it enters.
std::shared_ptr<std::vector<ModelState>> record(Auralex& engine) {
    auto states = std::make_shared<std::vector<ModelState>>(1, engine.modelState());
    engine.modelStateCallback.set([states](ModelState previous, ModelState now) {
        EXPECT_EQ(previous, states->back());
        states->push_back(now);
    });
    return states;
}

} // namespace

TEST(EngineLifecycleTest, PrewarmsLoadsAndUnloads) {
    Auralex engine({.modelFolder = speechMini, .load = false});
    EXPECT_EQ(engine.modelState(), ModelState::unloaded);
    const auto states = record(engine);
    engine.prewarmModels();
    EXPECT_EQ(engine.textDecoder->logitsSize(), std::nullopt) << "no model stays in memory yet";
    const double prewarming = engine.currentTimings().prewarmLoadTime;
    engine.loadModels();
    const TranscriptionTimings timings = engine.currentTimings();
    EXPECT_GT(prewarming, 0);
    EXPECT_GT(timings.modelLoading, prewarming + timings.decoderLoadTime + timings.tokenizerLoadTime)
        << "the total includes the time for prewarming";
    EXPECT_GT(timings.encoderSpecializationTime, 0);
    EXPECT_EQ(engine.textDecoder->tokenizer, engine.tokenizer());
    EXPECT_TRUE(engine.textDecoder->isModelMultilingual);
    EXPECT_EQ(engine.modelVariant(), ModelVariant::base);

    const auto tokenizer = engine.tokenizer();
    engine.unloadModels();
    engine.loadModels();
    EXPECT_EQ(engine.tokenizer(), tokenizer) << "the tokenizer outlives its models";
    EXPECT_THAT(*states, ElementsAre(ModelState::unloaded, ModelState::prewarming, ModelState::prewarmed,
                                     ModelState::loading, ModelState::loaded, ModelState::unloading,
                                     ModelState::unloaded, ModelState::loading, ModelState::loaded));
    engine.clearState();
    EXPECT_EQ(engine.currentTimings(), TranscriptionTimings());
}

TEST(EngineLifecycleTest, ReportsMissingModels) {
    LogRecorder log;
    Auralex engine;
    EXPECT_FALSE(tensyl::Logging::isLoggingEnabled()) << "an engine that isn't verbose silences the process";
    EXPECT_EQ(errorOf([&] { engine.loadModels(); }), "Model folder is not set.");
    EXPECT_EQ(engine.modelState(), ModelState::loading) << "where it was when loading failed";

    const platform::TemporaryFolder folder;
    for (const char* name : {"MelSpectrogram.mlmodelc", "AudioEncoder.mlmodelc"})
        platform::files::copy(speechMini / name, folder.path() / name);
    const std::string missing =
        "Model file not found at " + (folder.path() / "TextDecoder.mlmodelc").string();
    EXPECT_EQ(errorOf([&] { Auralex({.modelFolder = folder.path()}); }), missing);
    EXPECT_EQ(
        errorOf([&] {
            Auralex({.modelFolder = folder.path(), .load = false}).transcribe(std::vector<float>(second));
        }),
        missing)
        << "a transcription loads what isn't loaded";
}

TEST(EngineLifecycleTest, UsesACustomStageWithoutLoadingAModelForIt) {
    struct OwnMel : FeatureExtracting {
        std::optional<std::int64_t> melCount() const override { return 80; }
        std::optional<std::int64_t> windowSamples() const override { return 1000; }
        std::optional<FeatureExtractorOutputType>
        logMelSpectrogram(const AudioProcessorOutputType&) override {
            return {};
        }
    };
    const auto mel = std::make_shared<OwnMel>();
    Auralex engine({.modelFolder = speechMini, .featureExtractor = mel});
    EXPECT_EQ(engine.featureExtractor, mel);
    EXPECT_EQ(engine.modelState(), ModelState::loaded);
    EXPECT_EQ(errorOf([&] { engine.transcribe(std::vector<float>(2 * second, 0.5f)); }), "Mel output is nil");
}

TEST(EngineLifecycleTest, DownloadsAtOnceAndLoadsOnDemand) {
    ::test::ModelHub hub;
    std::map<std::string, std::string> files;
    platform::files::walk(speechMini, [&](const platform::Path& file, const platform::files::Info& info) {
        const std::string name = file.lexically_relative(speechMini).string();
        if (info.isFile &&
            (name.find(".mlmodelc/") != name.npos || name.starts_with("tokenizer") || name == "config.json"))
            files["openai_whisper-mini/" + name] = platform::files::read(file);
        return platform::files::Walk::into;
    });
    hub.add("someone/models", files);
    const platform::TemporaryFolder folder;
    const auto engineFor = [&](const char* model) {
        return std::make_unique<Auralex>(AuralexConfig{.model = model,
                                                       .downloadBase = folder.path(),
                                                       .modelRepo = "someone/models",
                                                       .modelEndpoint = hub.endpoint(),
                                                       .download = true});
    };
    const auto engine = engineFor("mini");
    EXPECT_EQ(engine->modelFolder, folder.path() / "models/someone/models/openai_whisper-mini");
    EXPECT_EQ(engine->modelState(), ModelState::unloaded);
    // The model comes with its own tokenizer, so it doesn't matter that the public one is broken.
    const platform::Path publicTokenizer = folder.path() / "models/openai/whisper-base";
    platform::files::createFolder(publicTokenizer);
    platform::files::write(publicTokenizer / "tokenizer.json", "broken");
    EXPECT_EQ(engine->transcribe(std::vector<float>(2 * second)).size(), 1u);
    EXPECT_EQ(engine->modelState(), ModelState::loaded);
    EXPECT_EQ(errorOf([&] { engineFor("maxi"); }),
              "Model not found. Please check the model or repo name and try again.\nError: "
              "No models found matching \"*maxi/*\" in models/someone/models");
}

TEST(EngineLifecycleTest, ConcurrentTranscriptionsLoadTheModelsOnce) {
    Auralex engine({.modelFolder = speechMini, .load = false});
    std::atomic<int> loads = 0;
    engine.modelStateCallback.set([&](ModelState, ModelState now) { loads += now == ModelState::loading; });
    platform::TaskGroup<> group;
    for (int i = 0; i < 8; ++i)
        group.add([&] { EXPECT_EQ(engine.transcribe(std::vector<float>(2 * second)).size(), 1u); });
    group.results();
    EXPECT_EQ(loads, 1);
}

TEST(EngineLifecycleTest, LogsUnderItsOwnSubsystem) {
    std::set<std::string> subsystems;
    const platform::LogCapture capture([&](const auto& entry) { subsystems.insert(entry.subsystem); });
    Logging::updateLogLevel(Logging::LogLevel::debug);
    Logging::info("of the engine");
    tensyl::Logging::info("of the library below it");
    Logging::updateLogLevel(Logging::LogLevel::none);
    EXPECT_THAT(subsystems, testing::ElementsAre("com.tensyl.auralex", "com.tensyl.tensylcore"));
}
