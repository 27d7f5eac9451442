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

/// Transcribes a recording that doesn't fit one window. It is cut into windows that overlap or meet in a
/// pause; several are decoded at once, each from a fresh state, and joined in their order; then speech that
/// was lost at their seams is looked for. Never holds more sound than the windows at work and the next one.
///
/// Positions are samples at 16 kHz.
struct ChunkProcessor {
    std::shared_ptr<const AudioSampleSource> sampleSource;
    std::int64_t totalSamples;
    double overlapSeconds = 2;
    int melContextSamples = 1280;    ///< sound heard before a window, where the recogniser needs some
    int noMelWarmupPrefixFrames = 0; ///< the same where it doesn't

    using ProgressHandler = std::function<void(double fraction)>;
    /// `startSeconds` is the steady clock's time from which the processing counts. The recogniser's window
    /// handler hears of each window. Both handlers are called on this thread.
    ///
    /// Throws what the sound and the recogniser throw, and platform::CancellationError: there is no half
    /// text.
    ASRResult process(const AsrManager& manager, double startSeconds, const ProgressHandler& progressHandler,
                      std::optional<Language> language) const;

    struct PlannedWindow {
        int index = 0;
        std::int64_t start = 0;          ///< of the window's own sound
        std::int64_t warmupSamples = 0;  ///< decoded before it, for no tokens
        std::int64_t contextSamples = 0; ///< heard before it, but not decoded
        std::int64_t chunkEnd = 0;       ///< exclusive, as `audioEnd`
        std::int64_t audioEnd = 0; ///< where the model hears no more: silence follows, or another window
        bool isLastChunk = false;  ///< the recording ends in it

        std::int64_t firstSample() const;
        WindowFrames frames() const;
        bool operator==(const PlannedWindow&) const = default;
    };
    /// The windows for such a recogniser. With encoders for shorter sound, windows end in late pauses.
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
    /// How loud the recording is.
    struct Levels {
        std::vector<float> energySums; ///< of each frame, the last one may be short: the sum of squares
        float silence = 0;             ///< the loudest that is none; less in a recording that was turned down
    };
    Levels levels() const;
    std::vector<PlannedWindow> plan(AsrModelVersion version, bool melChunkContext, bool hasEncoderLadder,
                                    const Levels& levels) const;

    ChunkLayout chunkLayout(bool melChunkContext, AsrModelVersion version) const;
    StartDecisions regularChunkStarts(std::int64_t strideSamples) const;
    StartDecisions silenceAlignedChunkStarts(const ChunkLayout& layout, const Levels& levels,
                                             bool canUseWarmupPrefix, bool preferLatePause) const;
    /// The mean square of the two frames that meet at a frame's start.
    float boundaryEnergyScore(const std::vector<float>& frameEnergySums, std::int64_t frame) const;
    std::optional<std::int64_t> latestPauseCut(std::int64_t previousStart, std::int64_t chunkSamples,
                                               const Levels& levels) const;
    bool shouldUseWarmupPrefix(std::int64_t at, const Levels& levels) const;
    /// Where trailing silence begins; the recording's end if all of it is quiet.
    std::int64_t speechEndSamples(const Levels& levels) const;
    /// The warm-up that a start asks for, as far as no sound is lost before the next one.
    static std::int64_t warmupSamples(const StartDecisions& starts, std::size_t index,
                                      const ChunkLayout& layout);
    /// Without `speechEnd` trailing silence is decoded too.
    PlannedWindow windowAt(int index, std::int64_t start, std::int64_t warmup, std::int64_t chunkSamples,
                           std::optional<std::int64_t> speechEnd) const;

    /// One transcription.
    struct Job {
        const AsrManager& manager;
        const AsrManager::Loaded loaded; ///< the manager may be given other models meanwhile
        const ProgressHandler& progressHandler;
        std::optional<Language> language;
        const Levels levels;
        TokenMerge::Rules rules;

        const AsrModels& models() const { return *loaded.models; }
        const TokenPieces& vocabulary() const { return loaded.text->vocabulary; }
        void report(int index, std::size_t windowCount, const WindowFrames& frames,
                    const HeardTokens& tokens) const;
        /// Joins the windows in their order. The frames may be known of some windows only.
        HeardTokens merged(const std::vector<HeardTokens>& heard,
                           const std::vector<std::optional<WindowFrames>>& frames) const;
    };
    /// Filled up with silence to what the models take.
    struct Sound {
        std::vector<float> samples;
        int count;
    };
    Sound read(std::int64_t firstSample, std::int64_t end) const;
    /// From a fresh state.
    static HeardTokens decode(const Job& job, const Sound& sound, TdtWindowPlacement placement);
    static HeardTokens decode(const Job& job, const Sound& sound, const PlannedWindow& window,
                              bool isEndHeardAgain);

    HeardTokens decodeWindows(const Job& job) const;
    HeardTokens processWithDualDecodeArbitration(const Job& job) const;
    HeardTokens repairSeamGaps(HeardTokens tokens, const Job& job) const;
};

} // namespace vantor
