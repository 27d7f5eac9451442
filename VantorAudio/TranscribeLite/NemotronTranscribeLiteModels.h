#pragma once

#include "Platform/Models/MLModel.h"
#include "Platform/System/Path.h"
#include "VantorAudio/ModelHub/DownloadProgress.h"

#include <string>
#include <vector>

namespace vantor {

/// The networks and tables of Transcribe Lite. Copies share the networks. Thread-safe unless modified.
struct NemotronTranscribeLiteModels {
    platform::MLModel encoder;
    platform::MLModel ctcHead;           ///< finds the tokens in the encoder's output
    std::vector<std::string> vocabulary; ///< the text of each token
    std::vector<float> melWindow;        ///< weights of the samples in a mel frame
    /// The filters that divide the sound into bands of pitches, one row each.
    std::vector<float> melFilterbank;

    /// Throws platform::MLModelError, platform::FileError and platform::JsonError, and ASRError
    /// `processingFailed` if something is missing or has the wrong size.
    static NemotronTranscribeLiteModels
    load(const platform::Path& folder, platform::MLComputeUnits computeUnits = platform::MLComputeUnits::all);
    /// Downloads missing files first. Also throws like ModelHub.
    static NemotronTranscribeLiteModels
    downloadAndLoad(platform::MLComputeUnits computeUnits = platform::MLComputeUnits::all,
                    const ProgressHandler& progressHandler = {});
};

} // namespace vantor
