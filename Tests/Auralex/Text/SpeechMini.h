#pragma once

#include "Auralex/Models/WhisperTokenizerWrapper.h"
#include "Auralex/Text/SegmentSeeker.h"
#include "Auralex/Text/TextDecoder.h"
#include "Auralex/Text/TranscribeTask.h"
#include "Platform/Audio/AVAudioFile.h"
#include "Platform/Audio/AVAudioPCMBuffer.h"
#include "Platform/Models/MLModel.h"

#include <algorithm>
#include <memory>
#include <string>
#include <vector>

namespace auralex::test {

/// The small demonstration model and its recordings.
inline const platform::Path speechMini = platform::Path(LAVENA_RESOURCES) / "speech-mini";

inline std::vector<float> samplesOf(const std::string& recording) {
    platform::AVAudioFile file(speechMini / "speech" / recording);
    platform::AVAudioPCMBuffer buffer(file.processingFormat(), static_cast<std::size_t>(file.length()));
    file.read(buffer);
    return {buffer.floatChannelData(0), buffer.floatChannelData(0) + buffer.frameLength()};
}

class Samples : public AudioProcessing {
public:
    std::optional<AudioProcessorOutputType> padOrTrim(std::span<const float> fromArray, std::int64_t startAt,
                                                      std::int64_t toLength) override {
        const platform::MLMultiArray array({toLength}, platform::MLMultiArrayDataType::float32);
        const auto part = fromArray.subspan(static_cast<std::size_t>(startAt));
        std::copy_n(part.begin(), std::min<std::int64_t>(std::ssize(part), toLength), array.data<float>());
        return array;
    }
    std::vector<float> audioSamples() const override { return {}; }
    void purgeAudioSamples(std::size_t) override {}
    std::vector<float> relativeEnergy() const override { return {}; }
    int relativeEnergyWindow() const override { return 0; }
    void setRelativeEnergyWindow(int) override {}
    void startRecordingLive(std::optional<DeviceId>, SampleCallback) override {}
    platform::Stream<std::vector<float>> startStreamingRecordingLive(std::optional<DeviceId>) override {
        return {};
    }
    void pauseRecording() override {}
    void stopRecording() override {}
    void resumeRecordingLive(std::optional<DeviceId>, SampleCallback) override {}
};

class Mel : public FeatureExtracting {
public:
    std::optional<std::int64_t> melCount() const override { return 80; }
    std::optional<std::int64_t> windowSamples() const override { return 480'000; }
    std::optional<FeatureExtractorOutputType>
    logMelSpectrogram(const AudioProcessorOutputType& audio) override {
        return MelSpectrogramOutput(model_.prediction(MelSpectrogramInput(*audio.multiArrayValue())))
            .melspectrogram_features();
    }

private:
    platform::MLModel model_{speechMini / "MelSpectrogram.mlmodelc"};
};

class Encoder : public AudioEncoding {
public:
    std::optional<std::int64_t> embedSize() const override { return 128; }
    std::optional<AudioEncoderOutputType>
    encodeFeatures(const FeatureExtractorOutputType& features) override {
        return AudioEncoderOutput(model_.prediction(AudioEncoderInput(*features.multiArrayValue())))
            .encoder_output_embeds();
    }

private:
    platform::MLModel model_{speechMini / "AudioEncoder.mlmodelc"};
};

/// Everything a transcription needs, loaded once a program.
struct SpeechMini {
    std::shared_ptr<Samples> audioProcessor = std::make_shared<Samples>();
    std::shared_ptr<Mel> featureExtractor = std::make_shared<Mel>();
    std::shared_ptr<Encoder> audioEncoder = std::make_shared<Encoder>();
    std::shared_ptr<TextDecoder> textDecoder = std::make_shared<TextDecoder>();
    std::shared_ptr<WhisperTokenizer> tokenizer =
        std::make_shared<WhisperTokenizerWrapper>(tensyl::AutoTokenizerWrapper::fromModelFolder(speechMini));

    SpeechMini() {
        textDecoder->loadModel(speechMini / "TextDecoder.mlmodelc", platform::MLComputeUnits::all);
        textDecoder->tokenizer = tokenizer;
        textDecoder->isModelMultilingual = true;
    }
    static SpeechMini& shared() {
        static SpeechMini model;
        return model;
    }

    TranscribeTask task(std::shared_ptr<TextDecoding> decoder = nullptr) const {
        return {TranscriptionTimings(),
                std::nullopt,
                audioProcessor,
                audioEncoder,
                featureExtractor,
                std::make_shared<SegmentSeeker>(),
                decoder ? decoder : textDecoder,
                tokenizer};
    }
};

} // namespace auralex::test
