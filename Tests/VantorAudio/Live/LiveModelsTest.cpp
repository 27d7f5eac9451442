#include "Platform/Tasks/Task.h"
#include "Tests/Support/Failure.h"
#include "Tests/Support/FolderContents.h"
#include "Tests/VantorAudio/ConstantNetwork.h"
#include "Tests/VantorAudio/ModelHub/HubTest.h"
#include "Tests/VantorAudio/SoundBuffer.h"
#include "Tests/VantorAudio/TrainedSpeech.h"
#include "VantorAudio/Live/SlidingWindowAsrSession.h"
#include "VantorAudio/ModelHub/ModelHub.h"
#include "VantorAudio/Recognition/AsrModelsError.h"
#include "VantorAudio/UnifiedStreaming/UnifiedAsrManager.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

using namespace vantor;
using platform::Path;
using testing::HasSubstr;
namespace files = platform::files;

namespace {

using Contents = std::map<std::string, std::string>;
using Port = ConstantNetwork::Port;
constexpr bool integer = true; // for `Port::isInteger`

/// The models of a live recogniser, which recognise the same word in every frame.
class Release {
public:
    /// `misfit` names an input that is longer by one than it should be.
    Release(const StreamingModelVariant& variant, const std::string& word, const std::string& misfit = "")
        : misfit_(misfit) {
        if (variant.eouChunkSize)
            addEouModels(*variant.eouChunkSize, word);
        else if (variant.nemotronChunkSize)
            addNemotronModels(word);
        else
            addUnifiedModels(variant.unifiedConfig, word);
    }

    Contents files;

private:
    void addEouModels(StreamingChunkSize chunkSize, const std::string& word) {
        const StreamingChunkGeometry size = geometry(chunkSize);
        add("streaming_encoder.mlmodelc", {.inputs = {{"audio_signal", {1, 128, size.melFrames}},
                                                      {"audio_length", {1}, integer},
                                                      {"pre_cache", {1, 128, size.preCacheSize}},
                                                      {"cache_last_channel", {17, 1, 70, 512}},
                                                      {"cache_last_time", {17, 1, 512, 8}},
                                                      {"cache_last_channel_len", {1}, integer}},
                                           .outputs = {{"encoded_output", {1, 512, size.validOutputLen}}}});
        addDecoder("decoder.mlmodelc", "joint_decision.mlmodelc", /*layers=*/1, /*encoderWidth=*/512);
        files["vocab.json"] = R"({"1": "▁)" + word + R"("})";
    }
    void addNemotronModels(const std::string& word) {
        add("encoder/encoder_int8.mlmodelc", {.inputs = {{"mel", {1, 128, 65}},
                                                         {"mel_length", {1}, integer},
                                                         {"cache_channel", {1, 2}},
                                                         {"cache_time", {1, 3}},
                                                         {"cache_len", {1}, integer}},
                                              .outputs = {{"encoded", {1, 8, 7}}}});
        add("decoder.mlmodelc",
            {.inputs = {{"token", {1, 1}, integer},
                        {"token_length", {1}, integer},
                        {"h_in", {2, 1, 640}},
                        {"c_in", {2, 1, 640}}},
             .outputs = {{"decoder_out", {1, 640, 1}}, {"h_out", {2, 1, 640}}, {"c_out", {2, 1, 640}}}});
        add("decoder_joint.mlmodelc",
            {.inputs = {{"token", {1, 1}, integer},
                        {"token_length", {1}, integer},
                        {"h_in", {2, 1, 640}},
                        {"c_in", {2, 1, 640}},
                        {"encoder", {1, 8, 1}}},
             .outputs = {{"logits", {1, 1, 1, 1025}}, {"h_out", {2, 1, 640}}, {"c_out", {2, 1, 640}}}});
        add("joint.mlmodelc", {.inputs = {{"encoder", {1, 8, 1}}, {"decoder", {1, 640, 1}}},
                               .outputs = {{"logits", {1, 1, 1, 1025}}}});
        files["preprocessor.mlmodelc/coremldata.bin"] = "not used, but published";
        files["metadata.json"] = R"({"chunk_ms": 560, "chunk_mel_frames": 56, "total_mel_frames": 65,
                                     "cache_channel_shape": [1, 2], "cache_time_shape": [1, 3]})";
        files["tokenizer.json"] = R"({"0": "▁)" + word + R"("})";
    }
    void addUnifiedModels(const std::optional<UnifiedConfig>& liveConfig, const std::string& word) {
        const UnifiedModelFamily family;
        const bool isOffline = !liveConfig;
        const UnifiedConfig config = liveConfig.value_or(UnifiedConfig());
        const std::int64_t windowSamples = isOffline ? 15 * 16'000 : config.windowSamples(),
                           melFrames = windowSamples / 160 + 1; // one per 10 ms, the first at 0
        constexpr auto precision = UnifiedEncoderPrecision::int8;
        add(isOffline ? family.offlineEncoderFile(precision)
                      : family.streamingEncoderFile(precision, config.contextSuffix()),
            {.inputs = {{"mel", {1, 128, melFrames}}, {"mel_length", {1}, integer}},
             .outputs = {{"encoder", {1, 8, 20}}, {"encoder_length", {1}, integer, /*values=*/{20}}}});
        addDecoder(family.decoderFile(), family.jointDecisionFile(), /*layers=*/2, /*encoderWidth=*/8);
        files["vocab.json"] = R"({"1": "▁)" + word + R"("})";
        files["metadata.json"] = "{}";
    }

    void add(const std::string& name, ConstantNetwork network) {
        for (Port& input : network.inputs)
            if (input.name == misfit_) ++input.shape.back(); // gives this input the wrong size
        files.merge(network.contents(name));
    }
    void addDecoder(const std::string& decoder, const std::string& joint, int layers, int encoderWidth) {
        const platform::MLMultiArray::Shape state{layers, 1, 640};
        add(decoder, {.inputs = {{"targets", {1, 1}, integer},
                                 {"target_length", {1}, integer},
                                 {"h_in", state},
                                 {"c_in", state}},
                      .outputs = {{"decoder", {1, 640, 1}}, {"h_out", state}, {"c_out", state}}});
        add(joint, {.inputs = {{"encoder_step", {1, encoderWidth, 1}}, {"decoder_step", {1, 640, 1}}},
                    .outputs = {{"token_id", {1, 1, 1}, integer}}});
    }

    const std::string misfit_;
};

