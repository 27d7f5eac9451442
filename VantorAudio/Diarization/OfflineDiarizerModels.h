#pragma once

#include "Platform/Models/MLModel.h"
#include "Platform/System/Path.h"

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

    /// The folder of the diarizer's files below a models root.
    static constexpr const char* folderName = "speaker-diarization";
    static platform::Path defaultModelsDirectory();

    /// Loads the models below a models root. Throws platform::MLModelError, OfflineDiarizationError and
    /// platform::FileError.
    static OfflineDiarizerModels load(const platform::Path& root,
                                      const platform::MLModelConfiguration& configuration = {});
};

} // namespace vantor
