#include "VantorAudio/Vocabulary/RecognizerBoosting.h"

#include <memory>
#include <utility>

namespace vantor {

VocabularyBoosting makeVocabularyBoosting(CustomVocabularyContext vocabulary, const CtcModels& models,
                                          const VocabularyRescorer::Config& config,
                                          const VocabularyBoostingSession::Thresholds& thresholds) {
    const auto session =
        std::make_shared<const VocabularyBoostingSession>(std::move(vocabulary), models, config, thresholds);
    return
        [session](const ASRResult& recognized, std::span<const float> samples) -> std::optional<ASRResult> {
            if (!recognized.tokenTimings) return std::nullopt;
            auto output = session->rescore(recognized.text, *recognized.tokenTimings, samples);
            if (!output) return std::nullopt;
            std::vector<std::string> applied;
            for (const RescoringResult& replacement : output->replacements)
                if (replacement.replacementWord) applied.push_back(*replacement.replacementWord);
            const auto nulloptIfEmpty = [](auto list) {
                return list.empty() ? std::nullopt : std::optional(std::move(list));
            };
            return recognized.withRescoring(output->text, output->detectedTerms,
                                            nulloptIfEmpty(std::move(applied)),
                                            nulloptIfEmpty(std::move(output->replacements)));
        };
}

} // namespace vantor
