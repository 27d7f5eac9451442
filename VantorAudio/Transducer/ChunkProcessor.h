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

/// Transcribes a recording that is too long to be decoded in one go. Cuts it into windows, which overlap or
/// meet in a pause. Decodes several windows at once and joins their tokens in order. Finally, decodes speech
/// again that yielded no tokens. Reads only the windows being decoded and the next one into memory.
///
/// Positions are samples at 16 kHz.
struct ChunkProcessor {
    std::shared_ptr<const AudioSampleSource> sampleSource;
    std::int64_t totalSamples;
    double overlapSeconds = 2;
    /// Sound that the model gets from before a window, if it uses context; 80 ms.
    int melContextSamples = 1280;
    /// Frames to decode before a window, if the European model gets no context.
    int noMelWarmupPrefixFrames = 0;

    using ProgressHandler = std::function<void(double fraction)>;
    /// Transcribes the recording. `startSeconds` is when the processing began, on the steady clock. Calls
    /// `progressHandler` and the recogniser's window handler on the caller's thread.
    ///
    /// Throws platform::CancellationError and the errors of the sound and the recogniser. If any window
    /// fails, there is no result.
    ASRResult process(const AsrManager& manager, double startSeconds, const ProgressHandler& progressHandler,
                      std::optional<Language> language) const;

    /// A part of the recording that is decoded in one go.
    struct PlannedWindow {
        int index = 0;
        std::int64_t start = 0;          ///< where the window's own sound starts
        std::int64_t warmupSamples = 0;  ///< sound before `start` that is decoded, but yields no tokens
        std::int64_t contextSamples = 0; ///< sound before `start` that the model gets, but that isn't decoded
        std::int64_t chunkEnd = 0;       ///< planned end, exclusive
        std::int64_t audioEnd = 0;       ///< end of the sound that the model gets, perhaps before `chunkEnd`
        bool isLastChunk = false;        ///< whether the recording ends in this window

        std::int64_t firstSample() const;
        WindowFrames frames() const;
        bool operator==(const PlannedWindow&) const = default;
    };
    /// Plans the windows. If there are encoders for shorter sound, a window usually ends in the last pause
    /// that fits.
    std::vector<PlannedWindow> plan(AsrModelVersion version, bool melChunkContext,
                                    bool hasShortEncoders) const;

private:
    /// Where a window starts.
    struct ChunkStartDecision {
        std::int64_t start = 0;
        bool useWarmupPrefix = false; ///< whether to decode some sound from before the start, too
        bool pauseCut = false;        ///< whether the window starts in a pause
    };
    using StartDecisions = std::vector<ChunkStartDecision>;
    /// Lengths in samples. The stride is the usual distance from the start of one window to that of the next.
    struct ChunkLayout {
        std::int64_t chunkSamples, strideSamples, melContextSamples, warmupPrefixSamples;
    };
    /// The loudness of the recording.
    struct Levels {
        std::vector<float> energySums; ///< the sum of squares of each frame; the last one may be short
        float silence = 0;             ///< frames with a lower RMS (root mean square) count as silent
    };
    Levels levels() const;
    std::vector<PlannedWindow> plan(AsrModelVersion version, bool melChunkContext, bool hasShortEncoders,
                                    const Levels& levels) const;

    ChunkLayout chunkLayout(bool melChunkContext, AsrModelVersion version) const;
    StartDecisions regularChunkStarts(std::int64_t strideSamples) const;
    StartDecisions silenceAlignedChunkStarts(const ChunkLayout& layout, const Levels& levels,
                                             bool canUseWarmupPrefix, bool preferLatePause) const;
    /// Returns the loudness at the start of a frame: the mean square of this frame and the one before it.
    float boundaryEnergyScore(const std::vector<float>& frameEnergySums, std::int64_t frame) const;
    /// Returns the middle of the last pause in which a window from `previousStart` can end, if there is one.
    std::optional<std::int64_t> latestPauseCut(std::int64_t previousStart, std::int64_t chunkSamples,
                                               const Levels& levels) const;
    /// Whether a window that starts at `at` needs a warm-up, because sound follows within 200 ms.
    bool shouldUseWarmupPrefix(std::int64_t at, const Levels& levels) const;
    /// Returns where the silence at the end of the recording begins. If all of it is quiet, returns its end.
    std::int64_t speechEndSamples(const Levels& levels) const;
    /// Returns a window's warm-up, shortened if the window would otherwise end before the next one starts.
    static std::int64_t warmupSamples(const StartDecisions& starts, std::size_t index,
                                      const ChunkLayout& layout);
    /// Plans one window. `speechEnd` is where the silence at the end of the recording begins. If it is unset,
    /// the silence is decoded, too.
    PlannedWindow makeWindow(int index, std::int64_t start, std::int64_t warmup, std::int64_t chunkSamples,
                             std::optional<std::int64_t> speechEnd) const;

    /// The models, settings and data that all steps of one transcription share.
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
        /// Joins the tokens of all windows in order. `frames` tells which part of the recording each window
        /// covers. An entry may be unset; then the tokens at its seams keep the earlier window's times.
        RecognizedTokens merged(const std::vector<RecognizedTokens>& decoded,
                                const std::vector<std::optional<WindowFrames>>& frames) const;
    };
    /// Samples, padded with silence to the length that the models expect. `count` excludes the padding.
    struct Sound {
        std::vector<float> samples;
        int count;
    };
    Sound read(std::int64_t firstSample, std::int64_t end) const;
    /// Decodes the sound from a fresh decoder state.
    static RecognizedTokens decode(const Job& job, const Sound& sound, TdtWindowPlacement placement);
    /// Decodes a window. `isEndInNextWindow` tells whether the next window contains this one's end, too.
    static RecognizedTokens decode(const Job& job, const Sound& sound, const PlannedWindow& window,
                                   bool isEndInNextWindow);

    RecognizedTokens decodeWindows(const Job& job) const;
    /// Decodes the first windows in three ways, and the others in the best of them; see DualDecodeProbe.
    RecognizedTokens processWithDualDecodeArbitration(const Job& job) const;
    RecognizedTokens repairSeamGaps(RecognizedTokens tokens, const Job& job) const;
};

} // namespace vantor
