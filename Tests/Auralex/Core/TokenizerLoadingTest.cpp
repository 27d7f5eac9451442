#include "Auralex/Core/TokenizerLoading.h"

#include "Auralex/Models/WhisperError.h"
#include "Auralex/Models/WhisperTokenizerWrapper.h"
#include "Platform/System/Files.h"
#include "Tests/Support/Environment.h"
#include "Tests/Support/ModelHub.h"
#include "Tests/Support/Resources.h"

#include <gtest/gtest.h>

using namespace auralex;
using namespace auralex::ModelUtilities;
using platform::Path;

namespace {

const Path speechModel = test::resources() / "speech-mini";
constexpr int startToken = 698; // in the small vocabulary of this model

void putTokenizer(const Path& folder) {
    platform::files::createFolder(folder);
    for (const char* name : {"tokenizer.json", "tokenizer_config.json", "config.json"})
        platform::files::copy(speechModel / name, folder / name);
}

} // namespace

TEST(TokenizerLoadingTest, InfersTheVariantFromTheSizes) {
    struct {
        int vocabularySize, encoderWidth;
        ModelVariant variant;
        const char* tokenizer;
    } const cases[] = {
        {51865, 1280, ModelVariant::largev2, "openai/whisper-large-v2"},
        {51865, 640, ModelVariant::base, "openai/whisper-base"},
        {51864, 1280, ModelVariant::baseEn, "openai/whisper-base.en"}, // no English model is so wide
        {51864, 384, ModelVariant::tinyEn, "openai/whisper-tiny.en"},
        {51866, 384, ModelVariant::largev3, "openai/whisper-large-v3"},
        {51872, 1024, ModelVariant::base, "openai/whisper-base"}, // no public vocabulary has this size
    };
    for (const auto& [vocabularySize, encoderWidth, variant, tokenizer] : cases) {
        EXPECT_EQ(detectVariant(vocabularySize, encoderWidth), variant)
            << vocabularySize << " " << encoderWidth;
        EXPECT_EQ(tokenizerNameForVariant(variant), tokenizer);
    }
}

TEST(TokenizerLoadingTest, SearchesTheGivenFolderThenOtherFoldersThenTheHub) {
    test::ModelHub server;
    test::ScopedEnvironment endpoint("HF_ENDPOINT", server.endpoint());
    platform::TemporaryFolder temporary;
    const Path base = temporary.path() / "base", other = temporary.path() / "other";
    const Path localCopy = base / "models" / "openai/whisper-tiny";
    const auto loadedFrom = [&] {
        const auto tokenizer = loadTokenizer(ModelVariant::tiny, base, {temporary.path() / "missing", other});
        EXPECT_EQ(tokenizer->specialTokens().startOfTranscriptToken, startToken);
        return *dynamic_cast<const WhisperTokenizerWrapper&>(*tokenizer).tokenizerFolder();
    };

    putTokenizer(other);
    EXPECT_EQ(loadedFrom(), other);
    putTokenizer(base);
    EXPECT_EQ(loadedFrom(), base);
    EXPECT_TRUE(server.hub.requests().empty());

    platform::files::write(base / "tokenizer.json", "{");
    server.add("openai/whisper-tiny",
               {{"tokenizer.json", platform::files::read(speechModel / "tokenizer.json")},
                {"tokenizer_config.json", platform::files::read(speechModel / "tokenizer_config.json")},
                {"config.json", platform::files::read(speechModel / "config.json")}});
    EXPECT_EQ(loadedFrom(), localCopy) << "if a file is broken, the hub's is downloaded";
    const auto requests = server.hub.requests().size();
    EXPECT_EQ(loadedFrom(), localCopy);
    EXPECT_EQ(server.hub.requests().size(), requests);

    std::string damaged = platform::files::read(localCopy / "tokenizer.json");
    damaged[0] = 'x';
    platform::files::write(localCopy / "tokenizer.json", damaged);
    EXPECT_EQ(loadedFrom(), localCopy) << "a damaged download is repaired";
}

TEST(TokenizerLoadingTest, RejectsTheTokenizerOfAnotherModel) {
    test::ModelHub server;
    test::ScopedEnvironment endpoint("HF_ENDPOINT", server.endpoint());
    const platform::TemporaryFolder temporary;
    const Path wrong = temporary / "wrong", correct = temporary / "correct";
    putTokenizer(wrong);
    // The model has 2216 tokens, from 0 to 2215. Here the last one gets an id that is too great for it.
    std::string larger = platform::files::read(wrong / "tokenizer.json");
    for (std::size_t at; (at = larger.find(": 2215")) != larger.npos;) larger.replace(at, 6, ": 2216");
    platform::files::write(wrong / "tokenizer.json", larger);
    const auto load = [&] {
        return loadTokenizer(ModelVariant::base, wrong, {correct}, /*useBackgroundSession=*/false,
                             /*logitsDim=*/2216);
    };
    try {
        load();
        ADD_FAILURE();
    } catch (const WhisperError& error) {
        EXPECT_EQ(error.kind, WhisperError::Case::tokenizerUnavailable);
        EXPECT_NE(std::string(error.what()).find(wrong.string()), std::string::npos);
    }
    putTokenizer(correct);
    EXPECT_EQ(dynamic_cast<const WhisperTokenizerWrapper&>(*load()).tokenizerFolder(), correct);
    EXPECT_TRUE(server.hub.requests().empty()) << "the hub has no tokenizer for so small a vocabulary";
    EXPECT_THROW(loadTokenizer(ModelVariant::base, correct, {}, /*useBackgroundSession=*/false,
                               /*logitsDim=*/51865),
                 platform::Error)
        << "this tokenizer has only 2216 tokens";
}
