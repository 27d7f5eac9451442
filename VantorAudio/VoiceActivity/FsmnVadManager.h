#pragma once

#include "Platform/Models/MLModel.h"
#include "Platform/System/Path.h"
#include "VantorAudio/ModelHub/DownloadProgress.h"

#include <cstdint>
#include <span>
#include <vector>

namespace vantor {

struct FsmnVadSegment {
    std::int64_t startMs = 0, endMs = 0;
    bool operator==(const FsmnVadSegment&) const = default;
};

struct FsmnVadModels {
    platform::MLModel preprocessor, scorer;

    /// Returns the folder. Throws as ModelHub does.
    static platform::Path download(bool force = false, const ProgressHandler& progressHandler = {});
    static bool modelsExist(const platform::Path& folder);
    /// Throws ASRError `processingFailed` for a model that is missing, and MLModelError.
    static FsmnVadModels load(const platform::Path& folder);
    static FsmnVadModels downloadAndLoad(const ProgressHandler& progressHandler = {});
};

/// Finds the stretches of speech in a whole recording, 10 ms at a time. It keeps nothing between calls; any
/// thread. Throws ASRError `processingFailed`, MLModelError and CancellationError.
class FsmnVadManager {
public:
    explicit FsmnVadManager(FsmnVadModels models) : models_(std::move(models)) {}
    static FsmnVadManager load(const ProgressHandler& progressHandler = {}) {
        return FsmnVadManager(FsmnVadModels::downloadAndLoad(progressHandler));
    }

    /// 16 kHz mono.
    std::vector<FsmnVadSegment> detect(std::span<const float> audio) const;
    /// Any format; throws as AudioConverter does, too.
    std::vector<FsmnVadSegment> detect(const platform::Path& file) const;

    /// From the probability of silence in each 10 ms.
    static std::vector<FsmnVadSegment> decide(std::span<const float> silence);

private:
    std::vector<float> silenceProbabilities(std::span<const float> audio) const;
    std::vector<float> chunkSilence(std::span<const float> chunk) const;

    const FsmnVadModels models_;
};

} // namespace vantor
