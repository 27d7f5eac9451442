#include "VantorAudio/Recognition/AsrModelsError.h"

namespace vantor {

AsrModelsError AsrModelsError::modelNotFound(const std::string& name, const platform::Path& location) {
    return {Case::modelNotFound, "ASR model '" + name + "' not found at: " + location.string()};
}

AsrModelsError AsrModelsError::downloadFailed(const std::string& message) {
    return {Case::downloadFailed, "Failed to download ASR models: " + message};
}

AsrModelsError AsrModelsError::loadingFailed(const std::string& message) {
    return {Case::loadingFailed, "Failed to load ASR models: " + message};
}

AsrModelsError AsrModelsError::modelCompilationFailed(const std::string& message) {
    return {Case::modelCompilationFailed,
            "Failed to compile ASR models: " + message + ". Try deleting the models and re-downloading."};
}

} // namespace vantor
