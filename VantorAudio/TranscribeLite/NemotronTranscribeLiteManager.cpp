#include "VantorAudio/TranscribeLite/NemotronTranscribeLiteManager.h"

#include "Platform/System/Date.h"
#include "Platform/Tasks/Task.h"
#include "VantorAudio/Foundation/AudioConverter.h"
#include "VantorAudio/Foundation/VDSPOperations.h"
#include "VantorAudio/Recognition/ASRError.h"
#include "VantorAudio/TranscribeLite/NemotronTranscribeLiteSpeakers.h"

#include <algorithm>
#include <functional>
#include <utility>

namespace vantor {

namespace config = NemotronTranscribeLiteConfig;
using platform::MLMultiArray;
using platform::MLMultiArrayDataType;
using platform::clocks::steadySeconds;

namespace {

/// A long recording is processed in windows. The results for the frames from `start` to `end` are used. The
/// network also gets the context around them.
struct Window {
    std::int64_t start, end;
    std::int64_t contextStart, contextEnd;
};

/// Calls `visit` for consecutive windows. Each frame counts in exactly one of them.
void forEachWindow(std::int64_t frames, std::int64_t core, std::int64_t context,
                   const std::function<void(const Window&)>& visit) {
    for (std::int64_t start = 0; start < frames; start += core) {
        platform::checkCancellation();
        const std::int64_t end = std::min(frames, start + core);
        visit({start, end, std::max<std::int64_t>(0, start - context), std::min(frames, end + context)});
    }
}

/// A network's input, reused for each window: rows of frames, with zeros after the window's end.
class WindowInput {
public:
    WindowInput(std::int64_t rows, std::int64_t length)
        : array_({1, rows, length}, MLMultiArrayDataType::float32) {}

