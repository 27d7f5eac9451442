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

/// What the recognisers with unified models have in common: how they load them, and the user's vocabulary.
class UnifiedRecognizer : public LiveRecognizer {
public:
    const UnifiedConfig& config() const { return source_.config; }
    UnifiedEncoderPrecision encoderPrecision() const { return source_.precision; }

    /// Throws as UnifiedModels does. A models root in place of the toolkit's own may be given.
    void loadModels() override { loadModels(std::nullopt); }
    void loadModels(const std::optional<platform::Path>& directory,
                    const std::optional<platform::MLModelConfiguration>& configuration = {},
                    const ProgressHandler& progressHandler = {});
    void loadModelsFrom(const platform::Path& folder);
    void loadModels(UnifiedModels models);
    /// Terms of the user's own in place of what is misheard for them, from now on. Throws as
    /// VocabularyBoostingSession does.
    void configureVocabularyBoosting(const CustomVocabularyContext& vocabulary, const CtcModels& models,
                                     const std::optional<VocabularyRescorer::Config>& config = {},
                                     const VocabularyBoostingSession::Thresholds& thresholds = {});
    /// The same by any other means; an empty function ends it.
    void configureVocabularyBoosting(VocabularyBoosting boosting);
    VocabularyBoosting vocabularyBoosting() const; ///< never waits for a recognition

protected:
    /// `isOffline`: with the encoder for whole recordings.
    UnifiedRecognizer(const UnifiedConfig& config, UnifiedEncoderPrecision precision,
                      const std::optional<platform::MLModelConfiguration>& configuration, bool isOffline);

    void requireLoaded() const override;
    /// This engine takes the place of the one before. Under the gate, like the next one.
    virtual void begin(const UnifiedEngine& engine) = 0;
    virtual void boostingChanged() {}

    const AppLogger logger_;

    // Under the gate.
    std::unique_ptr<UnifiedEngine> engine_;
    VocabularyBoosting boosting_;

private:
    void replaceModels(const std::function<UnifiedModels()>& load);

    mutable std::mutex boostingMutex_; ///< for `boosting_` where the gate isn't held
    UnifiedModels::Source source_;     ///< only its `configuration` changes, for one load at a time
};

} // namespace vantor
