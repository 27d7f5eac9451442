#include "VantorAudio/Multilingual/StreamingNemotronMultilingualAsrManager.h"

#include "Platform/Compute/VectorMath.h"
#include "Platform/System/Environment.h"
#include "Platform/System/StandardStreams.h"
#include "Platform/Text/Forms.h"
#include "Platform/Text/Numbers.h"

#include <fmt/format.h>

#include <algorithm>
#include <limits>
#include <utility>

namespace vantor {

using Manager = StreamingNemotronMultilingualAsrManager;
using enum NemotronNetwork;

namespace {

constexpr float defaultBoost = 4.5f; ///< added to the scores of tokens from terms without a weight

/// Whether to log each token that was chosen only because of the user's vocabulary.
bool nemotronBiasLogEnabled() {
    static const bool isEnabled = [] {
        const std::string value =
            platform::text::lowercased(platform::environment::get("VANTORAUDIO_BIAS_LOG").value_or(""));
        return !value.empty() && value != "0" && value != "false";
    }();
    return isEnabled;
}

} // namespace

void Manager::setLanguage(const std::optional<std::string>& language) {
    const platform::OperationGate::UncancellableTurn turn(callGate_);
    undoFailedChunk();
    const std::int64_t id = config_.promptId(language);
    currentPromptId_ = std::int32_t(id);
    currentLanguageCode_ = language;
    logger_.info(fmt::format("Prompt id set to {} for language {}", id, language.value_or("auto")));
    applyForcedPrefixOrLogError();
}

/// The "forced prefix" is the chosen language's tag: decoding starts as if this tag had been recognised.
void Manager::setForcedPrefix(bool enabled) {
    const platform::OperationGate::UncancellableTurn turn(callGate_);
    undoFailedChunk();
    useForcedPrefix_ = enabled;
    logger_.info(enabled ? "Forced prefix enabled" : "Forced prefix disabled");
    applyForcedPrefixOrLogError();
}

void Manager::applyForcedPrefixOrLogError() {
    try {
        applyForcedPrefixIfNeeded();
    } catch (const platform::Error& error) {
        logger_.error(std::string("Forced prefix seeding failed: ") + error.what());
    }
}

void Manager::applyForcedPrefixIfNeeded() {
    if (!useForcedPrefix_ || !currentLanguageCode_ || !tokenizer_ || !networks_.contains(decoder) ||
        !stream_.networkState)
        return;
    const std::string& language = *currentLanguageCode_;
    const auto tag = tokenizer_->langTagTokenId(language);
    if (!tag) {
        logger_.info("Forced prefix: no lang-tag token for " + language + "; skipping seed");
        return;
    }
    DecoderState& state = stream_.networkState->decoderState;
    const auto output =
        predict(decoder, tokenInput({*tag, state.hidden, state.cell}), /*allocatesOutputs=*/true);
    const auto hidden = output->multiArray("h_out"), cell = output->multiArray("c_out");
    if (!hidden || !cell) {
        logger_.warning("Forced prefix: decoder did not return h_out/c_out; skipping");
        return;
    }
    state = {*tag, *hidden, *cell};
    {
        std::lock_guard lock(mutex_);
        if (!firstDetectedLanguage_) firstDetectedLanguage_ = language; // as if the tag had been detected
    }
    logger_.info(
        fmt::format("Forced prefix: seeded decoder with lang-tag token id {} for {}", *tag, language));
}

void Manager::setCustomVocabulary(std::vector<CustomVocabularyTerm> terms) {
    const platform::OperationGate::UncancellableTurn turn(callGate_);
    undoFailedChunk();
    {
        std::lock_guard lock(mutex_);
        vocabularyTerms_ = std::move(terms);
    }
    rebuildVocabularyBias();
}

void Manager::rebuildVocabularyBias() {
    vocabularyBias_.reset();
    if (vocabularyTerms_.empty() || !tokenizer_) return;
    if (modelDirectory_ && NemotronNetworkFiles::lacksScores(networks_)) {
        SharedNemotronMultilingualModels models{networks_, config_, tokenizer_, mlConfiguration_};
        loadLogitsStepDecoderForVocabulary(models, *modelDirectory_);
        std::lock_guard lock(mutex_);
        networks_ = std::move(models.networks);
    }
    if (NemotronNetworkFiles::lacksScores(networks_)) { // NemotronNetwork explains the names in the message
        logger_.error("Custom vocabulary requires a logits-producing step decoder, but only the fused-argmax "
                      "(decoder_joint_argmax) asset is loaded. Vocabulary biasing is DISABLED. Ship the "
                      "decoder_joint_noencproj or decoder_joint asset to enable it.");
        return;
    }
    // Weights for rescoring whole words (by CTC) are greater than those that suit single tokens.
    constexpr float maxBoost = NemotronVocabularyBias::maxBoost;
    if (const auto tooLarge = std::ranges::count_if(
            vocabularyTerms_, [](const auto& term) { return term.weight && *term.weight > maxBoost; }))
        logger_.warning(fmt::format(
            "Custom vocabulary: {} term(s) with weight > {:.1f} use the {:.1f} default instead (a weight "
            "that large is a CTC rescoring value, not a per-token logit bonus)",
            tooLarge, maxBoost, defaultBoost));
    TokenPieces pieces = tokenizer_->base().vocabulary();
    std::erase_if(pieces,
                  [&](const auto& piece) { return piece.first < 0 || piece.first >= config_.vocabSize; });
    vocabularyBias_ = NemotronVocabularyBias::make(vocabularyTerms_, pieces, defaultBoost);
    if (!vocabularyBias_)
        logger_.warning("Custom vocabulary: no usable terms after length/weight guards");
    else if (networks_.contains(decoderJointArgmax) && !networks_.contains(decoderJointNoEncProj))
        // `decoderJointArgmax` would be faster, but returns no scores ("logits").
        logger_.info("Custom vocabulary active: preferring the logits-producing step decoder over the "
                     "fused-argmax (decoder_joint_argmax) asset so emissions can be biased");
}

void Manager::loadLogitsStepDecoderForVocabulary(SharedNemotronMultilingualModels& models,
                                                 const platform::Path& folder) const {
    if (!NemotronNetworkFiles::lacksScores(models.networks) ||
        !NemotronNetworkFiles::find(folder, decoderJoint))
        return;
    try {
        NemotronNetworks networks = models.networks;
        networks.emplace(decoderJoint, platform::MLModel(NemotronNetworkFiles::locateModelBundle(
                                                             folder, decoderJoint, logger_),
                                                         models.mlConfiguration));
        NemotronNetworkFiles::requireCompatible(networks, models.config);
        models.networks = std::move(networks);
        // B2 is `decoderJointArgmax`, and B1 is `decoderJoint`.
        logger_.info("Loaded decoder_joint for custom vocabulary — the fused-argmax (B2) path exposes no "
                     "logits, so biased decoding uses B1");
    } catch (const platform::Error& error) {
        logger_.warning("Custom vocabulary: failed to load decoder_joint from " + folder.string() + ": " +
                        error.what());
    }
}

bool Manager::vocabularyBiasPrefersLogits() const {
    return vocabularyBias_ &&
           (networks_.contains(decoderJoint) || (networks_.contains(decoder) && networks_.contains(joint)));
}

int Manager::selectToken(std::span<const float> scores) {
    const auto blank = int(config_.blankIdx);
    if (scores.empty()) return blank;
    const int best = int(platform::indexOfGreatest(scores));
    // A half-precision network may return only infinities and NaNs.
    if (!(scores[std::size_t(best)] > std::numeric_limits<float>::lowest())) return blank;
    if (!vocabularyBias_) return best;
    int chosen = best;
    float greatest = scores[std::size_t(best)];
    for (const auto& [id, boost] : vocabularyBias_->candidates()) {
        if (std::size_t(id) >= scores.size() || !(scores[std::size_t(id)] + boost > greatest)) continue;
        chosen = id;
        greatest = scores[std::size_t(id)] + boost;
    }
    if (chosen != best && nemotronBiasLogEnabled()) {
        const auto describe = [&](int id) {
            const std::string* const piece = tokenizer_ ? tokenizer_->rawToken(id) : nullptr;
            const std::string text = id == blank ? "<blank>" : piece ? *piece : "?";
            constexpr bool keepsPointZero = true; // "5.0", not "5"
            return fmt::format("'{}'({})", text,
                               platform::numbers::toText(scores[std::size_t(id)], keepsPointZero));
        };
        platform::streams::writeStandardError("bias-flip: " + describe(best) + " -> " + describe(chosen) +
                                              "\n");
    }
    return chosen;
}

} // namespace vantor
