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

/// Transcribes whole recordings, with the time of each word.
///
///     NemotronTranscribeLiteManager transcriber = NemotronTranscribeLiteManager::load();
///     const std::string text = transcriber.transcribe(file).text();
///
/// Thread-safe; calls wait for each other. They throw ASRError, the errors of the networks and of the sound's
/// conversion, and platform::CancellationError. Sound of less than 20 ms is `invalidAudioData`.
class NemotronTranscribeLiteManager {
public:
    /// Determines who speaks when in a whole recording.
    using Diarizer = std::function<Nemotron3ChunkResult(std::span<const float> audio,
                                                        platform::MLComputeUnits computeUnits)>;
    /// Runs the Nemotron 3 diarizer on a whole recording, as a single chunk. Downloads its models if
    /// necessary, and loads them each time.
    static Nemotron3ChunkResult diarize(std::span<const float> audio, platform::MLComputeUnits computeUnits);

    explicit NemotronTranscribeLiteManager(NemotronTranscribeLiteModels models, Diarizer diarizer = diarize);
    /// Downloads the models if necessary.
    static NemotronTranscribeLiteManager
    load(platform::MLComputeUnits computeUnits = platform::MLComputeUnits::all,
         const ProgressHandler& progressHandler = {});

    /// Runs the networks once, so that the first transcription doesn't have to wait for one-time work.
    void warmup();

    NemotronTranscribeLiteResult transcribe(std::span<const float> audio); ///< 16 kHz mono
    NemotronTranscribeLiteResult transcribe(const platform::Path& file);
    /// Also determines the speaker of each word, among up to eight.
    NemotronTranscribeLiteResult
    transcribeWithSpeakers(std::span<const float> audio,
                           platform::MLComputeUnits diarizerComputeUnits = platform::MLComputeUnits::all);

private:
    struct Encoded {
        std::vector<float> states; ///< the encoder's output, one channel after another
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
