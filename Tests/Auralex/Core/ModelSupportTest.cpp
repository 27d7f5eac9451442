#include "Auralex/Core/ModelSupport.h"

#include "Tests/Auralex/LogRecorder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace auralex;
using platform::Json;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

/// Returns the chips of the group that these models are meant for.
std::string chipsFor(const ModelSupport& support) {
    for (const DeviceSupport& group : Constants::fallbackModelSupportConfig().deviceSupports())
        if (group.models == support) return *group.chips;
    return "none";
}

} // namespace

TEST(ModelSupportTest, LongestMatchingIdentifierDecides) {
    const std::pair<const char*, const char*> chips[] = {
        {"iPad13,16", "M1"},         {"iPad13,12", "A14"},
        {"iPad14,10", "M2, M3, M4"}, {"iPad15,7", "A16, A17 Pro, A18"},
        {"iPad15,3", "M2, M3, M4"},  {"Mac17,1", "none"},
    };
    for (const auto& [machine, expected] : chips)
        EXPECT_EQ(chipsFor(ModelUtilities::modelSupport(machine)), expected) << machine;

    LogRecorder log;
    const ModelSupport unknown = ModelUtilities::modelSupport("20XW0026GE"); // a PC's model number
    EXPECT_EQ(unknown.defaultModel, "openai_whisper-base");
    EXPECT_EQ(unknown.supported, Constants::knownModels());
    EXPECT_EQ(unknown.supported.size(), 22u);
    EXPECT_THAT(unknown.disabled, IsEmpty());
    ModelUtilities::modelSupport("iPad14,2");
    EXPECT_THAT(log.texts(),
                ElementsAre("No device support found for 20XW0026GE, using default",
                            R"(Matched iPad14,2 to devices: ["iPhone14", "iPad14,1", "iPad14,2"])"));
}

TEST(ModelSupportTest, RemoteConfigurationExtendsTheBuiltInOneForTheSameRepository) {
    const auto remoteFor = [](const char* repository) {
        return ModelSupportConfig::fromJson(
            Json::parse(std::string(R"({"name":")") + repository + R"(","version":"1",
            "device_support":[{"identifiers":["Mac14"],"models":{"default":"X","supported":["X"],"disabled":["Y"]}}]})"));
    };
    const ModelSupportConfig extended = remoteFor("auralex-coreml");
    ASSERT_EQ(extended.deviceSupports().size(), 6u);
    EXPECT_EQ(extended.modelSupport("Mac14,2").supported.size(), 22 + 1) << "the built-in models and X";
    EXPECT_EQ(extended.knownModels().front(), "X");
    // The remote group comes first. It replaces the fourth built-in one, which also has "Mac14".
    std::vector<DeviceSupport> others = Constants::fallbackModelSupportConfig().deviceSupports();
    others.erase(others.begin() + 3);
    for (std::size_t i = 0; i < 5; ++i) {
        const DeviceSupport& group = extended.deviceSupports()[1 + i];
        EXPECT_EQ(group.chips, others[i].chips);
        EXPECT_EQ(group.models.supported, others[i].models.supported);
    }
    EXPECT_THAT(extended.modelSupport("iPhone11,1").disabled, testing::Contains("X"))
        << "X is only for Mac14";

    const ModelSupportConfig other = remoteFor("other-repo");
    EXPECT_THAT(other.knownModels(), ElementsAre("X"));
    EXPECT_THAT(other.modelSupport("Mac14,2").disabled, IsEmpty());
    EXPECT_EQ(other.toJson(), Json::parse(R"({"name":"other-repo","version":"1",
        "device_support":[{"identifiers":["Mac14"],"models":{"default":"X","supported":["X"]}}]})"));
}

TEST(ModelSupportTest, ListsTheFoldersOfKnownModelsFromTinyToLarge) {
    EXPECT_THAT(
        ModelUtilities::formatModelFiles({"openai_whisper-large-v3/AudioEncoder.mlmodelc/weights/weight.bin",
                                          "openai_whisper-base.en/config.json", "openai_whisper-tiny/x",
                                          "distil-whisper_distil-large-v3/y", "openai_whisper-base/z",
                                          "openai_whisper-base/a", "README.md", "openai_whisper-tiny_q8/m"}),
        ElementsAre("openai_whisper-tiny", "openai_whisper-base", "openai_whisper-base.en",
                    "distil-whisper_distil-large-v3", "openai_whisper-large-v3"))
        << "there is no known model tiny_q8";
}
