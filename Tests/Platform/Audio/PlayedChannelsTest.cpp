#include "Platform/Audio/PlayedChannels.h"

#include <gtest/gtest.h>

namespace {

pa_channel_map channels(const char* names) {
    pa_channel_map map;
    EXPECT_NE(pa_channel_map_parse(&map, names), nullptr) << names;
    return map;
}

TEST(PlayedChannelsTest, MatchTheProgramsChannels) {
    const char* const cinema = "front-left,front-right,front-center,lfe,rear-left,rear-right";
    const char* const studio = "aux0,aux1,aux2,aux3,aux4,aux5,aux6,aux7,aux8,aux9,aux10,aux11";
    const struct {
        const char *program, *output, *played;
    } cases[] = {
        {"front-left,front-right", "front-left,front-right", "front-left,front-right"},
        {"front-left,front-right", cinema, "front-left,front-right"},
        {"front-left,front-right", "mono", "mono"},
        {"mono", cinema, "front-left,front-right"},
        {"mono", studio, "aux0"},
        {"front-left,front-right", studio, "aux0,aux1"},
        {cinema, "aux0,aux1", "aux0,aux1"},
    };
    for (const auto& [program, output, played] : cases) {
        const pa_channel_map found = platform::playedChannels(channels(program), channels(output));
        const pa_channel_map expected = channels(played);
        EXPECT_TRUE(pa_channel_map_equal(&found, &expected)) << program << " into " << output;
    }
}

} // namespace
