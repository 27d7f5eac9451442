#pragma once

#include "Platform/Audio/AVAudioPCMBuffer.h"

#include <algorithm>
#include <span>

/// Returns mono samples in a buffer, as from a microphone.
inline platform::AVAudioPCMBuffer bufferOf(std::span<const float> samples) {
    platform::AVAudioPCMBuffer buffer({16000, 1}, std::max<std::size_t>(1, samples.size()));
    buffer.setFrameLength(samples.size());
    std::ranges::copy(samples, buffer.floatChannelData(0));
    return buffer;
}
