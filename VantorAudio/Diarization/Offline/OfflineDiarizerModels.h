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
    double compilationDuration = 0; ///< download and loading time in seconds

    /// Returns the folder in which the toolkit keeps all models.
    static platform::Path defaultModelsDirectory();

    /// Opens the models in the folder `root`, which holds all models of the toolkit. First downloads missing
    /// or damaged files, or all of them with `forceDownload`. The progress handler sees the opening phase
    /// twice, because one model is opened separately. Throws what ModelHub throws, OfflineDiarizationError
    /// and platform::JsonError.
    static OfflineDiarizerModels load(const platform::Path& root,
                                      const platform::MLModelConfiguration& configuration = {},
                                      const ProgressHandler& progressHandler = {},
                                      bool forceDownload = false);
};

} // namespace vantor
