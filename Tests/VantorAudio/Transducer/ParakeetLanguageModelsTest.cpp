#include "VantorAudio/Transducer/ParakeetLanguageModels.h"
#include "Tests/Support/Failure.h"
#include "Tests/VantorAudio/ModelHub/HubTest.h"
#include "VantorAudio/ModelHub/ModelHub.h"
#include "VantorAudio/Recognition/AsrModelsError.h"

#include <gmock/gmock.h>

using namespace vantor;
using testing::HasSubstr;
namespace files = platform::files;

namespace {

/// A made-up language in the repository of the Japanese models, whose files are always required as well.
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
    std::map<std::string, std::string> contents{{"vocab.json", R"({"0": "a", "x": "b", "+2": "c"})"}};

    ParakeetLanguageModelsTest() {
        for (const char* name : {"Preprocessor", "Encoder", "EncoderFp32", "Decoderv2", "Jointerv2"}) {
            const std::string model = std::string(name) + ".mlmodelc/";
            contents[model + "coremldata.bin"] = "x";
            contents[model + "model.mil"] =
                "program(1.3)\n[buildInfo = dict<string, string>({})]\n{\nfunc main<ios17>(tensor<fp32, [1]> "
                "x) {\ntensor<fp32, [1]> y = relu(x = x)[name = string(\"y\")];\n} -> (y);\n}\n";
        }
        server.add(repository, contents);
    }
};

TEST_F(ParakeetLanguageModelsTest, DownloadsTheRequestedEncoders) {
    EXPECT_FALSE(ParakeetLanguageModels::modelsExist(config, folder));
    const ParakeetLanguageModels models = ParakeetLanguageModels::downloadAndLoad(config, {}, folder);
    EXPECT_EQ(models.vocabulary, (TokenPieces{{0, "a"}, {2, "c"}}));
    EXPECT_EQ(models.blankId, 3);
    EXPECT_TRUE(models.joint);
    EXPECT_TRUE(logged("Loaded preprocessor, encoder (int8), decoder, and joint"));
    EXPECT_FALSE(files::exists(folder / "EncoderFp32.mlmodelc"));
    EXPECT_TRUE(ParakeetLanguageModels::modelsExist(config, folder));

    // The presence of one encoder says nothing about the other.
    ParakeetLanguageModels::download(config, {}, folder, true);
    EXPECT_TRUE(files::exists(folder / "EncoderFp32.mlmodelc"));
    const std::size_t asked = server.hub.requests().size();
    ParakeetLanguageModels::download(config, {}, folder, true);
    EXPECT_EQ(server.hub.requests().size(), asked);
    files::remove(folder / "Encoder.mlmodelc");
    EXPECT_TRUE(ParakeetLanguageModels::modelsExist(config, folder));
}

TEST_F(ParakeetLanguageModelsTest, KeepsTheOldReleaseIfTheNewOneIsInvalid) {
    const platform::Path present = ParakeetLanguageModels::download(config, {}, folder);
    contents["vocab.json"] = "{";
    server.add(repository, contents, std::string(40, 'b'));
    EXPECT_EQ(ParakeetLanguageModels::download(config, {}, folder, false, true), present);
}

TEST_F(ParakeetLanguageModelsTest, AcceptsOnlyTheRepositorysFolder) {
    const platform::Path documents = root / "documents";
    files::createFolder(documents);
    files::write(documents / "letter.txt", "mine");
    EXPECT_THAT(failure([&] { ParakeetLanguageModels::download(config, {}, documents, false, true); }),
                HasSubstr("must be named parakeet-ja"));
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
