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
    double compilationDuration = 0; ///< seconds that loading took

    /// The toolkit's own models root.
    static platform::Path defaultModelsDirectory();

    /// Opens the models below a models root, after fetching what is missing or damaged there, or all of it
    /// (`forceDownload`). Reports the opening twice, since one model is opened by itself. Throws what
    /// ModelHub does, OfflineDiarizationError and platform::JsonError.
    static OfflineDiarizerModels load(const platform::Path& root,
                                      const platform::MLModelConfiguration& configuration = {},
                                      const ProgressHandler& progressHandler = {},
                                      bool forceDownload = false);
};

} // namespace vantor
