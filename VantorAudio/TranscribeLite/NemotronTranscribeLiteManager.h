#pragma once

#include "Platform/Tasks/OperationGate.h"
#include "VantorAudio/Diarization/Nemotron/Nemotron3Diarizer.h"
#include "VantorAudio/Foundation/AudioMelSpectrogram.h"
#include "VantorAudio/TranscribeLite/NemotronTranscribeLiteModels.h"
#include "VantorAudio/TranscribeLite/NemotronTranscribeLiteResult.h"

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

namespace vantor {

/// Turns whole recordings into words with their times.
///
///     NemotronTranscribeLiteManager transcriber = NemotronTranscribeLiteManager::load();
///     const std::string text = transcriber.transcribe(file).text();
///
/// Any thread; calls wait for each other. They throw ASRError, `invalidAudioData` for less than 20 ms, what
/// the networks and the sound's conversion throw, and platform::CancellationError.
class NemotronTranscribeLiteManager {
public:
    /// Tells who speaks when in a whole recording.
    using Diarizer = std::function<Nemotron3ChunkResult(std::span<const float> audio,
                                                        platform::MLComputeUnits computeUnits)>;
    /// The Nemotron 3 diarizer for whole recordings. Fetches its models if need be, and loads them each time.
    static Nemotron3ChunkResult diarize(std::span<const float> audio, platform::MLComputeUnits computeUnits);

    explicit NemotronTranscribeLiteManager(NemotronTranscribeLiteModels models, Diarizer diarizer = diarize);
    /// Fetches the models if need be.
    static NemotronTranscribeLiteManager
    load(platform::MLComputeUnits computeUnits = platform::MLComputeUnits::all,
         const ProgressHandler& progressHandler = {});

    /// Takes the time that the networks need only once.
    void warmup();

    NemotronTranscribeLiteResult transcribe(std::span<const float> audio); ///< 16 kHz mono
    NemotronTranscribeLiteResult transcribe(const platform::Path& file);
    /// Also says who said each word, of up to eight speakers.
    NemotronTranscribeLiteResult
    transcribeWithSpeakers(std::span<const float> audio,
                           platform::MLComputeUnits diarizerComputeUnits = platform::MLComputeUnits::all);

private:
    struct Encoded {
        std::vector<float> states; ///< one channel after another
        std::int64_t frames = 0;
    };
    Encoded encode(std::span<const float> audio);
    std::vector<int> runCtcHead(const Encoded& encoded) const;
    std::vector<NemotronTranscribeLiteWord> greedyWords(std::span<const int> tokenIds) const;

    const NemotronTranscribeLiteModels models_;
    const Diarizer diarizer_;
    platform::OperationGate gate_; ///< for `mel_`
    AudioMelSpectrogram mel_;
};

} // namespace vantor
