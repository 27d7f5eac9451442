#pragma once

#include "Platform/System/Files.h"

#include <cstdint>
#include <string>
#include <vector>

namespace test {

/// Writes a WAV file of interleaved 32-bit floats. The arguments go into the header unchecked.
inline void writeWave(const platform::Path& path, const std::vector<float>& samples, std::uint32_t rate,
                      std::uint16_t channels = 1) {
    const auto bytes = static_cast<std::uint32_t>(samples.size() * sizeof(float));
    std::string file = "RIFF";
    const auto add = [&](auto number) { file.append(reinterpret_cast<const char*>(&number), sizeof number); };
    const auto frameBytes = static_cast<std::uint16_t>(channels * sizeof(float));
    add(36 + bytes);
    file += "WAVEfmt ";
    add(std::uint32_t{16});
    add(std::uint16_t{3}); // floats
    add(channels);
    add(rate);
    add(rate * frameBytes);
    add(frameBytes);
    add(std::uint16_t{32});
    file += "data";
    add(bytes);
    file.append(reinterpret_cast<const char*>(samples.data()), bytes);
    platform::files::write(path, file);
}

} // namespace test
