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

#include <gmock/gmock.h>

using namespace vantor;
using platform::Path;
using testing::HasSubstr;
namespace files = platform::files;

namespace {

using Contents = std::map<std::string, std::string>;
using Port = ConstantNetwork::Port;

/// The models of a live recogniser, which recognise the same word in every frame.
class Release {
public:
    /// `misfit` names an input that is longer by one than it should be.
    Release(const StreamingModelVariant& variant, const std::string& word, const std::string& misfit = "")
        : misfit_(misfit) {
        const UnifiedModelFamily family;
        if (variant.eouChunkSize) {
            const StreamingChunkGeometry size = geometry(*variant.eouChunkSize);
            add("streaming_encoder.mlmodelc", {{{"audio_signal", {1, 128, size.melFrames}},
                                                {"audio_length", {1}, true},
                                                {"pre_cache", {1, 128, size.preCacheSize}},
                                                {"cache_last_channel", {17, 1, 70, 512}},
                                                {"cache_last_time", {17, 1, 512, 8}},
                                                {"cache_last_channel_len", {1}, true}},
                                               {{"encoded_output", {1, 512, size.validOutputLen}}}});
            addDecoder("decoder.mlmodelc", "joint_decision.mlmodelc", 1, 512);
            files["vocab.json"] = R"({"1": "▁)" + word + R"("})";
        } else if (variant.nemotronChunkSize) {
            add("encoder/encoder_int8.mlmodelc", {{{"mel", {1, 128, 65}},
                                                   {"mel_length", {1}, true},
                                                   {"cache_channel", {1, 2}},
                                                   {"cache_time", {1, 3}},
                                                   {"cache_len", {1}, true}},
                                                  {{"encoded", {1, 8, 7}}}});
            add("decoder.mlmodelc",
                {{{"token", {1, 1}, true},
                  {"token_length", {1}, true},
                  {"h_in", {2, 1, 640}},
                  {"c_in", {2, 1, 640}}},
                 {{"decoder_out", {1, 640, 1}}, {"h_out", {2, 1, 640}}, {"c_out", {2, 1, 640}}}});
            add("decoder_joint.mlmodelc",
                {{{"token", {1, 1}, true},
                  {"token_length", {1}, true},
                  {"h_in", {2, 1, 640}},
                  {"c_in", {2, 1, 640}},
                  {"encoder", {1, 8, 1}}},
                 {{"logits", {1, 1, 1, 1025}}, {"h_out", {2, 1, 640}}, {"c_out", {2, 1, 640}}}});
            add("joint.mlmodelc",
                {{{"encoder", {1, 8, 1}}, {"decoder", {1, 640, 1}}}, {{"logits", {1, 1, 1, 1025}}}});
            files["preprocessor.mlmodelc/coremldata.bin"] = "not used, but published";
            files["metadata.json"] = R"({"chunk_ms": 560, "chunk_mel_frames": 56, "total_mel_frames": 65,
                                         "cache_channel_shape": [1, 2], "cache_time_shape": [1, 3]})";
            files["tokenizer.json"] = R"({"0": "▁)" + word + R"("})";
        } else {
            const bool isOffline = !variant.unifiedConfig;
            const UnifiedConfig config = variant.unifiedConfig.value_or(UnifiedConfig());
            constexpr auto precision = UnifiedEncoderPrecision::int8;
            add(isOffline ? family.offlineEncoderFile(precision)
                          : family.streamingEncoderFile(precision, config.contextSuffix()),
                {{{"mel", {1, 128, (isOffline ? 240'000 : config.windowSamples()) / 160 + 1}},
                  {"mel_length", {1}, true}},
                 {{"encoder", {1, 8, 20}}, {"encoder_length", {1}, true, {20}}}});
            addDecoder(family.decoderFile(), family.jointDecisionFile(), 2, 8);
            files["vocab.json"] = R"({"1": "▁)" + word + R"("})";
            files["metadata.json"] = "{}";
        }
    }

    Contents files;

private:
    void add(const std::string& name, ConstantNetwork network) {
        for (Port& input : network.inputs)
            if (input.name == misfit_) ++input.shape.back();
        files.merge(network.contents(name));
    }
    void addDecoder(const std::string& decoder, const std::string& joint, int layers, int width) {
        add(decoder, {{{"targets", {1, 1}, true},
                       {"target_length", {1}, true},
                       {"h_in", {layers, 1, 640}},
                       {"c_in", {layers, 1, 640}}},
                      {{"decoder", {1, 640, 1}}, {"h_out", {layers, 1, 640}}, {"c_out", {layers, 1, 640}}}});
        add(joint, {{{"encoder_step", {1, width, 1}}, {"decoder_step", {1, 640, 1}}},
                    {{"token_id", {1, 1, 1}, true}}});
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

std::string recognise(StreamingAsrManager& recognizer) {
    recognizer.appendAudio(bufferOf(std::vector<float>(32000)));
    const std::string text = recognizer.finish();
    recognizer.reset();
    return text.substr(0, text.find(' '));
}

} // namespace

class LiveModels : public HubTest {
protected:
    /// Makes this folder the toolkit's models root.
    void useRoot(const std::string& name) { data_.emplace("XDG_DATA_HOME", (root / name).string()); }

    void publish(Repo repo, const Contents& models, char commit = 'a') {
        const RepoInfo& info = repoInfo(repo);
        Contents published;
        for (const auto& [name, content] : models)
            published[(info.subPath ? *info.subPath + "/" : "") + name] = content;
        server.add(info.remotePath, published, std::string(40, commit), info.revision);
    }
    /// From now on the hub accepts connections, but never answers.
    void stallHub() {
        server.hub.interceptAnswers(
            [](const auto&, auto& answer) { answer = {.stallAfter = 0, .sendsNothing = true}; });
    }

private:
    std::optional<test::ScopedEnvironment> data_;
};

TEST_F(LiveModels, WrongSizesAreRejectedAndOldModelsKept) {
    for (const auto& [name, inputs] : cases) {
        SCOPED_TRACE(name);
        const StreamingModelVariant& variant = *StreamingModelVariant::of(name);
        const auto recognizer = variant.createManager();
        useRoot(name);
        publish(variant.repo, Release(variant, "old").files);
        recognizer->loadModels();
        EXPECT_EQ(recognise(*recognizer), "old");
        char commit = 'b';
        for (const std::string& input : inputs) {
            useRoot(name + input);
            publish(variant.repo, Release(variant, "bad", input).files, commit++);
            EXPECT_THAT(test::failure<AsrModelsError>([&] { recognizer->loadModels(); }),
                        HasSubstr(".mlmodelc has no input " + input + " of shape ["));
            EXPECT_EQ(recognise(*recognizer), "old") << input;
        }
        // A release that fits replaces the present one.
        publish(variant.repo, Release(variant, "new").files, commit);
        recognizer->loadModels();
        EXPECT_EQ(recognise(*recognizer), "new");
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
    // Optional models aren't requested.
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
        useRoot(std::string(name) + "-other");
        stallHub();
        const std::size_t asked = server.hub.requests().size();
        const platform::Task<> loading([&] { recognizer->loadModels(); });
        ASSERT_TRUE(server.hub.waitForRequests(asked + 1));
        EXPECT_EQ(recognise(*recognizer), "old");
        EXPECT_FALSE(loading.isFinished());
        recognizer->cleanup();
        EXPECT_THROW(loading.value(), platform::CancellationError);
        recognizer->appendAudio(bufferOf(std::vector<float>(32000)));
        EXPECT_THROW(recognizer->finish(), std::exception) << "models came after the end";
    }
    const std::size_t asked = server.hub.requests().size();
    SlidingWindowAsrManager recognizer({});
    const platform::Task<> loading([&] { recognizer.loadModels(); });
    ASSERT_TRUE(server.hub.waitForRequests(asked + 1));
    recognizer.cleanup();
    EXPECT_THROW(loading.value(), platform::CancellationError);
}

TEST_F(LiveModels, SourcesDoNotBlockEachOther) {
    useRoot("data");
    stallHub();
    SlidingWindowAsrSession session;
    const platform::Task<> engine([&] {
        session.createEngine(*StreamingModelVariant::of("parakeet-eou-320ms"), AudioSource::microphone);
    });
    ASSERT_TRUE(server.hub.waitForRequests(1));
    const platform::Task<> waiting([&] { session.createStream(AudioSource::microphone, {}); });
    ASSERT_TRUE(server.hub.waitForRequests(2));
    session.loadModels(trainedSpeech::models());
    const auto system = session.createStream(AudioSource::system, {});
    system->streamAudio(bufferOf(trainedSpeech::recording("en-four.wav")));
    EXPECT_EQ(system->finish(), trainedSpeech::spoken("en-four.wav"));

    session.cleanup();
    for (const auto& task : {engine, waiting}) EXPECT_THROW(task.value(), platform::CancellationError);
    EXPECT_EQ(session.getEngine(AudioSource::microphone), nullptr);
    EXPECT_TRUE(session.activeStreams().empty());
    // The session can be used again.
    server.hub.interceptAnswers({});
    const StreamingModelVariant& variant = *StreamingModelVariant::of("parakeet-eou-320ms");
    publish(variant.repo, Release(variant, "word").files);
    EXPECT_EQ(recognise(*session.createEngine(variant, AudioSource::microphone)), "word");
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
    // These networks were trained on other features, and to skip frames.
    UnifiedAsrManager recognizer;
    recognizer.loadModels(root.path());
    EXPECT_THAT(recognizer.transcribe(trainedSpeech::recording("en-four.wav")), HasSubstr("the plan"));
}
