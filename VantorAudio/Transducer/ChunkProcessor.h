#pragma once

#include "VantorAudio/Recognition/ASRResult.h"
#include "VantorAudio/Transducer/TokenLanguageFilter.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>

namespace vantor {

class AsrManager;
class AudioSampleSource;

/// Transcribes a recording that doesn't fit one window.
struct ChunkProcessor {
    std::shared_ptr<const AudioSampleSource> sampleSource;
    std::int64_t totalSamples;
    double overlapSeconds = 2;
    int melContextSamples = 1280;    ///< sound heard before a window, where the recogniser needs some
    int noMelWarmupPrefixFrames = 0; ///< the same where it doesn't

    using ProgressHandler = std::function<void(double fraction)>;
    /// `startSeconds` is the steady clock's time from which the processing counts. The recogniser's window
    /// handler hears of each window.
    ASRResult process(const AsrManager& manager, double startSeconds, const ProgressHandler& progressHandler,
                      std::optional<Language> language) const;
};

} // namespace vantor
