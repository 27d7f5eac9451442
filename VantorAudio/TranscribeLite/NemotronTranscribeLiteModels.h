#pragma once

#include "Platform/Models/MLModel.h"
#include "Platform/System/Path.h"
#include "VantorAudio/ModelHub/DownloadProgress.h"

#include <string>
#include <vector>

namespace vantor {

/// The networks and tables of Transcribe Lite. Copies share the networks. Any thread.
struct NemotronTranscribeLiteModels {
    platform::MLModel encoder;
    platform::MLModel ctcHead;
    std::vector<std::string> vocabulary; ///< pieces by token
    std::vector<float> melWindow;
    std::vector<float> melFilterbank; ///< a row a filter

    /// Throws ASRError `processingFailed` when something is missing or of another size,
    /// platform::MLModelError, platform::FileError and platform::JsonError.
    static NemotronTranscribeLiteModels
    load(const platform::Path& folder, platform::MLComputeUnits computeUnits = platform::MLComputeUnits::all);
    /// Fetches first what is missing. Throws as ModelHub does, too.
    static NemotronTranscribeLiteModels
    downloadAndLoad(platform::MLComputeUnits computeUnits = platform::MLComputeUnits::all,
                    const ProgressHandler& progressHandler = {});
};

} // namespace vantor
