#pragma once

#include "Platform/Models/MLModel.h"

#include <filesystem>

/// Networks as large as the public Whisper models, with random weights and the names and types that the
/// recogniser expects.
namespace whisper {

struct Size {
    const char* name;
    int width, heads, encoderLayers, decoderLayers;
    int bands = 80, vocabulary = 51865;
    /// Stores large arrays of weights as indices into tables of values, rather than in single precision.
    bool hasTables = false;
    bool hasOutliers = false;    ///< multiplies by the few largest weights separately
    int frames = 1500;           ///< encoder positions per window
    bool repeatsWeights = false; ///< gives all encoder layers the same weights, to keep the file small
};
inline constexpr Size sizes[] = {{"tiny", 384, 6, 4, 4}, {"base", 512, 8, 6, 6}, {"small", 768, 12, 12, 12}};
inline constexpr Size turbo{"turbo", 1280, 20, 32, 4, 128, 51866, true};
inline constexpr int samples = 480000, melFrames = 3000; ///< in a window
inline constexpr int positions = 224;                    ///< of tokens in a decoder's caches

/// Returns single-precision numbers between -0.5 and 0.5, always the same.
platform::MLMultiArray noise(const platform::MLMultiArray::Shape& shape);

void writeMelSpectrogram(const std::filesystem::path& folder, int bands = 80);
void writeEncoder(const std::filesystem::path& folder, const Size& size);
void writeDecoder(const std::filesystem::path& folder, const Size& size);

/// Decodes one token after another for the same window, with a network that `writeDecoder` wrote.
class Decoding {
public:
    Decoding(platform::MLModel model, const Size& size);
    platform::MLMultiArray next(); ///< the scores

private:
    platform::MLModel model_;
    platform::MLMultiArray token_, cacheLength_, updateMask_; ///< inputs of the current step
    platform::MLDictionaryFeatureProvider input_;
    int step_ = 0;
};

} // namespace whisper
