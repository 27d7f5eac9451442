#pragma once

#include "Platform/Models/MLModel.h"
#include "Platform/System/Path.h"
#include "VantorAudio/ModelHub/DownloadProgress.h"

#include <optional>

namespace vantor {

/// The two networks of the online diarizer.
struct DiarizerModels {
    platform::MLModel segmentationModel;
    platform::MLModel embeddingModel;
    double compilationDuration = 0; ///< despite its name: seconds for downloading and loading the models

    /// Returns the folder in which VantorAudio keeps these models.
    static platform::Path defaultModelsDirectory();
    /// Uses all processors, but not the GPU in automated builds, whose machines may lack one. The environment
    /// variable CI tells that this is such a build.
    static platform::MLModelConfiguration defaultConfiguration();

    /// Loads the models and downloads what is missing. `directory` is the folder of the models, whose name is
    /// always taken to be "speaker-diarization": "models/mine" stands for "models/speaker-diarization".
    /// Throws what ModelHub throws, and DiarizerError.
    static DiarizerModels load(const std::optional<platform::Path>& directory = {},
                               const platform::MLModelConfiguration& configuration = defaultConfiguration(),
                               const ProgressHandler& progressHandler = {});
    /// Aliases of `load`.
    template<class... Arguments>
    static DiarizerModels download(const Arguments&... arguments) {
        return load(arguments...);
    }
    template<class... Arguments>
    static DiarizerModels downloadIfNeeded(const Arguments&... arguments) {
        return load(arguments...);
    }
    /// Loads two compiled models from any location. Throws platform::MLModelError.
    static DiarizerModels
    loadLocal(const platform::Path& segmentationModel, const platform::Path& embeddingModel,
              const platform::MLModelConfiguration& configuration = defaultConfiguration());
};

} // namespace vantor