struct Case {
    const char* variant;
    std::vector<std::string> inputs; ///< whose shapes are checked
};
const std::vector<Case> cases{
    {"parakeet-eou-320ms",
     {"audio_signal", "pre_cache", "cache_last_time", "targets", "h_in", "encoder_step"}},
    {"nemotron-560ms", {"mel", "cache_channel", "cache_time", "h_in", "encoder", "decoder"}},
    {"parakeet-unified-640ms", {"mel", "h_in", "encoder_step", "decoder_step"}},
    {"parakeet-unified-offline-15s", {"mel", "h_in", "encoder_step"}}};

const auto twoSeconds = std::vector<float>(2 * 16000);

/// Returns the first of the words that the recogniser hears. They are all the same.
std::string heardWord(StreamingAsrManager& recognizer) {
    recognizer.appendAudio(bufferOf(twoSeconds));
    const std::string text = recognizer.finish();
    recognizer.reset();
    return text.substr(0, text.find(' '));
}

} // namespace

class LiveModels : public HubTest {
protected:
    /// From now on, models are kept in this folder.
    void useRoot(const std::string& name) { dataHome_.emplace("XDG_DATA_HOME", (root / name).string()); }

    void publish(Repo repo, const Contents& models) {
        const RepoInfo& info = repoInfo(repo);
        Contents published;
        for (const auto& [name, content] : models)
            published[(info.subPath ? *info.subPath + "/" : "") + name] = content;
        const std::string commit = fmt::format("{:040}", ++commits_);
        server.add(info.remotePath, published, commit, info.revision);
    }
    /// From now on the hub accepts connections, but never answers: it stalls even before the status line.
    void stallHub() {
        server.hub.interceptAnswers(
            [](const auto&, auto& answer) { answer = {.stallAfter = 0, .sendsNothing = true}; });
    }

private:
    std::optional<test::ScopedEnvironment> dataHome_;
    int commits_ = 0;
};

TEST_F(LiveModels, WrongSizesAreRejectedAndOldModelsKept) {
    for (const auto& [name, inputs] : cases) {
        SCOPED_TRACE(name);
        const StreamingModelVariant& variant = *StreamingModelVariant::of(name);
        const auto recognizer = variant.createManager();
        useRoot(name);
        publish(variant.repo, Release(variant, "old").files);
        recognizer->loadModels();
        EXPECT_EQ(heardWord(*recognizer), "old");
        for (const std::string& input : inputs) {
            useRoot(name + input);
            publish(variant.repo, Release(variant, "bad", /*misfit=*/input).files);
            EXPECT_THAT(test::failure<AsrModelsError>([&] { recognizer->loadModels(); }),
                        HasSubstr(".mlmodelc has no input " + input + " of shape ["));
            EXPECT_EQ(heardWord(*recognizer), "old") << input;
        }
        publish(variant.repo, Release(variant, "new").files);
        recognizer->loadModels();
        EXPECT_EQ(heardWord(*recognizer), "new");
    }
}

