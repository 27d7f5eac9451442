#pragma once

#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/Recognition/LiveRecognizer.h"
#include "VantorAudio/UnifiedStreaming/UnifiedModels.h"
#include "VantorAudio/Vocabulary/RecognizerBoosting.h"

#include <functional>
#include <memory>
#include <mutex>
#include <optional>

namespace vantor {

/// The base class of recognisers with UnifiedModels. Loads the models, and keeps the user's vocabulary.
class UnifiedRecognizer : public LiveRecognizer {
public:
    const UnifiedConfig& config() const { return loadSettings_.config; }
    UnifiedEncoderPrecision encoderPrecision() const { return loadSettings_.precision; }

    /// Loads the models, downloading them first if necessary. Their folder is in `directory`, by default
    /// VantorAudio's own folder for models. Throws like UnifiedModels.
    void loadModels() override { loadModels(std::nullopt); }
    void loadModels(const std::optional<platform::Path>& directory,
                    const std::optional<platform::MLModelConfiguration>& modelConfiguration = {},
                    const ProgressHandler& progressHandler = {});
    /// Loads the models from exactly this folder, without using the network.
    void loadModelsFrom(const platform::Path& folder);
    void loadModels(UnifiedModels models);
    /// From now on, replaces misheard words with terms of the user's vocabulary. Throws like
    /// VocabularyBoostingSession.
    void configureVocabularyBoosting(const CustomVocabularyContext& vocabulary, const CtcModels& models,
                                     const std::optional<VocabularyRescorer::Config>& config = {},
                                     const VocabularyBoostingSession::Thresholds& thresholds = {});
    /// Sets any other function that replaces words. An empty one turns this off.
    void configureVocabularyBoosting(VocabularyBoosting boosting);
    VocabularyBoosting vocabularyBoosting() const; ///< never waits for a recognition

protected:
    /// `isOffline` selects the encoder for whole recordings.
    UnifiedRecognizer(const UnifiedConfig& config, UnifiedEncoderPrecision precision,
                      const std::optional<platform::MLModelConfiguration>& modelConfiguration,
                      bool isOffline);

    void requireLoaded() const override;
    /// Called while `gate_` is held, just before `engine` replaces the previous one.
    virtual void onModelsLoaded(const UnifiedEngine& engine) = 0;
    /// Called while `gate_` is held, after the VocabularyBoosting was set.
    virtual void onBoostingChanged() {}

    const AppLogger logger_;

    // Only for calls that hold `gate_`. Other calls get the boosting from `vocabularyBoosting()`.
    std::unique_ptr<UnifiedEngine> engine_;
    VocabularyBoosting vocabularyBoosting_;

private:
    void replaceModels(const std::function<UnifiedModels()>& load);

    mutable std::mutex boostingMutex_; ///< held to set `vocabularyBoosting_`, and to read it without `gate_`
    UnifiedModels::LoadSettings loadSettings_; ///< constant, except that `loadModels` may set `configuration`
};

} // namespace vantor
