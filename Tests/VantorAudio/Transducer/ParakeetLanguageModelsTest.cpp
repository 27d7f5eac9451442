#include "VantorAudio/Transducer/ParakeetLanguageModels.h"
#include "Tests/Support/Failure.h"
#include "Tests/VantorAudio/ConstantNetwork.h"
#include "Tests/VantorAudio/ModelHub/HubTest.h"
#include "VantorAudio/ModelHub/ModelHub.h"
#include "VantorAudio/Recognition/AsrModelsError.h"

#include <gmock/gmock.h>

using namespace vantor;
using testing::HasSubstr;
namespace files = platform::files;

namespace {

/// A made-up language. Its files have the names that are required in the repository of the Japanese models.
const ParakeetLanguageModelConfig config{.blankId = 3,
                                         .repo = Repo::parakeetJa,
                                         .displayName = "Parakeet Test",
                                         .loggerCategory = "ParakeetTest",
                                         .preprocessorFileName = "Preprocessor.mlmodelc",
                                         .encoderFileName = "Encoder.mlmodelc",
                                         .decoderFileName = "Decoderv2.mlmodelc",
                                         .jointFileName = "Jointerv2.mlmodelc",
                                         .hasFp32Encoder = true,
                                         .fp32EncoderFileName = "EncoderFp32.mlmodelc"};

constexpr auto failure = test::failure<AsrModelsError>;

} // namespace

class ParakeetLanguageModelsTest : public HubTest {
protected:
    static constexpr auto repository = "VantorInference/parakeet-0.6b-ja-coreml";
    const platform::Path folder = root / "parakeet-ja";
    /// The second token of the vocabulary has no number, so it is left out.
    std::map<std::string, std::string> contents{{"vocab.json", R"({"0": "a", "x": "b", "+2": "c"})"}};

    ParakeetLanguageModelsTest() {
        const ConstantNetwork network{.inputs = {{"x", {1}}}, .outputs = {{"y", {1}}}};
        for (const char* name : {"Preprocessor", "Encoder", "EncoderFp32", "Decoderv2", "Jointerv2"})
            contents.merge(network.contents(std::string(name) + ".mlmodelc"));
        server.add(repository, contents);
    }
};

TEST_F(ParakeetLanguageModelsTest, DownloadsTheRequestedEncoders) {
    EXPECT_FALSE(ParakeetLanguageModels::modelsExist(config, folder));
    const ParakeetLanguageModels models = ParakeetLanguageModels::downloadAndLoad(config, {}, folder);
    EXPECT_EQ(models.vocabulary, (TokenPieces{{0, "a"}, {2, "c"}}));
    EXPECT_EQ(models.blankId, config.blankId);
    EXPECT_TRUE(models.joint);
    EXPECT_TRUE(logged("Loaded preprocessor, encoder (int8), decoder, and joint"));
    EXPECT_FALSE(files::exists(folder / "EncoderFp32.mlmodelc"));
    EXPECT_TRUE(ParakeetLanguageModels::modelsExist(config, folder));

    const auto downloadBothEncoders = [&] {
        ParakeetLanguageModels::download(config, {}, folder, /*downloadBothEncoders=*/true);
    };
    downloadBothEncoders();
    EXPECT_TRUE(files::exists(folder / "EncoderFp32.mlmodelc"));
    const std::size_t requestsBefore = server.hub.requests().size();
    downloadBothEncoders();
    EXPECT_EQ(server.hub.requests().size(), requestsBefore);
    files::remove(folder / "Encoder.mlmodelc");
    EXPECT_TRUE(ParakeetLanguageModels::modelsExist(config, folder)) << "one of the two encoders is enough";
}

TEST_F(ParakeetLanguageModelsTest, KeepsTheOldReleaseIfTheNewOneIsInvalid) {
    const platform::Path folderOfOldRelease = ParakeetLanguageModels::download(config, {}, folder);
    contents["vocab.json"] = "{";
    server.add(repository, contents, /*commit=*/std::string(40, 'b'));
    const platform::Path folderInUse =
        ParakeetLanguageModels::download(config, {}, folder, /*downloadBothEncoders=*/false, /*force=*/true);
    EXPECT_EQ(folderInUse, folderOfOldRelease);
}

TEST_F(ParakeetLanguageModelsTest, RepairsItsOwnFolderAndRejectsOthers) {
    const platform::Path documents = root / "documents";
    files::createFolder(documents);
    files::write(documents / "letter.txt", "mine");
    const auto downloadToDocuments = [&] {
        ParakeetLanguageModels::download(config, {}, documents, /*downloadBothEncoders=*/false,
                                         /*force=*/true);
    };
    EXPECT_THAT(failure(downloadToDocuments), HasSubstr("must be named parakeet-ja"));
    EXPECT_EQ(files::read(documents / "letter.txt"), "mine");

    ParakeetLanguageModels::download(config, {}, folder);
    for (const char* damaged : {"[1]", "{"}) {
        files::write(folder / "vocab.json", damaged);
        EXPECT_EQ(ParakeetLanguageModels::load(config, folder, {}).vocabulary.size(), 2u) << damaged;
    }
    files::write(folder / "vocab.json", "{");
    ModelHub::setOfflineMode(true);
    EXPECT_THAT(failure([&] { ParakeetLanguageModels::load(config, folder, {}); }),
                HasSubstr("expected array or dictionary format"));
    ModelHub::setOfflineMode(false);
}
