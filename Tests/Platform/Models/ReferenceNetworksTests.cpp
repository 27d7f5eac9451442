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

using platform::MLDictionaryFeatureProvider;
using platform::MLModel;
using platform::MLMultiArray;
using platform::MLMultiArrayDataType;

namespace {

const std::filesystem::path speech = test::resources() / "speech-mini";
const std::filesystem::path voices = test::resources() / "voices-mini";

// Returns a network's output in the framework in which it was trained: raw numbers, with their shape in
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

// Returns the root mean square of the differences, relative to that of the reference.
double distance(const MLMultiArray& found, const MLMultiArray& expected) {
    EXPECT_EQ(found.shape(), expected.shape());
    const auto a = found.toFloats(), b = expected.toFloats();
    double difference = 0, whole = 0;
    for (std::size_t i = 0; i < b.size(); ++i) {
        difference += std::pow(double(a.at(i)) - b[i], 2);
        whole += std::pow(double(b[i]), 2);
    }
    return std::sqrt(difference / whole);
}

} // namespace

TEST(ReferenceNetworks, SpeechRecognitionMatchesTheOriginal) {
    const MLModel mel(speech / "MelSpectrogram.mlmodelc"), encoder(speech / "AudioEncoder.mlmodelc"),
        decoder(speech / "TextDecoder.mlmodelc");
    const auto features = mel.prediction(
        MLDictionaryFeatureProvider({{"audio", recording(speech / "speech" / "en-meeting.wav", 480000)}}));
    EXPECT_LT(distance(*features->multiArray("melspectrogram_features"),
                       reference(speech, "melspectrogram_features")),
              2e-3);

    const auto embeddings = encoder.prediction(MLDictionaryFeatureProvider(
        {{"melspectrogram_features", reference(speech, "melspectrogram_features")}}));
    EXPECT_LT(distance(*embeddings->multiArray("encoder_output_embeds"),
                       reference(speech, "encoder_output_embeds")),
              2e-3);

    const auto half = MLMultiArrayDataType::float16, integer = MLMultiArrayDataType::int32;
    const MLMultiArray place({1, 224}, integer), padding({1, 224}, half);
    place.set(0, 1);
    padding.fill(-10000);
    padding.set(0, 0);
    const auto step = decoder.prediction(
        MLDictionaryFeatureProvider({{"input_ids", MLMultiArray::ofInts({1}, {698})},
                                     {"cache_length", MLMultiArray::ofInts({1}, {0})},
                                     {"key_cache", MLMultiArray({1, 256, 1, 224}, half)},
                                     {"value_cache", MLMultiArray({1, 256, 1, 224}, half)},
                                     {"kv_cache_update_mask", place},
                                     {"encoder_output_embeds", reference(speech, "encoder_output_embeds")},
                                     {"decoder_key_padding_mask", padding}}));
    for (const char* name :
         {"logits", "key_cache_updates", "value_cache_updates", "alignment_heads_weights"}) {
        EXPECT_EQ(step->multiArray(name)->dataType(), half) << name;
        EXPECT_LT(distance(*step->multiArray(name), reference(speech, std::string("first-step.") + name)),
                  2e-3)
            << name;
    }
}

TEST(ReferenceNetworks, SpeakerDiarizationMatchesTheOriginal) {
    const auto network = [](const char* name) { return MLModel(voices / "speaker-diarization" / name); };
    const MLMultiArray sound = recording(voices / "meetings" / "meeting1.flac", 160000);
    const MLMultiArray audio(sound.memory(), {1, 1, 160000}, MLMultiArrayDataType::float32,
                             {160000, 160000, 1});
    const MLMultiArray weights({1, 589}, MLMultiArrayDataType::float32);
    weights.fill(1);

    const auto segments =
        network("Segmentation.mlmodelc").prediction(MLDictionaryFeatureProvider({{"audio", audio}}));
    EXPECT_LT(distance(*segments->multiArray("segments"), reference(voices, "segments")), 1e-4);
    const auto features =
        network("FBank.mlmodelc").prediction(MLDictionaryFeatureProvider({{"audio", audio}}));
    EXPECT_LT(distance(*features->multiArray("fbank_features"), reference(voices, "fbank_features")), 1e-4);
    const auto embedding =
        network("Embedding.mlmodelc")
            .prediction(MLDictionaryFeatureProvider(
                {{"fbank_features", reference(voices, "fbank_features")}, {"weights", weights}}));
    EXPECT_LT(distance(*embedding->multiArray("embedding"), reference(voices, "embedding")), 1e-4);
    const auto rho =
        network("PldaRho.mlmodelc")
            .prediction(MLDictionaryFeatureProvider({{"embeddings", reference(voices, "embedding")}}));
    EXPECT_LT(distance(*rho->multiArray("rho"), reference(voices, "rho")), 1e-4);
}
