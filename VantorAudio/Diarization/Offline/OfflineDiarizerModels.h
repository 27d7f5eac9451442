#pragma once

#include "Platform/Models/MLModel.h"
#include "Platform/System/Path.h"
#include "VantorAudio/ModelHub/DownloadProgress.h"

#include <vector>

namespace vantor {

/// The networks of the offline diarizer. Copies share them.
struct OfflineDiarizerModels {
    platform::MLModel segmentationModel;
    platform::MLModel fbankModel;
    platform::MLModel embeddingModel;
    platform::MLModel pldaRhoModel;
    std::vector<double> pldaPsi;    ///< how much speakers differ in each of the projected features
    double compilationDuration = 0; ///< loading time in seconds

    /// The toolkit's own models root.
    static platform::Path defaultModelsDirectory();

    /// Opens the models in a models root after downloading missing or damaged files, or all of them
    /// (`forceDownload`). Reports the opening phase twice, because one model is opened separately. Throws
    /// what ModelHub throws, OfflineDiarizationError and platform::JsonError.
    static OfflineDiarizerModels load(const platform::Path& root,
                                      const platform::MLModelConfiguration& configuration = {},
                                      const ProgressHandler& progressHandler = {},
                                      bool forceDownload = false);
};

} // namespace vantor
