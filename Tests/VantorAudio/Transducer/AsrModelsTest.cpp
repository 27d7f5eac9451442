#include "VantorAudio/Transducer/AsrModels.h"
#include "Platform/Tasks/Cancellation.h"
#include "Tests/Support/Failure.h"
#include "Tests/Support/FolderContents.h"
#include "Tests/Support/Resources.h"
#include "Tests/VantorAudio/ConstantNetwork.h"
#include "Tests/VantorAudio/ModelHub/HubTest.h"
#include "VantorAudio/ModelHub/ModelHub.h"
#include "VantorAudio/Recognition/AsrModelsError.h"
#include "VantorAudio/Transducer/AsrManager.h"

#include <gmock/gmock.h>

using namespace vantor;
using platform::Path;
using testing::ElementsAre;
namespace files = platform::files;

namespace {

constexpr auto repository = "VantorInference/parakeet-tdt-0.6b-v2-coreml";
constexpr auto folderName = "parakeet-tdt-0.6b-v2";

Path original() { return test::resources() / "tdt-mini" / folderName; }

std::map<std::string, std::string> hubFiles() { return test::contentsOf(original()); }

/// Returns the files of a network with these inputs.
std::map<std::string, std::string> networkWith(const std::vector<ConstantNetwork::Port>& inputs,
                                               const std::string& name) {
    return ConstantNetwork{.inputs = inputs, .outputs = {{"result", {1}}}}.contents(name);
}

constexpr auto failure = test::failure<AsrModelsError>;

} // namespace

class AsrModelsTest : public HubTest {
protected:
    const AsrModels::Options v2{.version = AsrModelVersion::v2};
    const Path folder = root / folderName;

    void install() { files::copy(original(), folder); }
};

TEST_F(AsrModelsTest, DownloadsModelsAndTranscribes) {
    server.add(repository, hubFiles());
    EXPECT_FALSE(AsrModels::modelsExist(folder));
    const AsrManager recognizer({}, AsrModels::downloadAndLoad(v2, folder));
    TdtDecoderState state(recognizer.decoderLayerCount());
    EXPECT_EQ(recognizer.transcribe(test::resources() / "tdt-mini/speech/en-meeting.wav", state).text,
              "The meeting starts at eleven.");
    EXPECT_TRUE(AsrModels::modelsExist(folder));

    const std::size_t requestsBefore = server.hub.requests().size(), transfersBefore = transfers();
    EXPECT_EQ(AsrModels::download(v2, folder), folder);
    EXPECT_TRUE(logged("ASR models already present at: " + folder.string()));
    EXPECT_EQ(server.hub.requests().size(), requestsBefore);

    // A missing or damaged file is downloaded again.
    files::remove(folder / "parakeet_vocab.json");
    EXPECT_FALSE(AsrModels::modelsExist(folder));
    EXPECT_EQ(AsrModels::load(v2, folder).vocabulary.size(), 1024u);
    files::write(folder / "parakeet_vocab.json", "{");
    EXPECT_EQ(AsrModels::load(v2, folder).vocabulary.size(), 1024u);
    EXPECT_EQ(transfers(), transfersBefore + 2);
}

TEST_F(AsrModelsTest, ForcedDownloadLeavesOtherFoldersAlone) {
    server.add(repository, hubFiles());
    install();
    // `documents` isn't named after the repository, so the models get a folder beside it.
    const Path documents = root / "documents";
    files::createFolder(documents);
    files::write(documents / "letter.txt", "mine");
    files::write(folder / "Encoder.mlmodelc/model.mil", "damaged");
    const Path downloaded = AsrModels::download(v2, documents, /*force=*/true);
    EXPECT_EQ(transfers(), hubFiles().size());
    EXPECT_EQ(AsrModels::download(v2, documents), downloaded);
    EXPECT_EQ(files::read(documents / "letter.txt"), "mine");
    EXPECT_EQ(files::read(downloaded / "Encoder.mlmodelc/model.mil"),
              hubFiles().at("Encoder.mlmodelc/model.mil"));
}

