#include "VantorAudio/UnifiedStreaming/UnifiedRecognizer.h"

#include "VantorAudio/ModelHub/ModelHub.h"
#include "VantorAudio/Recognition/ASRError.h"

#include <fmt/format.h>

#include <utility>

namespace vantor {

UnifiedRecognizer::UnifiedRecognizer(const UnifiedConfig& config, UnifiedEncoderPrecision precision,
                                     const std::optional<platform::MLModelConfiguration>& configuration,
                                     bool isOffline)
    : logger_(isOffline ? "UnifiedOffline" : "UnifiedStreaming"),
      source_{config, precision,
              configuration.value_or(MLModelConfigurationUtils::defaultConfiguration(
                  platform::MLComputeUnits::cpuAndNeuralEngine)),
              isOffline} {}

void UnifiedRecognizer::loadModels(const std::optional<platform::Path>& directory,
                                   const std::optional<platform::MLModelConfiguration>& configuration,
                                   const ProgressHandler& progressHandler) {
    replaceModels([&] {
        if (configuration) source_.configuration = *configuration;
        return UnifiedModels::downloadAndLoad(directory, source_, progressHandler, logger_);
    });
}

void UnifiedRecognizer::loadModelsFrom(const platform::Path& folder) {
    replaceModels([&] { return UnifiedModels::load(folder, source_, logger_); });
}

void UnifiedRecognizer::loadModels(UnifiedModels models) {
    replaceModels([&] { return std::move(models); });
}

void UnifiedRecognizer::replaceModels(const std::function<UnifiedModels()>& load) {
    const auto prepare = [&] {
        return std::make_unique<UnifiedEngine>(load(), config(), source_.windowSamples());
    };
    loadAndReplace(engine_, prepare, [this](const UnifiedEngine& engine) { onModelsLoaded(engine); });
}

void UnifiedRecognizer::configureVocabularyBoosting(const CustomVocabularyContext& vocabulary,
                                                    const CtcModels& models,
                                                    const std::optional<VocabularyRescorer::Config>& config,
                                                    const VocabularyBoostingSession::Thresholds& thresholds) {
    configureVocabularyBoosting(makeVocabularyBoosting(
        vocabulary, models, config.value_or(VocabularyBoostingSession::itnDefaultConfig()), thresholds));
    logger_.info(fmt::format("Vocabulary boosting configured with {} terms", vocabulary.terms.size()));
}

void UnifiedRecognizer::configureVocabularyBoosting(VocabularyBoosting boosting) {
    const platform::OperationGate::Turn turn(gate_);
    {
        std::lock_guard lock(boostingMutex_);
        boosting_.swap(boosting);
    }
    onBoostingChanged();
}

VocabularyBoosting UnifiedRecognizer::vocabularyBoosting() const {
    std::lock_guard lock(boostingMutex_);
    return boosting_;
}

void UnifiedRecognizer::requireLoaded() const {
    if (!engine_) throw ASRError::notInitialized();
}

} // namespace vantor