    /// `source` is row-major, with `frames` values per row.
    const MLMultiArray& fill(std::span<const float> source, std::int64_t frames, const Window& window) {
        array_.fill(0);
        for (std::int64_t row = 0; row < array_.shape()[1]; ++row)
            std::copy(source.begin() + row * frames + window.contextStart,
                      source.begin() + row * frames + window.contextEnd,
                      array_.data<float>() + row * array_.shape()[2]);
        return array_;
    }
    const MLMultiArray& array() const { return array_; }

private:
    MLMultiArray array_;
};

platform::MLModel::Features predict(const platform::MLModel& model, const char* name,
                                    const MLMultiArray& input, std::int64_t length) {
    return model.prediction(platform::MLDictionaryFeatureProvider(
        {{name, input}, {"enc_len", MLMultiArray::ofInts({1}, {std::int32_t(length)})}}));
}

/// The encoder combines `stack` mel frames into one frame of its own.
std::int64_t encoderFrames(std::int64_t melFrames) { return (melFrames + config::stack - 1) / config::stack; }

/// Normalises each filter's values to mean 0 and deviation 1. The result has one row per filter.
std::vector<float> normalizePerFeature(const AudioMelSpectrogram::Flat& mel, std::int64_t frames) {
    std::vector<float> normalized(std::size_t(config::nMels * frames));
    for (std::int64_t filter = 0; filter < config::nMels; ++filter) {
        const auto row = std::span(normalized).subspan(std::size_t(filter * frames), std::size_t(frames));
        for (std::size_t frame = 0; frame < row.size(); ++frame)
            row[frame] = mel.mel[frame * config::nMels + std::size_t(filter)];
        VDSPOperations::standardize(row, 1e-5);
    }
    return normalized;
}

} // namespace

NemotronTranscribeLiteManager::NemotronTranscribeLiteManager(NemotronTranscribeLiteModels models,
                                                             Diarizer diarizer)
    : models_(std::move(models)),
      diarizer_(std::move(diarizer)),
      mel_({.sampleRate = config::sampleRate,
            .nMels = config::nMels,
            .nFFT = config::nFFT,
            .hopLength = config::hopLength,
            .winLength = config::winLength,
            .window = models_.melWindow,
            .filterbank = models_.melFilterbank}) {}

NemotronTranscribeLiteManager NemotronTranscribeLiteManager::load(platform::MLComputeUnits computeUnits,
                                                                  const ProgressHandler& progressHandler) {
    return NemotronTranscribeLiteManager(
        NemotronTranscribeLiteModels::downloadAndLoad(computeUnits, progressHandler));
}

void NemotronTranscribeLiteManager::warmup() {
    const platform::OperationGate::Turn turn(gate_);
    predict(models_.encoder, "mel", WindowInput(config::nMels, config::windowMelFrames).array(),
            config::windowEncoderFrames);
    predict(models_.ctcHead, "states",
            WindowInput(config::encoderChannels, config::windowEncoderFrames).array(),
            config::windowEncoderFrames);
}

NemotronTranscribeLiteManager::Encoded NemotronTranscribeLiteManager::encode(std::span<const float> audio) {
    const std::int64_t melFrames = std::ssize(audio) / config::hopLength;
    if (melFrames < 2) throw ASRError::invalidAudioData();
    // With this padding, there is one more frame, centred on the very end of the sound. It isn't used.
    constexpr float previousSample = 0; // the one before the sound
    const AudioMelSpectrogram::Flat mel = mel_.computeFlatTransposed(
        audio, previousSample, AudioMelSpectrogram::PaddingMode::center, melFrames + 1);
    const std::vector<float> features = normalizePerFeature(mel, melFrames);

    const std::int64_t frames = encoderFrames(melFrames);
    Encoded encoded{std::vector<float>(std::size_t(config::encoderChannels * frames)), frames};
    WindowInput input(config::nMels, config::windowMelFrames);
    forEachWindow(melFrames, config::coreMelFrames, config::contextMelFrames, [&](const Window& window) {
        const auto output = predict(models_.encoder, "mel", input.fill(features, melFrames, window),
                                    encoderFrames(window.contextEnd - window.contextStart));
        auto states = output->multiArray("states");
        if (!states) throw ASRError::processingFailed("Encoder returned no states");
        // The output begins with the context before the window, which is skipped.
        const std::int64_t offset = encoderFrames(window.start - window.contextStart);
        const std::int64_t first = encoderFrames(window.start), count = encoderFrames(window.end) - first;
        const auto& shape = states->shape();
        if (shape.size() != 3 || shape[1] != config::encoderChannels || shape[2] < offset + count)
            throw ASRError::processingFailed("Encoder returned too few states");
        if (states->dataType() != MLMultiArrayDataType::float32 || states->strides()[2] != 1) {
            const MLMultiArray converted(shape, MLMultiArrayDataType::float32);
            converted.copyFrom(*states);
            states = converted;
        }
        for (std::int64_t channel = 0; channel < config::encoderChannels; ++channel)
            std::copy_n(states->data<float>() + channel * states->strides()[1] + offset, count,
                        encoded.states.begin() + channel * frames + first);
    });
    return encoded;
}

/// Returns the likeliest token for each half of an encoder frame.
std::vector<int> NemotronTranscribeLiteManager::runCtcHead(const Encoded& encoded) const {
    std::vector<int> tokens;
    tokens.reserve(std::size_t(2 * encoded.frames));
    WindowInput input(config::encoderChannels, config::windowEncoderFrames);
    forEachWindow(encoded.frames, config::coreEncoderFrames, config::contextEncoderFrames,
                  [&](const Window& window) {
                      const auto output = predict(models_.ctcHead, "states",
                                                  input.fill(encoded.states, encoded.frames, window),
                                                  window.contextEnd - window.contextStart);
                      const auto ids = output->multiArray("token_id");
                      if (!ids) throw ASRError::processingFailed("CTC head returned no token_ids");
                      const std::vector<std::int32_t> all = ids->toInts();
                      const auto first = std::size_t(2 * (window.start - window.contextStart));
                      const auto count = std::size_t(2 * (window.end - window.start));
                      if (all.size() < first + count)
                          throw ASRError::processingFailed("CTC head returned too few token_ids");
                      tokens.insert(tokens.end(), all.begin() + std::ptrdiff_t(first),
                                    all.begin() + std::ptrdiff_t(first + count));
                  });
    return tokens;
}

std::vector<NemotronTranscribeLiteWord>
NemotronTranscribeLiteManager::greedyWords(std::span<const int> tokenIds) const {
    const std::string_view wordStart = config::wordStart;
    std::vector<NemotronTranscribeLiteWord> words;
    for (std::size_t i = 0; i < tokenIds.size(); ++i) {
        // A CTC model repeats a token as long as it lasts, and returns blanks between tokens.
        const int id = tokenIds[i];
        const bool isRepeated = i > 0 && tokenIds[i - 1] == id;
        if (isRepeated || id == config::blankId || id < 0 || std::size_t(id) >= models_.vocabulary.size())
            continue;
        std::string_view piece = models_.vocabulary[std::size_t(id)];
        if (piece.starts_with('<')) continue; // a special token, such as "<unk>"
        if (!piece.starts_with(wordStart) && !words.empty()) {
            words.back().text += piece;
            continue;
        }
        while (piece.starts_with(wordStart)) piece.remove_prefix(wordStart.size());
        words.push_back({std::string(piece), double(i) * config::ctcFrameSeconds});
    }
    std::erase_if(words, [](const auto& word) { return word.text.empty(); });
    return words;
}

NemotronTranscribeLiteResult NemotronTranscribeLiteManager::transcribe(std::span<const float> audio) {
    const platform::OperationGate::Turn turn(gate_);
    const double start = steadySeconds();
    const Encoded encoded = encode(audio);
    const double encodedAt = steadySeconds();
    NemotronTranscribeLiteResult result{.words = greedyWords(runCtcHead(encoded)),
                                        .durationSeconds = double(audio.size()) / config::sampleRate,
                                        .timings = {}};
    const double end = steadySeconds();
    result.timings = {
        .encoderSeconds = encodedAt - start, .ctcSeconds = end - encodedAt, .totalSeconds = end - start};
    return result;
}

NemotronTranscribeLiteResult NemotronTranscribeLiteManager::transcribe(const platform::Path& file) {
    return transcribe(AudioConverter().resampleAudioFile(file));
}

Nemotron3ChunkResult NemotronTranscribeLiteManager::diarize(std::span<const float> audio,
                                                            platform::MLComputeUnits computeUnits) {
    const Nemotron3Config diarizerConfig;
    Nemotron3Diarizer diarizer(diarizerConfig,
                               Nemotron3Models::loadFromHuggingFace(diarizerConfig, {}, computeUnits));
    return diarizer.processComplete(audio);
}

NemotronTranscribeLiteResult
NemotronTranscribeLiteManager::transcribeWithSpeakers(std::span<const float> audio,
                                                      platform::MLComputeUnits diarizerComputeUnits) {
    const double start = steadySeconds();
    double diarizerSeconds = 0;
    platform::TaskGroup<Nemotron3ChunkResult> diarization;
    diarization.add([&] {
        Nemotron3ChunkResult diarized = diarizer_(audio, diarizerComputeUnits);
        diarizerSeconds = steadySeconds() - start;
        return diarized;
    });
    NemotronTranscribeLiteResult result = transcribe(audio);
    const Nemotron3ChunkResult diarized = diarization.results().front();
    const std::vector<int> speakers = NemotronTranscribeLiteSpeakers::speakers(
        result.words, diarized.probabilities, diarized.frameCount,
        encoderFrames(std::ssize(audio) / config::hopLength), Nemotron3Config().numSpeakers);
    for (std::size_t i = 0; i < speakers.size(); ++i) result.words[i].speaker = speakers[i];
    result.timings.diarizerSeconds = diarizerSeconds;
    result.timings.totalSeconds = steadySeconds() - start;
    return result;
}

} // namespace vantor
