// The speech recogniser with networks of the size of Whisper base, on sound that fills every window with
// text.
//
//   predictions.share         share of a transcription's time that is spent in predictions
//   predictions.share.words   the same with word timestamps

#include "Auralex/Audio/AudioEncoding.h"
#include "Auralex/Audio/FeatureExtracting.h"
#include "Auralex/Core/Auralex.h"
#include "Auralex/Text/TextDecoding.h"
#include "Benchmarks/Benchmark.h"
#include "Platform/Json/Json.h"
#include "Platform/System/Files.h"
#include "Tests/Support/Networks/WhisperNetworks.h"

#include <fmt/format.h>

#include <cmath>
#include <string>
#include <vector>

using platform::Json;

namespace {

/// Writes a vocabulary in Whisper's order. It has no merges, as nothing is encoded.
void writeTokenizer(const platform::Path& folder) {
    constexpr int textTokens = 50257;
    Json::Object vocabulary;
    for (int id = 0; id < textTokens; ++id) vocabulary.emplace_back(fmt::format("Ġw{}", id), id);
    Json::Array added;
    const auto add = [&](const std::string& token) {
        added.push_back(
            Json::object({{"id", textTokens + std::ssize(added)}, {"content", token}, {"special", true}}));
    };
    add("<|endoftext|>");
    add("<|startoftranscript|>");
    add("<|en|>");
    for (int i = 1; i < 99; ++i) add(fmt::format("<|language{}|>", i));
    for (const char* name :
         {"translate", "transcribe", "startoflm", "startofprev", "nospeech", "notimestamps"})
        add(fmt::format("<|{}|>", name));
    for (int i = 0; i <= 1500; ++i) add(fmt::format("<|{:.2f}|>", i * 0.02));
    platform::files::write(folder / "tokenizer_config.json", R"({"tokenizer_class": "WhisperTokenizer"})");
    platform::files::write(folder / "config.json", R"({"model_type": "whisper"})");
    platform::files::write(
        folder / "tokenizer.json",
        Json::object(
            {{"added_tokens", added},
             {"pre_tokenizer", Json::object({{"type", "ByteLevel"}})},
             {"decoder", Json::object({{"type", "ByteLevel"}})},
             {"model", Json::object({{"type", "BPE"}, {"vocab", vocabulary}, {"merges", Json::Array()}})}})
            .write());
}

/// Makes the stage add the time of each prediction to `seconds`.
template<class Stage>
void measure(Stage& stage, double& seconds) {
    auto& owner = dynamic_cast<auralex::WhisperMLModel&>(stage);
    const platform::MLModel model = owner.model().value();
    owner.setModel(platform::MLModel(
        model.modelDescription(),
        [model, &seconds](const auto& input, const platform::MLState*, const auto& options) {
            const double start = auralex::absoluteTime();
            auto output = model.prediction(input, options);
            seconds += auralex::absoluteTime() - start;
            return output;
        }));
}

void measureWhisper() {
    const platform::TemporaryFolder folder;
    const whisper::Size& base = whisper::sizes[1];
    whisper::writeMelSpectrogram(folder.path() / "MelSpectrogram.mlmodelc");
    whisper::writeEncoder(folder.path() / "AudioEncoder.mlmodelc", base);
    whisper::writeDecoder(folder.path() / "TextDecoder.mlmodelc", base);
    writeTokenizer(folder.path());
    auralex::Auralex engine({.modelFolder = folder.path()});
    double predictions = 0;
    measure(*engine.featureExtractor, predictions);
    measure(*engine.audioEncoder, predictions);
    measure(*engine.textDecoder, predictions);

    std::vector<float> sound(5 * whisper::samples);
    for (std::size_t i = 0; i < sound.size(); ++i)
        sound[i] = 0.3f * std::sin(0.1f * static_cast<float>(i % 100'000));
    // Random networks are never confident, so no threshold may stop them.
    auralex::DecodingOptions options{.temperatureFallbackCount = 0};
    options.compressionRatioThreshold = options.logProbThreshold = options.firstTokenLogProbThreshold =
        options.noSpeechThreshold = std::nullopt;
    for (const bool words : {false, true}) {
        options.wordTimestamps = words;
        predictions = 0;
        const auto result = engine.transcribe(sound, options, [](const auto&) { return std::nullopt; }).at(0);
        const auto timings = result->timings.get();
        if (timings.totalDecodingLoops < 100 * timings.totalEncodingRuns ||
            (words && timings.totalTimestampAlignmentRuns == 0))
            throw std::runtime_error("the windows were not filled with text");
        report(words ? "predictions.share.words" : "predictions.share", predictions / timings.fullPipeline);
    }
}

const BenchmarkGroup group("whisper", measureWhisper);

} // namespace
