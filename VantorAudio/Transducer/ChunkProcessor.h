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

/// Transcribes a recording that is too long to be decoded in one go. Cuts it into windows (in some names:
/// chunks), which overlap or meet in a pause. Decodes several windows at once and joins their tokens in
/// order. The place where those of two windows are joined is a seam. Finally, decodes speech again that
/// yielded no tokens. Reads only the windows being decoded and the next one into memory.
///
/// The model can also get sound from before a window, in one of two ways. A warm-up is decoded like the
/// window, to prepare the decoder, but its tokens are discarded. Mel context, the 80 ms before the window,
/// helps only the encoder, and isn't decoded.
///
/// Positions are samples at 16 kHz.
struct ChunkProcessor {
    std::shared_ptr<const AudioSampleSource> sampleSource;
    std::int64_t totalSamples;
    double overlapSeconds = 2;
    int melContextSamples = 1280; ///< length of the mel context before a window: 80 ms
    /// Length of the warm-up in frames of 80 ms, for windows without mel context ("noMel"). Applies only to
    /// `v3` models.
    int noMelWarmupPrefixFrames = 0;

    using ProgressHandler = std::function<void(double fraction)>;
    /// Transcribes the recording. `startedAt` is when the processing began: seconds on the steady clock.
    /// Calls `progressHandler` and the recogniser's window handler on the caller's thread.
    ///
    /// Throws platform::CancellationError, and the errors of `sampleSource` and the recogniser. If any window
    /// fails, there is no result.
    ASRResult process(const AsrManager& manager, double startedAt, const ProgressHandler& progressHandler,
                      std::optional<Language> language) const;

    /// A part of the recording that is decoded in one go.
    struct PlannedWindow {
        int index = 0;
        std::int64_t start = 0;          ///< where the window's own sound starts
        std::int64_t warmupSamples = 0;  ///< sound before `start` that is decoded and discarded
        std::int64_t contextSamples = 0; ///< mel context: sound before `start` that only the encoder gets
        std::int64_t chunkEnd = 0;       ///< how far the window could reach, exclusive
        /// Where the window's sound really ends. This may be before `chunkEnd`, because only silence follows
        /// or the next window starts in a pause.
        std::int64_t audioEnd = 0;
        bool isLastChunk = false; ///< whether the recording ends in this window

        std::int64_t firstSample() const;
        WindowFrames frames() const;
        bool operator==(const PlannedWindow&) const = default;
    };
    /// Plans the windows. `melChunkContext` tells whether they also get the 80 ms of sound before them, and
    /// `hasShortEncoders` whether there are faster encoders for shorter sound (AsrModels::encoderLadder).
    ///
    /// With these encoders, a `v3` model's windows without mel context usually meet in a pause, instead of
    /// overlapping. So they are shorter, and may fit a faster encoder.
    std::vector<PlannedWindow> plan(AsrModelVersion version, bool melChunkContext,
                                    bool hasShortEncoders) const;

private:
    /// Where a window starts.
    struct ChunkStartDecision {
        std::int64_t start = 0;
        bool useWarmupPrefix = false; ///< whether earlier sound is decoded first, as a warm-up
        bool pauseCut = false;        ///< whether the window starts in a pause
    };
    using ChunkStarts = std::vector<ChunkStartDecision>;
    /// Samples of the models' input that always stay free: one mel frame.
    static constexpr int inputMargin = ASRConstants::melHopSize;
    /// Lengths in samples. A chunk is a window. The stride is the usual distance from the start of one window
    /// to that of the next.
    struct ChunkLayout {
        std::int64_t chunkSamples, strideSamples, melContextSamples, warmupPrefixSamples;
    };
    struct Loudness {
        std::vector<float> energySums; ///< the sum of squares of each frame; the last one may be short
        float silenceRms = 0;          ///< frames with a lower RMS (root mean square) count as silent
    };
    Loudness measureLoudness() const;
    std::vector<PlannedWindow> plan(AsrModelVersion version, bool melChunkContext, bool hasShortEncoders,
                                    const Loudness& loudness) const;

