#pragma once

#include "Platform/Models/MLModel.h"
#include "Platform/System/Path.h"
#include "VantorAudio/ModelHub/DownloadProgress.h"

#include <cstdint>
#include <span>
#include <vector>

namespace vantor {

/// A stretch of speech.
struct FsmnVadSegment {
    std::int64_t startMs = 0, endMs = 0;
    bool operator==(const FsmnVadSegment&) const = default;
};

/// The networks of the detector. VAD stands for voice activity detection.
struct FsmnVadModels {
    platform::MLModel preprocessor, scorer;

    /// Downloads missing models, or with `force` all of them, and returns their folder. Throws like ModelHub.
    static platform::Path download(bool force = false, const ProgressHandler& progressHandler = {});
    static bool modelsExist(const platform::Path& folder);
    /// Throws ASRError `processingFailed` if a model is missing, and MLModelError.
    static FsmnVadModels load(const platform::Path& folder);
    static FsmnVadModels downloadAndLoad(const ProgressHandler& progressHandler = {});
};

/// Finds speech in a complete recording, in steps of 10 ms. Stateless and thread-safe. Throws ASRError
/// `processingFailed`, MLModelError and CancellationError; `load` also throws like ModelHub.
class FsmnVadManager {
public:
    explicit FsmnVadManager(FsmnVadModels models) : models_(std::move(models)) {}
    static FsmnVadManager load(const ProgressHandler& progressHandler = {}) {
        return FsmnVadManager(FsmnVadModels::downloadAndLoad(progressHandler));
    }

    /// Returns the speech in a recording, which must be 16 kHz mono.
    std::vector<FsmnVadSegment> detect(std::span<const float> audio) const;
    /// Accepts any format. Also throws like AudioConverter.
    std::vector<FsmnVadSegment> detect(const platform::Path& file) const;

    /// Finds the speech, given the probability of silence for each 10 ms of a recording.
    static std::vector<FsmnVadSegment> decide(std::span<const float> silence);

private:
    std::vector<float> silenceProbabilities(std::span<const float> audio) const;
    std::vector<float> chunkSilence(std::span<const float> chunk) const;

    const FsmnVadModels models_;
};

} // namespace vantor
