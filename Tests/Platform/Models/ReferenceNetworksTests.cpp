#include "Platform/Audio/AVAudioFile.h"
#include "Platform/Audio/AVAudioPCMBuffer.h"
#include "Platform/Json/Json.h"
#include "Platform/Models/MLModel.h"
#include "Platform/System/Files.h"
#include "Tests/Support/Resources.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <filesystem>

using Inputs = platform::MLDictionaryFeatureProvider;
using platform::MLModel;
using platform::MLMultiArray;
using platform::MLMultiArrayDataType;

// Compares small trained networks with the framework in which they were trained.

namespace {

const std::filesystem::path speech = test::resources() / "speech-mini";
const std::filesystem::path voices = test::resources() / "voices-mini";

// Reads what a network returned in that framework. The file contains only the elements; their shape is in
// shapes.json.
MLMultiArray reference(const std::filesystem::path& set, const std::string& name) {
    const auto shapes = platform::Json::parse(platform::files::read(set / "reference" / "shapes.json"));
    MLMultiArray::Shape shape;
    for (const auto& size : *shapes.find("shapes")->find(name)->array()) shape.push_back(*size.integer());
    const bool isHalf = std::filesystem::exists(set / "reference" / (name + ".f16"));
    const std::string bytes = platform::files::read(set / "reference" / (name + (isHalf ? ".f16" : ".f32")));
    const MLMultiArray array(shape, isHalf ? MLMultiArrayDataType::float16 : MLMultiArrayDataType::float32);
    EXPECT_EQ(bytes.size(),
              static_cast<std::size_t>(array.count()) * platform::elementSize(array.dataType()));
    std::memcpy(array.dataPointer(), bytes.data(), bytes.size());
    return array;
}

// Returns the first samples of a recording, padded with zeros.
MLMultiArray recording(const std::filesystem::path& path, std::int64_t samples) {
    platform::AVAudioFile file(path);
    platform::AVAudioPCMBuffer buffer(file.processingFormat(), static_cast<std::size_t>(samples));
    file.read(buffer);
    const MLMultiArray array({samples}, MLMultiArrayDataType::float32);
    std::copy_n(buffer.floatChannelData(0), buffer.frameLength(), array.data<float>());
    return array;
}

// Returns the error as a share of the expected output. Both are measured by their root mean square.
double relativeError(const MLMultiArray& found, const MLMultiArray& expected) {
    EXPECT_EQ(found.shape(), expected.shape());
    const auto a = found.toFloats(), b = expected.toFloats();
    double difference = 0, reference = 0;
    for (std::size_t i = 0; i < b.size(); ++i) {
        difference += std::pow(double(a.at(i)) - b[i], 2);
        reference += std::pow(double(b[i]), 2);
    }
    return std::sqrt(difference / reference);
}

} // namespace

TEST(ReferenceNetworks, SpeechRecognitionMatchesTheOriginal) {
    const MLModel mel(speech / "MelSpectrogram.mlmodelc"), encoder(speech / "AudioEncoder.mlmodelc"),
        decoder(speech / "TextDecoder.mlmodelc");
    const auto features =
        mel.prediction(Inputs({{"audio", recording(speech / "speech" / "en-meeting.wav", 30 * 16000)}}));
    EXPECT_LT(relativeError(*features->multiArray("melspectrogram_features"),
                            reference(speech, "melspectrogram_features")),
              2e-3);

    const auto embeddings = encoder.prediction(
        Inputs({{"melspectrogram_features", reference(speech, "melspectrogram_features")}}));
    EXPECT_LT(relativeError(*embeddings->multiArray("encoder_output_embeds"),
                            reference(speech, "encoder_output_embeds")),
              2e-3);

    // The decoder's first step: every position but the first is still empty, and masked.
    const auto half = MLMultiArrayDataType::float16, integer = MLMultiArrayDataType::int32;
    constexpr int startOfTranscript = 698, positions = 224;
    const MLMultiArray updateMask({1, positions}, integer), paddingMask({1, positions}, half);
    updateMask.set(0, 1);
    paddingMask.fill(-10000);
    paddingMask.set(0, 0);
    const auto step =
        decoder.prediction(Inputs({{"input_ids", MLMultiArray::ofInts({1}, {startOfTranscript})},
                                   {"cache_length", MLMultiArray::ofInts({1}, {0})},
                                   {"key_cache", MLMultiArray({1, 256, 1, positions}, half)},
                                   {"value_cache", MLMultiArray({1, 256, 1, positions}, half)},
                                   {"kv_cache_update_mask", updateMask},
                                   {"encoder_output_embeds", reference(speech, "encoder_output_embeds")},
                                   {"decoder_key_padding_mask", paddingMask}}));
    for (const char* name :
         {"logits", "key_cache_updates", "value_cache_updates", "alignment_heads_weights"}) {
        EXPECT_EQ(step->multiArray(name)->dataType(), half) << name;
        EXPECT_LT(
            relativeError(*step->multiArray(name), reference(speech, std::string("first-step.") + name)),
            2e-3)
            << name;
    }
}

TEST(ReferenceNetworks, SpeakerDiarizationMatchesTheOriginal) {
    const auto network = [](const char* name) { return MLModel(voices / "speaker-diarization" / name); };
    constexpr int samples = 10 * 16000, frames = 589; // ten seconds
    const MLMultiArray sound = recording(voices / "meetings" / "meeting1.flac", samples);
    const MLMultiArray audio(sound.memory(), {1, 1, samples}, MLMultiArrayDataType::float32,
                             /*strides=*/{samples, samples, 1});
    const MLMultiArray weights({1, frames}, MLMultiArrayDataType::float32); // how much each frame counts
    weights.fill(1);

    const auto segments = network("Segmentation.mlmodelc").prediction(Inputs({{"audio", audio}}));
    EXPECT_LT(relativeError(*segments->multiArray("segments"), reference(voices, "segments")), 1e-4);
    const auto features = network("FBank.mlmodelc").prediction(Inputs({{"audio", audio}}));
    EXPECT_LT(relativeError(*features->multiArray("fbank_features"), reference(voices, "fbank_features")),
              1e-4);
    const auto embedding = network("Embedding.mlmodelc")
                               .prediction(Inputs({{"fbank_features", reference(voices, "fbank_features")},
                                                   {"weights", weights}}));
    EXPECT_LT(relativeError(*embedding->multiArray("embedding"), reference(voices, "embedding")), 1e-4);
    const auto rho =
        network("PldaRho.mlmodelc").prediction(Inputs({{"embeddings", reference(voices, "embedding")}}));
    EXPECT_LT(relativeError(*rho->multiArray("rho"), reference(voices, "rho")), 1e-4);
}
