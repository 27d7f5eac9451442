#include "VantorAudio/UnifiedStreaming/UnifiedRecognizer.h"

#include "VantorAudio/ModelHub/ModelHub.h"
#include "VantorAudio/Recognition/ASRError.h"

#include <fmt/format.h>

#include <utility>

namespace vantor {

UnifiedRecognizer::UnifiedRecognizer(const UnifiedConfig& config, UnifiedEncoderPrecision precision,
                                     const std::optional<platform::MLModelConfiguration>& modelConfiguration,
                                     bool isOffline)
    : logger_(isOffline ? "UnifiedOffline" : "UnifiedStreaming"),
      loadSettings_{
          .config = config,
          .precision = precision,
          .configuration = modelConfiguration.value_or(
              MLModelConfigurationUtils::defaultConfiguration(platform::MLComputeUnits::cpuAndNeuralEngine)),
          .isOffline = isOffline} {}

void UnifiedRecognizer::loadModels(const std::optional<platform::Path>& directory,
                                   const std::optional<platform::MLModelConfiguration>& modelConfiguration,
                                   const ProgressHandler& progressHandler) {
    replaceModels([&] {
        if (modelConfiguration) loadSettings_.configuration = *modelConfiguration;
        return UnifiedModels::downloadAndLoad(directory, loadSettings_, progressHandler, logger_);
    });
}

void UnifiedRecognizer::loadModelsFrom(const platform::Path& folder) {
    replaceModels([&] { return UnifiedModels::load(folder, loadSettings_, logger_); });
}

void UnifiedRecognizer::loadModels(UnifiedModels models) {
    replaceModels([&] { return std::move(models); });
}

void UnifiedRecognizer::replaceModels(const std::function<UnifiedModels()>& load) {
    const auto prepare = [&] {
        return std::make_unique<UnifiedEngine>(load(), config(), loadSettings_.windowSamples());
    };
    loadAndReplace(engine_, prepare, [this](const UnifiedEngine& engine) { onModelsLoaded(engine); });
}

void UnifiedRecognizer::configureVocabularyBoosting(const CustomVocabularyContext& vocabulary,
                                                    const CtcModels& models,
                                                    const std::optional<VocabularyRescorer::Config>& config,
                                                    const VocabularyBoostingSession::Thresholds& thresholds) {
    // Despite its name, `itnDefaultConfig` doesn't concern inverse text normalisation (ITN).
    configureVocabularyBoosting(makeVocabularyBoosting(
        vocabulary, models, config.value_or(VocabularyBoostingSession::itnDefaultConfig()), thresholds));
    logger_.info(fmt::format("Vocabulary boosting configured with {} terms", vocabulary.terms.size()));
}

void UnifiedRecognizer::configureVocabularyBoosting(VocabularyBoosting boosting) {
    const platform::OperationGate::Turn turn(gate_);
    {
        std::lock_guard lock(boostingMutex_);
        vocabularyBoosting_.swap(boosting);
    }
    onBoostingChanged();
}

VocabularyBoosting UnifiedRecognizer::vocabularyBoosting() const {
    std::lock_guard lock(boostingMutex_);
    return vocabularyBoosting_;
}

void UnifiedRecognizer::requireLoaded() const {
    if (!engine_) throw ASRError::notInitialized();
}

} // namespace vantor
