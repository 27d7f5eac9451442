#include "Platform/Audio/PlayedChannels.h"

#include <algorithm>

namespace platform {

pa_channel_map playedChannels(const pa_channel_map& program, const pa_channel_map& output) {
    pa_channel_map played{};
    const auto add = [&](pa_channel_position_t position) {
        if (pa_channel_map_has_position(&output, position)) played.map[played.channels++] = position;
    };
    for (int i = 0; i < program.channels; ++i) add(program.map[i]);
    if (played.channels == 0) {
        // The output has no channel of the same name, as with mono sound.
        add(PA_CHANNEL_POSITION_FRONT_LEFT);
        add(PA_CHANNEL_POSITION_FRONT_RIGHT);
    }
    if (played.channels == 0)
        // The output's channels have no names, so channels with the same number belong together.
        for (; played.channels < std::min(program.channels, output.channels); ++played.channels)
            played.map[played.channels] = output.map[played.channels];
    return played;
}

} // namespace platform
