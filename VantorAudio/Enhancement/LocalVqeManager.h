#pragma once

#include "Platform/System/Path.h"
#include "VantorAudio/Enhancement/LocalVqeStream.h"
#include "VantorAudio/ModelHub/DownloadProgress.h"
#include "VantorAudio/ModelHub/ModelNames.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

namespace vantor {

/// Returns how many frames of 16 ms the model processes in each call.
constexpr std::int64_t framesPerCall(LocalVqeChunk chunk) {
    return chunk == LocalVqeChunk::realtime16ms ? 1 : 16;
}

struct LocalVqeConfig {
    LocalVqeVariant variant = LocalVqeVariant::v13;  ///< version of the model
    LocalVqeChunk chunk = LocalVqeChunk::batch256ms; ///< sound per call; 16 ms for a short delay
    platform::MLComputeUnits computeUnits = platform::MLComputeUnits::cpuOnly;
};

/// Removes the sound of the room and of the loudspeakers from microphone recordings. For live sound, use
/// `makeStream`. Sound is 16 kHz mono.
///
///     LocalVqeManager enhancer;
///     const std::vector<float> clean = enhancer.process(mic, played);
///
/// Thread-safe; calls don't wait for each other. Throws like LocalVqeStream.
class LocalVqeManager {
public:
    static constexpr int sampleRate = 16000;
    static constexpr std::int64_t hopSize = 256; ///< samples per model frame
    static constexpr std::int64_t samplesPerCall(LocalVqeChunk chunk) {
        return framesPerCall(chunk) * hopSize;
    }
    static constexpr std::int64_t outputDelaySamples = 256; ///< the model's delay; LocalVqeStream removes it

    /// Downloads the model if necessary. Also throws like ModelHub.
    explicit LocalVqeManager(const LocalVqeConfig& config = {}, const ProgressHandler& progressHandler = {});
    /// The folder must directly contain the model.
    LocalVqeManager(const LocalVqeConfig& config, const platform::Path& modelDirectory);
    LocalVqeManager(const LocalVqeConfig& config, platform::MLModel model);

    const LocalVqeConfig& config() const { return config_; }

    /// Enhances a recording, and returns as many samples as `mic` has. `reference` is what the loudspeakers
    /// played at the same time. It must be just as long.
    std::vector<float> process(std::span<const float> mic, std::span<const float> reference) const;
    std::vector<float> process(std::span<const float> mic) const; ///< for silent loudspeakers
    /// Accepts files of any format and length. Also throws like AudioConverter.
    std::vector<float> process(const platform::Path& mic,
                               const std::optional<platform::Path>& reference = {}) const;

    /// Creates a stream for live sound, which shares this object's model.
    std::unique_ptr<LocalVqeStream> makeStream() const;

private:
    const LocalVqeConfig config_;
    const platform::MLModel model_;
};

} // namespace vantor
