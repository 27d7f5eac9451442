#include "VantorAudio/SenseVoice/SenseVoiceManager.h"

#include "Platform/Models/ArrayConstraint.h"
#include "Platform/Text/Regex.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/Foundation/AudioConverter.h"
#include "VantorAudio/Recognition/LogitsArgmax.h"
#include "VantorAudio/Recognition/ModelFamily.h"
#include "VantorAudio/Recognition/SpeechFrames.h"
#include "VantorAudio/Vocabulary/CtcDecoding.h"

#include <fmt/format.h>

#include <algorithm>

namespace vantor {

namespace names = ModelNames::SenseVoice;
using namespace SenseVoiceConfig;
using platform::MLComputeUnits;
using platform::MLMultiArray;

namespace {

const char* encoderFile(SenseVoiceEncoderPrecision precision) {
    static constexpr std::array files{names::encoderFile, names::encoderInt8File, names::encoderFp32File};
    return files.at(std::size_t(precision));
}

ModelFamily familyOf(SenseVoiceEncoderPrecision precision) {
    return {.name = "SenseVoice",
            .loggerCategory = "SenseVoiceModels",
            .repo = Repo::senseVoiceSmall,
            .requiredFiles = {names::preprocessorFile, encoderFile(precision), names::vocabularyFile},
            .variant = names::rawValue(precision)};
}

/// Returns the names of all tags: "en" and "HAPPY" for "<|en|><|HAPPY|>Hello".
std::vector<std::string> tagsOf(const std::string& text) {
    static const platform::Regex tag(R"(<\|([^|]*)\|>)");
    std::vector<std::string> tags;
    for (const auto& match : tag.all(text)) tags.emplace_back(match.groups[0]->in(text));
    return tags;
}

std::optional<std::string> languageOf(const std::vector<std::string>& tags) {
    static constexpr std::array<std::string_view, 6> languages{"zh", "en", "yue", "ja", "ko", "nospeech"};
    if (tags.empty()) return std::nullopt;
    const auto language = std::ranges::find_first_of(tags, languages);
    // The language's tag comes first, so an unknown one may be a language that isn't listed here.
    return language == tags.end() ? tags.front() : *language;
}

} // namespace

std::int64_t SenseVoiceConfig::pickBucket(std::int64_t frames) {
    return SpeechFrames::inputLengthFor(buckets, frames);
}

platform::Path SenseVoiceModels::download(SenseVoiceEncoderPrecision precision, bool force,
                                          const ProgressHandler& progressHandler) {
    return familyOf(precision).download(force, progressHandler);
}

bool SenseVoiceModels::modelsExist(const platform::Path& folder, SenseVoiceEncoderPrecision precision) {
    return familyOf(precision).modelsExist(folder);
}

SenseVoiceModels SenseVoiceModels::load(const platform::Path& folder, SenseVoiceEncoderPrecision precision) {
    const ModelFamily family = familyOf(precision);
    const auto units = precision == SenseVoiceEncoderPrecision::fp32 ? MLComputeUnits::all
                                                                     : MLComputeUnits::cpuAndNeuralEngine;
    SenseVoiceModels models{family.loadModel(folder, names::preprocessorFile, MLComputeUnits::cpuOnly),
                            family.loadModel(folder, encoderFile(precision), units),
                            ModelFamily::loadVocabulary(folder)};
    AppLogger(family.loggerCategory)
        .info(fmt::format("Loaded SenseVoice (encoder: {}, vocab: {})", names::rawValue(precision),
                          models.vocabulary.size()));
    return models;
}

SenseVoiceModels SenseVoiceModels::downloadAndLoad(SenseVoiceEncoderPrecision precision,
                                                   const ProgressHandler& progressHandler) {
    return familyOf(precision).loadWithRecovery(
        progressHandler, [&](const platform::Path& folder) { return load(folder, precision); });
}

SenseVoiceManager::SenseVoiceManager(SenseVoiceModels models, std::int32_t language, std::int32_t textNorm)
    : models_(std::move(models)),
      language_(language),
      textNorm_(textNorm),
      tagCandidates_(models_.vocabulary),
      encoderFrameCounts_(acceptedFrameCounts(models_.encoder)) {}

std::vector<std::int64_t> SenseVoiceManager::acceptedFrameCounts(const platform::MLModel& encoder) {
    std::vector<std::int64_t> counts;
    if (const auto* const speech =
            platform::arrayConstraint(encoder.modelDescription().inputDescriptionsByName, "speech")) {
        auto shapes = speech->enumeratedShapes;
        if (shapes.empty() && speech->sizeRanges.empty()) shapes.push_back(speech->shape);
        for (const auto& shape : shapes)
            if (shape.size() == 3 && shape[1] > 0) counts.push_back(shape[1]);
    }
    if (counts.empty()) return {buckets.begin(), buckets.end()}; // the default frame counts
    std::ranges::sort(counts);
    counts.erase(std::unique(counts.begin(), counts.end()), counts.end());
    return counts;
}

SenseVoiceTranscription SenseVoiceManager::transcribeDetailed(std::span<const float> audio) const {
    if (audio.empty()) return {};
    const MLMultiArray features =
        SpeechFrames::features(models_.preprocessor, audio, featureDim, "SenseVoice");
    const std::int64_t allFrames = features.shape()[1];
    const std::int64_t frames = std::min(allFrames, encoderFrameCounts_.back());
    if (allFrames > frames)
        AppLogger("SenseVoiceManager")
            .warning(fmt::format("Audio exceeds max length; truncating {} → {} frames", allFrames, frames));
    if (frames == 0) return {};
    const std::int64_t length = SpeechFrames::inputLengthFor(encoderFrameCounts_, frames);
    const auto number = [](std::int64_t value) { return MLMultiArray::ofInts({1}, {std::int32_t(value)}); };
    const MLMultiArray logits =
        SpeechFrames::predict(models_.encoder,
                              {{"speech", SpeechFrames::padded(features, frames, length)},
                               {"speech_lengths", number(frames)},
                               {"language", number(language_)},
                               {"textnorm", number(textNorm_)}},
                              "ctc_logits", "SenseVoice encoder");

    const auto tagFrames = LogitsArgmax::leadingRows(logits, numQueryTokens);
    const std::int64_t validFrames = std::min(logits.shape()[1], numQueryTokens + frames);
    LogitsArgmax::throwIfAllNaN(logits, validFrames, "SenseVoice encoder");
    const std::string raw =
        ctcGreedyDecode(SpeechFrames::slice(logits, 0, validFrames), models_.vocabulary, blankId);
    SenseVoiceTranscription result{withoutTags(raw), std::nullopt, tagsOf(raw), {}};
    result.language = languageOf(result.tags);
    if (tagFrames.size() >= 3)
        result.scores = {SenseVoiceTagScoring::score(tagFrames[0], tagCandidates_.language),
                         SenseVoiceTagScoring::score(tagFrames[1], tagCandidates_.emotion),
                         SenseVoiceTagScoring::score(tagFrames[2], tagCandidates_.event)};
    return result;
}

std::string SenseVoiceManager::transcribe(const platform::Path& file) const {
    return transcribe(AudioConverter().resampleAudioFile(file));
}

} // namespace vantor
