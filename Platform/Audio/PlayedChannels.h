#pragma once

#include <pulse/channelmap.h>

namespace platform {

/// Returns the channels of an output on which a program's sound is played: those with the same names as the
/// program's own. Mono sound is the same on all channels, so returns only the front left and right. If the
/// output's channels have no names, as on a musician's sound card, returns the first ones. Internal to this
/// folder.
pa_channel_map playedChannels(const pa_channel_map& program, const pa_channel_map& output);

} // namespace platform
