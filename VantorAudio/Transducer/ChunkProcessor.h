#pragma once

#include "VantorAudio/Recognition/ASRResult.h"
#include "VantorAudio/Recognition/TokenMerge.h"
#include "VantorAudio/Transducer/AsrManager.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

namespace vantor {

class AudioSampleSource;

/// Transcribes a recording that is too long for one window. Cuts it into windows that overlap or meet in a
/// pause, decodes several at once, each from a fresh state, and joins them in order. Then decodes stretches
/// of speech again that yielded no tokens. Only the windows being decoded and the next one are in memory.
///
/// Positions are samples at 16 kHz.
struct ChunkProcessor {
    std::shared_ptr<const AudioSampleSource> sampleSource;
    std::int64_t totalSamples;
    double overlapSeconds = 2;
    int melContextSamples = 1280;    ///< sound given before a window, for models that need context
    int noMelWarmupPrefixFrames = 0; ///< the same in frames, for other models

    using ProgressHandler = std::function<void(double fraction)>;
    /// `startSeconds` is when the processing began, on the steady clock. The recogniser's window handler is
    /// called for each window. Both handlers are called on the caller's thread.
    ///
    /// Throws platform::CancellationError and the errors of the sound and the recogniser. No partial results.
    ASRResult process(const AsrManager& manager, double startSeconds, const ProgressHandler& progressHandler,
                      std::optional<Language> language) const;

    struct PlannedWindow {
        int index = 0;
        std::int64_t start = 0;          ///< of the window's own sound
        std::int64_t warmupSamples = 0;  ///< sound before it that is decoded, but yields no tokens
        std::int64_t contextSamples = 0; ///< sound before it that the model gets, but isn't decoded
        std::int64_t chunkEnd = 0;       ///< exclusive, like `audioEnd`
        std::int64_t audioEnd = 0;       ///< end of the sound that the model gets
        bool isLastChunk = false;        ///< the recording ends in it

        std::int64_t firstSample() const;
        WindowFrames frames() const;
        bool operator==(const PlannedWindow&) const = default;
    };
    /// Plans the windows. With encoders for shorter sound, windows end in late pauses.
    std::vector<PlannedWindow> plan(AsrModelVersion version, bool melChunkContext,
                                    bool hasEncoderLadder) const;

private:
    struct ChunkStartDecision {
        std::int64_t start = 0;
        bool useWarmupPrefix = false;
        bool pauseCut = false;
    };
    using StartDecisions = std::vector<ChunkStartDecision>;
    struct ChunkLayout {
        std::int64_t chunkSamples, strideSamples, melContextSamples, warmupPrefixSamples;
    };
    /// The loudness of the recording.
    struct Levels {
        std::vector<float> energySums; ///< the sum of squares of each frame; the last one may be short
        float silence = 0;             ///< frames with a lower RMS are silent; depends on the loudest frame
    };
    Levels levels() const;
    std::vector<PlannedWindow> plan(AsrModelVersion version, bool melChunkContext, bool hasEncoderLadder,
                                    const Levels& levels) const;

    ChunkLayout chunkLayout(bool melChunkContext, AsrModelVersion version) const;
    StartDecisions regularChunkStarts(std::int64_t strideSamples) const;
    StartDecisions silenceAlignedChunkStarts(const ChunkLayout& layout, const Levels& levels,
                                             bool canUseWarmupPrefix, bool preferLatePause) const;
    /// Returns the mean square of a frame and the one before it.
    float boundaryEnergyScore(const std::vector<float>& frameEnergySums, std::int64_t frame) const;
    std::optional<std::int64_t> latestPauseCut(std::int64_t previousStart, std::int64_t chunkSamples,
                                               const Levels& levels) const;
    bool shouldUseWarmupPrefix(std::int64_t at, const Levels& levels) const;
    /// Returns where trailing silence begins, or the recording's end if all of it is quiet.
    std::int64_t speechEndSamples(const Levels& levels) const;
    /// Returns the wanted warm-up, shortened if the window would otherwise end before the next one starts.
    static std::int64_t warmupSamples(const StartDecisions& starts, std::size_t index,
                                      const ChunkLayout& layout);
    /// Without `speechEnd`, trailing silence is decoded too.
    PlannedWindow makeWindow(int index, std::int64_t start, std::int64_t warmup, std::int64_t chunkSamples,
                             std::optional<std::int64_t> speechEnd) const;

    /// One transcription.
    struct Job {
        const AsrManager& manager;
        const AsrManager::Loaded loaded; ///< the manager may get other models in the meantime
        const ProgressHandler& progressHandler;
        std::optional<Language> language;
        const Levels levels;
        TokenMerge::Rules rules;

        const AsrModels& models() const { return *loaded.models; }
        const TokenPieces& vocabulary() const { return loaded.text->vocabulary; }
        void report(int index, std::size_t windowCount, const WindowFrames& frames,
                    const RecognizedTokens& tokens) const;
        /// Joins the windows in order. `frames` may be missing for some of them.
        RecognizedTokens merged(const std::vector<RecognizedTokens>& decoded,
                                const std::vector<std::optional<WindowFrames>>& frames) const;
    };
    /// Padded with silence to the length that the models expect.
    struct Sound {
        std::vector<float> samples;
        int count;
    };
    Sound read(std::int64_t firstSample, std::int64_t end) const;
    /// Starts from a fresh state.
    static RecognizedTokens decode(const Job& job, const Sound& sound, TdtWindowPlacement placement);
    static RecognizedTokens decode(const Job& job, const Sound& sound, const PlannedWindow& window,
                                   bool isEndInNextWindow);

    RecognizedTokens decodeWindows(const Job& job) const;
    RecognizedTokens processWithDualDecodeArbitration(const Job& job) const;
    RecognizedTokens repairSeamGaps(RecognizedTokens tokens, const Job& job) const;
};

} // namespace vantor
