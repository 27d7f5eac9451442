#include "LavenaCore/Settings/ModelLocator.h"

#include "Platform/System/Files.h"

#include <gtest/gtest.h>

using namespace lavena;
namespace files = platform::files;

namespace {

TEST(ModelLocatorTests, FindsACompleteModel) {
    const platform::TemporaryFolder folder;
    const platform::Path base = ModelLocator::downloadBase(folder / "lavena.sqlite"); // folder / "models"
    // The hub client puts another "models" into the folder that it is given.
    const platform::Path root = folder / "models" / "models" / "tensylinc" / "auralex-coreml";
    EXPECT_EQ(ModelLocator::localFolder("small", base), std::nullopt);

    const auto add = [&](const char* name, std::initializer_list<const char*> parts) {
        for (const char* part : parts) files::createFolder(root / name / part);
    };
    add("openai_whisper-small", {"AudioEncoder.mlmodelc", "TextDecoder.mlmodelc"});
    add("distil-whisper_small", {"AudioEncoder.mlmodelc", "TextDecoder.mlmodelc", "MelSpectrogram.mlmodelc"});
    EXPECT_EQ(ModelLocator::localFolder("small", base), root / "distil-whisper_small")
        << "the other is incomplete";
    add("openai_whisper-small", {"MelSpectrogram.mlmodelc"});
    EXPECT_EQ(ModelLocator::localFolder("small", base), root / "openai_whisper-small");
    EXPECT_EQ(ModelLocator::localFolder("Small", base), std::nullopt);
    files::write(root / "openai_whisper-small" / ".incomplete", "openai_whisper-small/config.json");
    EXPECT_EQ(ModelLocator::localFolder("small", base), root / "distil-whisper_small") << "still arriving";
}

TEST(ModelLocatorTests, LooksForTokenizersOutsideTheModels) {
    const platform::TemporaryFolder base;
    EXPECT_FALSE(ModelLocator::hasTokenizer(base.path()));
    files::createFolder(base / "models/tensylinc/auralex-coreml/a"); // a speech model
    files::write(base / "models/tensylinc/auralex-coreml/a/tokenizer.json", "{}");
    files::createFolder(base / "models/z/.b");
    files::write(base / "models/z/.b/tokenizer.json.metadata", "");
    EXPECT_FALSE(ModelLocator::hasTokenizer(base.path()));
    files::write(base / "models/z/.b/tokenizer.json", "{}");
    EXPECT_TRUE(ModelLocator::hasTokenizer(base.path()));
}

} // namespace
