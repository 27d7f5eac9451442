#pragma once

#include "Platform/Models/MLModel.h"
#include "Platform/System/Path.h"
#include "VantorAudio/ModelHub/DownloadProgress.h"

#include <vector>

namespace vantor {

/// The networks of the offline diarizer. Copies share them.
struct OfflineDiarizerModels {
    platform::MLModel segmentationModel; ///< tells who speaks in each frame of a chunk
    platform::MLModel fbankModel;        ///< computes the loudness of frequency bands
    platform::MLModel embeddingModel;    ///< turns this loudness into embeddings of voices
    platform::MLModel pldaRhoModel;      ///< turns embeddings into PLDATransform's features, "rho"
    std::vector<double> pldaPsi;         ///< how much speakers differ in each of these features
    double compilationDuration = 0;      ///< despite its name: seconds for downloading and loading the models

    /// Returns the folder in which VantorAudio keeps all models.
    static platform::Path defaultModelsDirectory();

    /// Opens the models in the folder `root`, which holds all models of VantorAudio. First downloads missing
    /// or damaged files, or all of them with `forceDownload`. The progress handler sees the opening phase
    /// twice, because one model is opened separately. Throws what ModelHub throws, OfflineDiarizationError
    /// and platform::JsonError.
    static OfflineDiarizerModels load(const platform::Path& root,
                                      const platform::MLModelConfiguration& configuration = {},
                                      const ProgressHandler& progressHandler = {},
                                      bool forceDownload = false);
};

} // namespace vantor
