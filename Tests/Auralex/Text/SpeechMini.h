#pragma once

#include "Auralex/Audio/AudioEncoder.h"
#include "Auralex/Audio/AudioProcessor.h"
#include "Auralex/Audio/FeatureExtractor.h"
#include "Auralex/Models/WhisperTokenizerWrapper.h"
#include "Auralex/Text/SegmentSeeker.h"
#include "Auralex/Text/TextDecoder.h"
#include "Auralex/Text/TranscribeTask.h"
#include "Tests/Support/Resources.h"

#include <memory>
#include <string>
#include <vector>

namespace auralex {

/// The small demonstration model and its recordings.
inline const platform::Path speechMini = test::resources() / "speech-mini";

inline std::vector<float> samplesOf(const std::string& recording) {
    return AudioProcessor::loadAudioAsFloatArray(speechMini / "speech" / recording);
}

/// Everything a transcription needs, loaded once per program.
struct SpeechMini {
    std::shared_ptr<AudioProcessor> audioProcessor = std::make_shared<AudioProcessor>();
    std::shared_ptr<FeatureExtractor> featureExtractor = std::make_shared<FeatureExtractor>();
    std::shared_ptr<AudioEncoder> audioEncoder = std::make_shared<AudioEncoder>();
    std::shared_ptr<TextDecoder> textDecoder = std::make_shared<TextDecoder>();
    std::shared_ptr<WhisperTokenizer> tokenizer =
        std::make_shared<WhisperTokenizerWrapper>(tensyl::AutoTokenizerWrapper::fromModelFolder(speechMini));

    SpeechMini() {
        constexpr auto units = platform::MLComputeUnits::all;
        featureExtractor->loadModel(speechMini / "MelSpectrogram.mlmodelc", units);
        audioEncoder->loadModel(speechMini / "AudioEncoder.mlmodelc", units);
        textDecoder->loadModel(speechMini / "TextDecoder.mlmodelc", units);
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

/// Returns the tokens of a text such as "<|0.00|> one two<|1.00|>". Each number up to twelve is one token,
/// and so is each time.
inline std::vector<int> tokensOf(const std::string& text) {
    const std::vector<int> tokens = SpeechMini::shared().tokenizer->encode(text);
    return {tokens.begin() + 2, tokens.end() - 1}; // without the special tokens that were added at both ends
}

} // namespace auralex