    ChunkLayout chunkLayout(bool melChunkContext, AsrModelVersion version) const;
    ChunkStarts regularChunkStarts(std::int64_t strideSamples) const;
    /// Returns starts in pauses near the regular ones. With `preferLatePause`, each window is instead as long
    /// as possible, and ends in its last pause.
    ChunkStarts silenceAlignedChunkStarts(const ChunkLayout& layout, const Loudness& loudness,
                                          bool canUseWarmupPrefix, bool preferLatePause) const;
    /// Returns the quietest start near `regularStart`, at most `maxStride` after the previous one. If there
    /// is no quiet moment, returns the regular start.
    ChunkStartDecision quietChunkStart(std::int64_t regularStart, std::int64_t previousStart,
                                       std::int64_t maxStride, const Loudness& loudness,
                                       bool canUseWarmupPrefix) const;
    /// Returns the loudness at the start of a frame: the mean square of this frame and the one before it.
    float boundaryEnergyScore(const std::vector<float>& frameEnergySums, std::int64_t frame) const;
    /// Returns the middle of the last pause in which a window from `previousStart` can end, if there is one.
    std::optional<std::int64_t> latestPauseCut(std::int64_t previousStart, std::int64_t chunkSamples,
                                               const Loudness& loudness) const;
    /// Whether a window that starts at `at` needs a warm-up: earlier sound that prepares the decoder. It does
    /// if its first 200 ms aren't silent and may belong to a word.
    bool shouldUseWarmupPrefix(std::int64_t at, const Loudness& loudness) const;
    /// Returns where the silence at the end of the recording begins. For a silent recording, returns its end,
    /// so that all of it is decoded.
    std::int64_t speechEndSamples(const Loudness& loudness) const;
    /// Returns the length of a window's warm-up. It is limited, because the model's input must have room for
    /// the warm-up and all sound up to the start of the next window.
    static std::int64_t warmupSamples(const ChunkStarts& starts, std::size_t index,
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
        const Loudness loudness;
        TokenMerge::Rules rules;

        const AsrModels& models() const { return *loaded.models; }
        const TokenPieces& vocabulary() const { return loaded.tokenInfo->vocabulary; }
        void report(std::size_t index, std::size_t windowCount, const PlannedWindow& window,
                    const RecognizedTokens& tokens) const;
        /// Joins the tokens of all windows in order. If two windows have the same token at different times,
        /// chooses one time with the help of `windows`. The last elements of `decoded` may have no window
        /// there, because they are from another plan; see `processWithDualDecodeArbitration`.
        RecognizedTokens merged(const std::vector<RecognizedTokens>& decoded,
                                const std::vector<PlannedWindow>& windows) const;
    };
    /// Samples, padded with silence to the length that the models expect. `count` excludes the padding.
    struct Sound {
        std::vector<float> samples;
        int count;
    };
    Sound read(std::int64_t firstSample, std::int64_t end) const;
    /// Decodes the sound from a fresh decoder state.
    static RecognizedTokens decode(const Job& job, const Sound& sound, TdtWindowOptions options);
    static RecognizedTokens decode(const Job& job, const Sound& sound, const PlannedWindow& window,
                                   bool overlapsNext);

    RecognizedTokens decodeWindows(const Job& job) const;
    /// Plans the windows in three ways (despite "dual" in the name) and decodes the first windows of each
    /// plan. Then decodes the rest of the best plan; see PlanComparison.
    RecognizedTokens processWithDualDecodeArbitration(const Job& job) const;
    /// Returns the windows with these starts, and further ones until the end of speech.
    std::vector<PlannedWindow> completePlan(const ChunkStarts& starts, const ChunkLayout& layout,
                                            std::int64_t speechEnd) const;
    RecognizedTokens repairSeamGaps(RecognizedTokens tokens, const Job& job) const;
};

} // namespace vantor