TEST_F(AsrModelsTest, LoadsALocalFolderOfAnyName) {
    const Path local = root / "any name";
    const auto load = [&] { return AsrModels::loadLocal(local, v2); };
    EXPECT_THAT(failure(load), testing::StartsWith("ASR model 'parakeet_vocab.json' not found at: "));
    files::copy(original(), local);
    EXPECT_FALSE(load().ctcHead);
    EXPECT_TRUE(load().encoderLadder.empty()) << "there are no encoders for shorter sound";
    files::createFolder(local / "CtcHead.mlmodelc"); // optional, but must not be empty
    EXPECT_THROW(load(), platform::MLModelError);
}

TEST_F(AsrModelsTest, RejectsALocalFolderWithAnUnsuitableNetwork) {
    const auto failureWith = [&](const std::string& name, const std::map<std::string, std::string>& network) {
        files::remove(folder);
        install();
        files::remove(folder / name);
        if (!network.empty()) files::createFolder(folder / name);
        for (const auto& [file, content] : network) files::write(folder / file, content);
        return failure([&] { AsrModels::loadLocal(folder, v2); });
    };
    EXPECT_THAT(failureWith("JointDecision.mlmodelc", {}),
                testing::StartsWith("ASR model 'JointDecision.mlmodelc' not found at: "));
    EXPECT_EQ(
        failureWith("JointDecision.mlmodelc", networkWith({{"other", {1}}}, "JointDecision.mlmodelc")),
        "Failed to load ASR models: JointDecision.mlmodelc has no input encoder_step of shape [1, 1024, 1]");
    EXPECT_EQ(failureWith("Encoder.mlmodelc", networkWith({{"mel", {1, 80, 1501}}}, "Encoder.mlmodelc")),
              "Failed to load ASR models: Encoder.mlmodelc has no input mel of shape [1, 128, 1501]");
}

TEST_F(AsrModelsTest, RejectsALocalFolderWithAnInvalidVocabulary) {
    install();
    const std::string format = "Failed to load ASR models: Vocabulary file has unexpected format",
                      syntax = "Failed to load ASR models: Vocabulary parsing failed",
                      gap = "Failed to load ASR models: Local vocabulary must contain every token before the "
                            "blank ID";
    for (const auto& [content, error] :
         std::vector<std::pair<std::string, std::string>>{{R"("text")", format},
                                                          {R"(["a", 1])", format},
                                                          {R"({"0": 1})", format},
                                                          {"{", syntax},
                                                          {R"(["a"])", gap},
                                                          {R"({"0": "a"})", gap}}) {
        files::write(folder / "parakeet_vocab.json", content);
        EXPECT_EQ(failure([&] { AsrModels::loadLocal(folder, v2); }), error) << content;
    }
}

TEST_F(AsrModelsTest, LoadsEncodersForShorterSound) {
    install();
    std::string program = files::read(folder / "Encoder.mlmodelc/model.mil");
    program.resize(program.rfind('}')); // more functions follow
    // Together, these encoders are called a ladder. Each is a function whose name tells its length. The last
    // two functions are something else.
    for (const auto& [name, frames] :
         std::vector<std::pair<std::string, std::string>>{{"enc_10000ms", "1001"},
                                                          {"enc_15000ms", "1501"},
                                                          {"enc_5000ms", "501"},
                                                          {"enc_ms", "9"},
                                                          {"other", "9"}})
        program += "func " + name + "<ios17>(tensor<fp32, [1, 128, " + frames + "]> mel) {\n" +
                   "tensor<fp32, [1, 128, " + frames +
                   "]> encoder = relu(x = mel)[name = string(\"encoder\")];\n} -> (encoder);\n";
    files::write(folder / "Encoder.mlmodelc/model.mil", program + "}\n");
    const AsrModels models = AsrModels::load(v2, folder);
    std::vector<std::pair<double, int>> secondsAndFrames;
    for (const EncoderLadderFunction& encoder : models.encoderLadder)
        secondsAndFrames.emplace_back(encoder.seconds, encoder.melFrames);
    EXPECT_THAT(secondsAndFrames,
                ElementsAre(std::pair(5.0, 501), std::pair(10.0, 1001), std::pair(15.0, 1501)));
    EXPECT_TRUE(logged("Encoder ladder: 5.0 s, 10.0 s, 15.0 s"));
}

