#pragma once

#include <filesystem>

/// Networks of the true sizes of the public Whisper models, with random weights and the names and types that
/// the recogniser expects.
namespace whisper {

struct Size {
    const char* name;
    int width, heads, layers;
};
inline constexpr Size sizes[] = {{"tiny", 384, 6, 4}, {"base", 512, 8, 6}, {"small", 768, 12, 12}};
inline constexpr int samples = 480000, melFrames = 3000, frames = 1500, positions = 224, vocabulary = 51865;

void writeMelSpectrogram(const std::filesystem::path& folder);
void writeEncoder(const std::filesystem::path& folder, const Size& size);
void writeDecoder(const std::filesystem::path& folder, const Size& size);

} // namespace whisper
