#pragma once

#include "Platform/Models/MLModel.h"
#include "Platform/System/Path.h"
#include "VantorAudio/ModelHub/DownloadProgress.h"

#include <optional>

namespace vantor {

/// The two networks of the diarizer that listens chunk by chunk.
struct DiarizerModels {
    platform::MLModel segmentationModel;
    platform::MLModel embeddingModel;
    double compilationDuration = 0; ///< seconds that fetching and loading took

    /// The repository's folder in the toolkit's own models root.
    static platform::Path defaultModelsDirectory();
    /// On the graphics processor, too, but for automated builds.
    static platform::MLModelConfiguration defaultConfiguration();

    /// Fetches what is missing. The folder "speaker-diarization" is used: the given one, or else that beside
    /// it. Throws as ModelHub does, and DiarizerError.
    static DiarizerModels load(const std::optional<platform::Path>& directory = {},
                               const platform::MLModelConfiguration& configuration = defaultConfiguration(),
                               const ProgressHandler& progressHandler = {});
    /// Other names for `load`.
    template<class... Arguments>
    static DiarizerModels download(const Arguments&... arguments) {
        return load(arguments...);
    }
    template<class... Arguments>
    static DiarizerModels downloadIfNeeded(const Arguments&... arguments) {
        return load(arguments...);
    }
    /// Two compiled models from anywhere. Throws platform::MLModelError.
    static DiarizerModels
    loadLocal(const platform::Path& segmentationModel, const platform::Path& embeddingModel,
              const platform::MLModelConfiguration& configuration = defaultConfiguration());
};

} // namespace vantor
