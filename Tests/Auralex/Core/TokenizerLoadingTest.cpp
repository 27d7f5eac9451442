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

void putTokenizer(const Path& folder) {
    platform::files::createFolder(folder);
    for (const char* name : {"tokenizer.json", "tokenizer_config.json", "config.json"})
        platform::files::copy(speechModel / name, folder / name);
}

} // namespace

TEST(TokenizerLoadingTest, InfersTheVariantFromTheSizes) {
    struct {
        int logits, encoder;
        ModelVariant variant;
        const char* tokenizer;
    } const cases[] = {
        {51865, 1280, ModelVariant::largev2, "openai/whisper-large-v2"},
        {51865, 640, ModelVariant::base, "openai/whisper-base"},
        {51864, 1280, ModelVariant::baseEn, "openai/whisper-base.en"},
        {51864, 384, ModelVariant::tinyEn, "openai/whisper-tiny.en"},
        {51866, 384, ModelVariant::largev3, "openai/whisper-large-v3"},
        {51872, 1024, ModelVariant::base, "openai/whisper-base"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(detectVariant(c.logits, c.encoder), c.variant) << c.logits << " " << c.encoder;
        EXPECT_EQ(tokenizerNameForVariant(c.variant), c.tokenizer);
    }
}

TEST(TokenizerLoadingTest, SearchesTheMirrorThenOtherFoldersThenTheHub) {
    test::ModelHub hub;
    test::ScopedEnvironment endpoint("HF_ENDPOINT", hub.endpoint());
    platform::TemporaryFolder temporary;
    const Path base = temporary.path() / "base", other = temporary.path() / "other";
    const Path mirror = base / "models" / "openai/whisper-tiny";
    const auto loadedFrom = [&] {
        const auto tokenizer = loadTokenizer(ModelVariant::tiny, base, {temporary.path() / "missing", other});
        EXPECT_EQ(tokenizer->specialTokens().startOfTranscriptToken, 698);
        return *dynamic_cast<const WhisperTokenizerWrapper&>(*tokenizer).tokenizerFolder();
    };

    putTokenizer(other);
    EXPECT_EQ(loadedFrom(), other);
    putTokenizer(base);
    EXPECT_EQ(loadedFrom(), base);
    EXPECT_TRUE(hub.hub.requests().empty());

    platform::files::write(base / "tokenizer.json", "{");
    hub.add("openai/whisper-tiny",
            {{"tokenizer.json", platform::files::read(speechModel / "tokenizer.json")},
             {"tokenizer_config.json", platform::files::read(speechModel / "tokenizer_config.json")},
             {"config.json", platform::files::read(speechModel / "config.json")}});
    EXPECT_EQ(loadedFrom(), mirror) << "a broken copy is replaced from the hub";
    const auto requests = hub.hub.requests().size();
    EXPECT_EQ(loadedFrom(), mirror);
    EXPECT_EQ(hub.hub.requests().size(), requests);

    std::string damaged = platform::files::read(mirror / "tokenizer.json");
    damaged[0] = 'x';
    platform::files::write(mirror / "tokenizer.json", damaged);
    EXPECT_EQ(loadedFrom(), mirror) << "also one that its record calls current";
}

TEST(TokenizerLoadingTest, RejectsTheTokenizerOfAnotherModel) {
    test::ModelHub hub;
    test::ScopedEnvironment endpoint("HF_ENDPOINT", hub.endpoint());
    const platform::TemporaryFolder temporary;
    const Path unfit = temporary / "unfit", own = temporary / "own";
    putTokenizer(unfit);
    std::string larger = platform::files::read(unfit / "tokenizer.json");
    for (std::size_t at; (at = larger.find(": 2215")) != larger.npos;) larger.replace(at, 6, ": 2216");
    platform::files::write(unfit / "tokenizer.json", larger);
    const auto load = [&] { return loadTokenizer(ModelVariant::base, unfit, {own}, false, 2216); };
    try {
        load();
        ADD_FAILURE();
    } catch (const WhisperError& error) {
        EXPECT_EQ(error.kind, WhisperError::Case::tokenizerUnavailable);
        EXPECT_NE(std::string(error.what()).find(unfit.string()), std::string::npos);
    }
    putTokenizer(own);
    EXPECT_EQ(dynamic_cast<const WhisperTokenizerWrapper&>(*load()).tokenizerFolder(), own);
    EXPECT_TRUE(hub.hub.requests().empty()) << "the hub has no tokenizer for so small a vocabulary";
    EXPECT_THROW(loadTokenizer(ModelVariant::base, own, {}, false, 51865), platform::Error);
}
