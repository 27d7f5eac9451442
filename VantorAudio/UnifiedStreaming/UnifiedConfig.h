#pragma once

#include "VantorAudio/ModelHub/ModelNames.h"
#include "VantorAudio/ModelHub/Repo.h"

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace vantor {

/// A language that the multilingual models can be set to expect.
struct NemotronUnifiedLanguage {
    std::string_view rawValue = "auto"; ///< the language's code
    int promptId = 127;                 ///< the encoder's number for the language; 127 stands for "auto"

    static std::span<const NemotronUnifiedLanguage> all();
    static std::optional<NemotronUnifiedLanguage> of(std::string_view rawValue);
    bool operator==(const NemotronUnifiedLanguage&) const = default;
};

/// Selects one of two model sets: the English one, or the multilingual one with a language to expect.
struct UnifiedModelFamily {
    std::optional<NemotronUnifiedLanguage> language = {}; ///< unset: the English models

    bool isMultilingual() const { return language.has_value(); }
    std::string displayName() const;
    Repo repo() const { return isMultilingual() ? Repo::nemotronUnified : Repo::parakeetUnified; }
    int blankIdx() const { return isMultilingual() ? 4095 : 1024; } ///< the token that stands for no text
    /// The encoder's input for the language.
    std::optional<int> promptId() const {
        return language ? std::optional(language->promptId) : std::nullopt;
    }

    std::string decoderFile() const;
    std::string jointDecisionFile() const;
    std::string offlineEncoderFile(UnifiedEncoderPrecision precision) const;
    std::string streamingEncoderFile(UnifiedEncoderPrecision precision,
                                     const std::string& contextSuffix) const;
    bool operator==(const UnifiedModelFamily&) const = default;
};

/// The sizes of the unified models and their windows of live sound. A frame lasts 80 ms.
struct UnifiedConfig {
    std::int64_t leftFrames = 70;  ///< context before the frames to decode
    std::int64_t chunkFrames = 13; ///< frames to decode in each window
    std::int64_t rightFrames = 13; ///< context after the frames to decode
    std::int64_t sampleRate = 16000;
    std::int64_t frameSamples = 1280;
    int melFeatures = 128;
    std::int64_t decoderLayers = 2;
    std::int64_t decoderHidden = 640;
    std::optional<int> blankIdx = {}; ///< default: the family's
    int maxSymbolsPerFrame = 10;
    /// Whether a token that two overlapping windows contain may get its time from the later one.
    bool seamTimingRealignment = true;
    UnifiedModelFamily family = {};

    std::int64_t chunkSamples() const { return chunkFrames * frameSamples; }
    std::int64_t rightSamples() const { return rightFrames * frameSamples; }
    std::int64_t windowSamples() const { return (leftFrames + chunkFrames + rightFrames) * frameSamples; }
    std::int64_t latencyMs() const { return (chunkFrames + rightFrames) * frameSamples * 1000 / sampleRate; }
    double secondsPerFrame() const { return double(frameSamples) / double(sampleRate); }
    std::string contextSuffix() const; ///< part of the encoder's file name: "70_13_13"
    bool operator==(const UnifiedConfig&) const = default;
};

/// The windows of a whole recording: 15 s long, with an overlap of 2 s.
struct UnifiedBatchLayout {
    static constexpr std::int64_t windowSeconds = 15; ///< the input length of the offline encoder
    UnifiedConfig config;

    std::int64_t windowSamples() const {
        const std::int64_t wholeFrames = config.sampleRate * windowSeconds / config.frameSamples;
        return wholeFrames * config.frameSamples;
    }
    std::int64_t overlapSamples() const;
    /// Returns where each window (here called a chunk) starts. The last one may extend beyond the end.
    std::vector<std::int64_t> chunkStarts(std::int64_t totalSamples) const;
};

/// Determines when the next streaming window is ready, and its range. Positions are samples of the stream.
struct UnifiedStreamingWindower {
    UnifiedConfig config;
    std::int64_t consumedSamples = 0; ///< end of the latest window
    std::int64_t decodedFrames = 0;   ///< not used here, only stored for the recogniser
    bool finalFlushEmitted = false;   ///< whether the stream's final window has been returned

    struct Plan {
        std::int64_t startSample = 0, endSample = 0;
        std::int64_t startFrame = 0;     ///< `startSample` as a number of frames
        std::int64_t heldBackFrames = 0; ///< frames at the window's end that a later window decodes
        bool operator==(const Plan&) const = default;
    };
    /// Returns the next window if it is ready. `isFinal` means that no more sound will follow.
    std::optional<Plan> nextWindow(std::int64_t totalSamples, bool isFinal);
};

} // namespace vantor
