#include "Platform/Json/Json.h"
#include "Tests/Support/Environment.h"
#include "Tests/Support/FolderContents.h"
#include "Tests/Support/Resources.h"
#include "Tests/VantorAudio/ModelHub/HubTest.h"
#include "VantorAudio/EndOfUtterance/StreamingEouAsrManager.h"
#include "VantorAudio/Foundation/AudioConverter.h"
#include "VantorAudio/ModelHub/Repo.h"
#include "VantorAudio/UnifiedStreaming/StreamingUnifiedAsrManager.h"
#include "VantorAudio/UnifiedStreaming/UnifiedAsrManager.h"

#include <gmock/gmock.h>

using namespace vantor;
using platform::Path;
namespace files = platform::files;

/// Networks of another recogniser stand in for those that live ones find on the hub.
class LiveModels : public HubTest {
protected:
    const Path trained = test::resources() / "tdt-mini/parakeet-tdt-0.6b-v2";

    void publish(Repo repo, const std::map<std::string, std::string>& names) {
        const RepoInfo& info = repoInfo(repo);
        const std::string prefix = info.subPath ? *info.subPath + "/" : "";
        std::map<std::string, std::string> contents;
        for (const auto& [name, source] : names) {
            if (files::isFolder(trained / source))
                contents.merge(test::contentsOf(trained / source, prefix + name + "/"));
            else
                contents[prefix + name] = files::read(trained / source);
        }
        server.add(info.remotePath, contents, std::string(40, 'a'), info.revision);
    }
};

TEST_F(LiveModels, ComeFromTheHub) {
    const UnifiedModelFamily family;
    const std::map<std::string, std::string> shared{{family.decoderFile(), "Decoder.mlmodelc"},
                                                    {family.jointDecisionFile(), "JointDecision.mlmodelc"},
                                                    {"vocab.json", "parakeet_vocab.json"},
                                                    {"metadata.json", "parakeet_vocab.json"}};
    auto unified = shared;
    unified[family.offlineEncoderFile(UnifiedEncoderPrecision::int8)] = "Encoder.mlmodelc";
    unified[family.streamingEncoderFile(UnifiedEncoderPrecision::int8, "70_7_1")] = "Encoder.mlmodelc";
    publish(Repo::parakeetUnified, unified);

    UnifiedAsrManager recognizer;
    recognizer.loadModels(root.path());
    // They were trained on other features and to skip frames, so they only hear the clearest words.
    EXPECT_THAT(recognizer.transcribe(
                    AudioConverter().resampleAudioFile(test::resources() / "tdt-mini/speech/en-four.wav")),
                testing::HasSubstr("the plan"));
    StreamingUnifiedAsrManager live({.chunkFrames = 7, .rightFrames = 1});
    live.loadModels(root.path());
    EXPECT_EQ(live.finish(), "");

    publish(Repo::parakeetEou320, {{"streaming_encoder.mlmodelc", "Encoder.mlmodelc"},
                                   {"decoder.mlmodelc", "Decoder.mlmodelc"},
                                   {"joint_decision.mlmodelc", "JointDecision.mlmodelc"},
                                   {"vocab.json", "parakeet_vocab.json"}});
    const test::ScopedEnvironment fused("VANTOR_EOU_FUSED", "1"); // there is none: that is fine
    StreamingEouAsrManager eou({.chunkSize = StreamingChunkSize::ms320});
    eou.loadModels(root.path());
    EXPECT_TRUE(files::exists(root / "parakeet-eou-streaming/320ms/vocab.json"));
    EXPECT_EQ(eou.finish(), "");
}