TEST_F(AsrModelsTest, FusedModelLoadsItsCtcHeadFromAnotherRepository) {
    std::map<std::string, std::string> models{{"parakeet_vocab.json", R"(["a"])"}};
    models.merge(networkWith({{"audio_signal", {1, 240'000}}}, "Preprocessor.mlmodelc"));
    models.merge(networkWith({{"h_in", {1, 1, 640}}}, "Decoder.mlmodelc"));
    models.merge(networkWith({{"encoder_step", {1, 512, 1}}, {"decoder_step", {1, 640, 1}}},
                             "JointDecision.mlmodelc"));
    server.add("VantorInference/parakeet-tdt-ctc-110m-coreml", models);
    const AsrModels::Options options{.version = AsrModelVersion::tdtCtc110m};
    const Path fused = root / "parakeet-tdt-ctc-110m";
    EXPECT_FALSE(AsrModels::load(options, fused).ctcHead) << "the other repository doesn't exist yet";
    EXPECT_TRUE(logged("CTC head model not available: "));

    // Now the other repository exists, and only the head is downloaded from there.
    std::map<std::string, std::string> ctcModels = networkWith({{"x", {1}}}, "CtcHead.mlmodelc");
    ctcModels.merge(networkWith({{"x", {1}}}, "AudioEncoder.mlmodelc"));
    server.add("VantorInference/parakeet-ctc-110m-coreml", ctcModels);
    const AsrModels loaded = AsrModels::load(options, fused);
    EXPECT_TRUE(loaded.ctcHead);
    EXPECT_FALSE(loaded.encoder) << "the preprocessor includes it";
    EXPECT_TRUE(files::exists(root / "parakeet-ctc-110m-coreml/CtcHead.mlmodelc"));
    EXPECT_FALSE(files::exists(root / "parakeet-ctc-110m-coreml/AudioEncoder.mlmodelc"));

    // A cancelled call doesn't return models without the head.
    files::remove(root / "parakeet-ctc-110m-coreml");
    const platform::Cancellation cancellation;
    const platform::CancellationScope scope(cancellation);
    server.hub.interceptAnswers([&](const auto&, auto&) { cancellation.cancel(); });
    EXPECT_THROW(AsrModels::load(options, fused), platform::CancellationError);
}

TEST_F(AsrModelsTest, ModelIsValidIfAllNetworksOpen) {
    const test::ScopedEnvironment data("XDG_DATA_HOME", root.path().string());
    const Path cache = AsrModels::defaultCacheDirectory(AsrModelVersion::v2);
    EXPECT_FALSE(AsrModels::isModelValid(AsrModelVersion::v2));
    EXPECT_TRUE(logged("Model validation failed: model files not found"));
    files::createFolder(cache.parent_path());
    files::copy(original(), cache);
    EXPECT_TRUE(AsrModels::isModelValid(AsrModelVersion::v2));
    files::write(cache / "JointDecision.mlmodelc/model.mil", "damaged");
    EXPECT_FALSE(AsrModels::isModelValid(AsrModelVersion::v2));
    EXPECT_TRUE(logged("Model validation failed: Joint - "));
}

TEST(AsrModelVersion, IsInferredFromTheFolder) {
    using enum AsrModelVersion;
    const struct {
        const char* folder;
        std::optional<AsrModelVersion> version;
    } cases[] = {{"/a/parakeet-tdt-0.6b-v2", v2},
                 {"/a/PARAKEET-TDT-0.6B-V3", v3},
                 {"/parakeet-ja/b/c", tdtJa},
                 {"/parakeet-tdt-0.6b-v2/parakeet-tdt-ctc-110m", tdtCtc110m},
                 {"/parakeet-tdt-ctc-110m/parakeet-tdt-0.6b-v2/", v2},
                 {"/a/models", std::nullopt}};
    for (const auto& c : cases) EXPECT_EQ(AsrModels::inferredVersion(c.folder), c.version) << c.folder;
}

TEST(AsrModels, UseOnlyTheCpuOnBuildServers) {
    // There, this variable is always set, even if only to an empty text.
    const test::ScopedEnvironment buildServer("CI", "");
    EXPECT_EQ(AsrModels::optimizedConfiguration().computeUnits, platform::MLComputeUnits::cpuOnly);
    EXPECT_EQ(AsrModels::defaultConfiguration().computeUnits, platform::MLComputeUnits::cpuAndNeuralEngine)
        << "this configuration ignores the variable";
}
