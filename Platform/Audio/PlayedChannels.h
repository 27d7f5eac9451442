#pragma once

#include <pulse/channelmap.h>

namespace platform {

/// Returns the output channels that a program plays into: those with its own channels' names. Front left and
/// right represent mono, which the server plays on all, or on the centre and both sides. Without names, as on
/// a musician's sound card, returns the first ones. Internal to this folder.
pa_channel_map playedChannels(const pa_channel_map& program, const pa_channel_map& output);

} // namespace platform
