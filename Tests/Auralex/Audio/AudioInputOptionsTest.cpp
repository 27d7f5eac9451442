#include "Auralex/Audio/AudioInputOptions.h"

#include <gtest/gtest.h>

using auralex::AudioInputOptions;
using platform::Json;

TEST(AudioInputOptionsTest, ChannelModesSurviveJson) {
    const std::pair<AudioInputOptions::ChannelMode, const char*> cases[] = {
        {AudioInputOptions::SpecificChannel{2}, R"({"specificChannel":{"_0":2}})"},
        {AudioInputOptions::SumChannels{{{0, 1}}}, R"({"sumChannels":{"_0":[0,1]}})"},
        {AudioInputOptions::SumChannels{}, R"({"sumChannels":{}})"},
    };
    for (const auto& [mode, text] : cases) {
        EXPECT_EQ(AudioInputOptions::toJson(mode).write(), text);
        EXPECT_EQ(AudioInputOptions::channelModeFromJson(Json::parse(text)), mode);
    }
    for (const char* text : {R"({"specificChannel":{"_0":1},"sumChannels":{}})", "{}"})
        EXPECT_THROW(AudioInputOptions::channelModeFromJson(Json::parse(text)), platform::JsonError);
}
