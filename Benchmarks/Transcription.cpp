// A long transcription with networks of Whisper base's true size and random weights.
//
//   transcription.base.predictions   share of its time that is spent inside the networks

#include "Auralex/Audio/AudioEncoder.h"
#include "Auralex/Audio/AudioProcessor.h"
#include "Auralex/Audio/FeatureExtractor.h"
#include "Auralex/Text/SegmentSeeker.h"
#include "Auralex/Text/TextDecoder.h"
#include "Auralex/Text/TranscribeTask.h"
#include "Benchmarks/Benchmark.h"
#include "Benchmarks/WhisperNetworks.h"
#include "Platform/System/Files.h"

#include <cmath>
#include <memory>
#include <vector>

using namespace auralex;

namespace {

/// The public multilingual vocabulary's places; every token is a word of its own.
class PlainTokenizer : public WhisperTokenizer {
public:
    std::vector<int> encode(const std::string&) const override { return {}; }
    std::string decode(const std::vector<int>& tokens) const override {
        std::string text;
        for (const int token : tokens) text += " " + std::to_string(token);
        return text;
    }
    std::optional<int> convertTokenToId(const std::string&) const override { return std::nullopt; }
    std::optional<std::string> convertIdToToken(int id) const override { return std::to_string(id); }
    const SpecialTokens& specialTokens() const override { return specialTokens_; }
    const std::set<int>& allLanguageTokens() const override { return languages_; }
    WordTokens splitToWordTokens(const std::vector<int>& tokens) const override {
        WordTokens result;
        for (const int token : tokens) {
            result.words.push_back(decode({token}));
            result.wordTokens.push_back({token});
        }
        return result;
    }

private:
    SpecialTokens specialTokens_;
    std::set<int> languages_ = {specialTokens_.englishToken};
};

/// The stage's model, whose predictions add their time to `seconds`.
void measure(WhisperMLModel& stage, const std::filesystem::path& folder, double& seconds) {
    const platform::MLModel model(folder);
    stage.setModel(platform::MLModel(model.modelDescription(),
                                     [model, &seconds](const platform::MLFeatureProvider& input,
                                                       const platform::MLState*, const auto& options) {
                                         const double start = absoluteTime();
                                         auto output = model.prediction(input, options);
                                         seconds += absoluteTime() - start;
                                         return output;
                                     }));
}

void measureTranscription() {
    const platform::TemporaryFolder folder("lavena-benchmarks");
    const whisper::Size& base = whisper::sizes[1];
    const auto mel = folder / "Mel.mlmodelc", encoder = folder / "Encoder.mlmodelc",
               decoder = folder / "Decoder.mlmodelc";
    whisper::writeMelSpectrogram(mel);
    whisper::writeEncoder(encoder, base);
    whisper::writeDecoder(decoder, base);

    double predictions = 0;
    const auto featureExtractor = std::make_shared<FeatureExtractor>();
    const auto audioEncoder = std::make_shared<AudioEncoder>();
    const auto textDecoder = std::make_shared<TextDecoder>();
    measure(*featureExtractor, mel, predictions);
    measure(*audioEncoder, encoder, predictions);
    measure(*textDecoder, decoder, predictions);
    const auto tokenizer = std::make_shared<PlainTokenizer>();
    textDecoder->tokenizer = tokenizer;
    textDecoder->isModelMultilingual = true;

    std::vector<float> audio(120 * Constants::sampleRate);
    for (std::size_t i = 0; i < audio.size(); ++i)
        audio[i] = 0.3f * std::sin(static_cast<float>(i % 16'000) * 0.05f);
    TranscribeTask task({}, std::nullopt, std::make_shared<AudioProcessor>(), audioEncoder, featureExtractor,
                        std::make_shared<SegmentSeeker>(), textDecoder, tokenizer);
    // Random words never please the tests of quality.
    const DecodingOptions options{.temperatureFallbackCount = 0, .firstTokenLogProbThreshold = std::nullopt};
    const double start = absoluteTime();
    task.run(audio, options, [](const auto&) { return std::nullopt; });
    report("transcription.base.predictions", predictions / (absoluteTime() - start));
}

const BenchmarkGroup group("transcription", measureTranscription);

} // namespace
