#pragma once

#include <pulse/channelmap.h>

namespace platform {

/// The channels of an output that a program plays into, for the sources of this folder: those of its own
/// names. The server gives one channel to all, or to the centre and both sides. Where the output's have no
/// names, as those of a sound card for musicians, the program's go into the first.
pa_channel_map playedChannels(const pa_channel_map& program, const pa_channel_map& output);

} // namespace platform
