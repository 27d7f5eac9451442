#pragma once

#include "Platform/System/Error.h"

#include <string>

namespace vantor {

class SortformerError : public platform::Error {
public:
    enum class Case {
        modelLoadFailed,
        preprocessorFailed,
        inferenceFailed, ///< the model lacks an output
        invalidState,    ///< despite its name: an output of the model is too short
        configurationError,
        insufficientChunkLength, ///< SortformerStateUpdater got too few embeddings
        insufficientPredsLength, ///< SortformerStateUpdater got too few predictions
        notInitialized,          ///< there is no model
        invalidAudioData,
    };
    explicit SortformerError(Case why, const std::string& message = {})
        : Error(text(why, message)), kind(why) {}
    Case kind;

private:
    static std::string text(Case kind, const std::string& message) {
        switch (kind) {
        case Case::modelLoadFailed:
            return "Failed to load Sortformer model: " + message;
        case Case::preprocessorFailed:
            return "Preprocessor failed: " + message;
        case Case::inferenceFailed:
            return "Inference failed: " + message;
        case Case::invalidState:
            return "Invalid state: " + message;
        case Case::configurationError:
            return "Configuration error: " + message;
        case Case::insufficientChunkLength:
            return "Insufficient chunk length: " + message;
        case Case::insufficientPredsLength:
            return "Insufficient preds length: " + message;
        case Case::notInitialized:
            return "Sortformer diarizer not initialized. Call initialize() first.";
        case Case::invalidAudioData:
            break;
        }
        return "Invalid audio data provided.";
    }
};

} // namespace vantor