TEST_F(LiveModels, AreRepairedWhicheverFileIsDamaged) {
    useRoot("data");
    const StreamingModelVariant& variant = *StreamingModelVariant::of("nemotron-560ms");
    const auto recognizer = variant.createManager();
    const Release release(variant, "word");
    publish(variant.repo, release.files);
    recognizer->loadModels();
    for (const auto& [name, content] : release.files) {
        files::write(MLModelConfigurationUtils::defaultModelsDirectory(variant.repo) / name,
                     content.substr(0, content.size() / 2));
        EXPECT_NO_THROW(recognizer->loadModels()) << name;
    }
    const Path folder = MLModelConfigurationUtils::defaultModelsDirectory(variant.repo);
    files::remove(folder / "metadata.json");
    EXPECT_NO_THROW(variant.createManager()->loadModels());
    // This network only combines two others. If it's missing, nothing is downloaded.
    files::remove(folder / "decoder_joint.mlmodelc");
    ModelHub::setOfflineMode(true);
    EXPECT_NO_THROW(recognizer->loadModels());
    ModelHub::setOfflineMode(false);
}

TEST_F(LiveModels, DownloadsDoNotBlockRecognition) {
    for (const auto& [name, inputs] : cases) {
        SCOPED_TRACE(name);
        const StreamingModelVariant& variant = *StreamingModelVariant::of(name);
        const auto recognizer = variant.createManager();
        useRoot(name);
        server.hub.interceptAnswers({});
        publish(variant.repo, Release(variant, "old").files);
        recognizer->loadModels();
        useRoot(std::string(name) + "-other"); // without models, so they must be downloaded
        stallHub();
        const std::size_t requestsBefore = server.hub.requests().size();
        const platform::Task<> loading([&] { recognizer->loadModels(); });
        ASSERT_TRUE(server.hub.waitForRequests(requestsBefore + 1));
        EXPECT_EQ(heardWord(*recognizer), "old");
        EXPECT_FALSE(loading.isFinished());
        recognizer->cleanup();
        EXPECT_THROW(loading.value(), platform::CancellationError);
        recognizer->appendAudio(bufferOf(twoSeconds));
        EXPECT_THROW(recognizer->finish(), std::exception) << "the cleanup removes the models";
    }
    const std::size_t requestsBefore = server.hub.requests().size();
    SlidingWindowAsrManager recognizer({});
    const platform::Task<> loading([&] { recognizer.loadModels(); });
    ASSERT_TRUE(server.hub.waitForRequests(requestsBefore + 1));
    recognizer.cleanup();
    EXPECT_THROW(loading.value(), platform::CancellationError);
}

TEST_F(LiveModels, SourcesDoNotBlockEachOther) {
    useRoot("data");
    stallHub();
    SlidingWindowAsrSession session;
    // For the microphone, two recognisers wait for their models.
    const platform::Task<> creatingEngine([&] {
        session.createEngine(*StreamingModelVariant::of("parakeet-eou-320ms"), AudioSource::microphone);
    });
    ASSERT_TRUE(server.hub.waitForRequests(1));
    const platform::Task<> creatingStream([&] { session.createStream(AudioSource::microphone, {}); });
    ASSERT_TRUE(server.hub.waitForRequests(2));
    session.loadModels(trainedSpeech::models());
    const auto system = session.createStream(AudioSource::system, {});
    system->streamAudio(bufferOf(trainedSpeech::recording("en-four.wav")));
    EXPECT_EQ(system->finish(), trainedSpeech::spoken("en-four.wav"));

    session.cleanup();
    for (const auto& task : {creatingEngine, creatingStream})
        EXPECT_THROW(task.value(), platform::CancellationError);
    EXPECT_EQ(session.getEngine(AudioSource::microphone), nullptr);
    EXPECT_TRUE(session.activeStreams().empty());
    // The session can be used again.
    server.hub.interceptAnswers({});
    const StreamingModelVariant& variant = *StreamingModelVariant::of("parakeet-eou-320ms");
    publish(variant.repo, Release(variant, "word").files);
    EXPECT_EQ(heardWord(*session.createEngine(variant, AudioSource::microphone)), "word");
}

TEST_F(LiveModels, RecogniseWordsWithNetworksOfAnotherKind) {
    const UnifiedModelFamily family;
    Contents models;
    for (const auto& [name, source] :
         {std::pair(family.offlineEncoderFile(UnifiedEncoderPrecision::int8), "Encoder.mlmodelc"),
          {family.decoderFile(), "Decoder.mlmodelc"},
          {family.jointDecisionFile(), "JointDecision.mlmodelc"}})
        models.merge(test::contentsOf(trainedSpeech::folder() / "parakeet-tdt-0.6b-v2" / source, name + "/"));
    models["vocab.json"] =
        files::read(trainedSpeech::folder() / "parakeet-tdt-0.6b-v2" / "parakeet_vocab.json");
    models["metadata.json"] = "{}";
    publish(Repo::parakeetUnified, models);
    // These networks were trained on other features, and to skip frames. So only a part of the text is right.
    UnifiedAsrManager recognizer;
    recognizer.loadModels(root.path());
    EXPECT_THAT(recognizer.transcribe(trainedSpeech::recording("en-four.wav")), HasSubstr("the plan"));
}
