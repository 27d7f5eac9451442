#pragma once

#include "Platform/Json/Json.h"

#include <optional>
#include <variant>
#include <vector>

namespace auralex {

/// Says how a sound file is turned into samples: which channels are used, and whether it is read in pieces.
struct AudioInputOptions {
    /// Mixes several channels into one.
    struct SumChannels {
        std::optional<std::vector<int>> channels; ///< counted from 0; all if absent or empty
        bool operator==(const SumChannels&) const = default;
    };
    /// Uses one channel and ignores the others.
    struct SpecificChannel {
        int channel; ///< counted from 0
        bool operator==(const SpecificChannel&) const = default;
    };
    using ChannelMode = std::variant<SumChannels, SpecificChannel>;

    /// Reads the whole file before the transcription begins.
    struct FullFile {
        bool operator==(const FullFile&) const = default;
    };
    /// Reads the file in pieces. Each piece is transcribed while the next ones are read.
    struct Incremental {
        double chunkDurationSeconds = 120; ///< how much is read at a time
        int maxBufferedChunks = 2;         ///< most chunks (up to 30 s) that aren't transcribed yet
        bool operator==(const Incremental&) const = default;
    };
    using AudioLoadingMode = std::variant<FullFile, Incremental>;

    ChannelMode channelMode = SumChannels();
    AudioLoadingMode audioLoadingMode = FullFile();

    bool operator==(const AudioInputOptions&) const = default;

    /// Returns JSON such as {"specificChannel": {"_0": 2}}.
    static platform::Json toJson(const ChannelMode& mode);
    /// Throws platform::JsonError.
    static ChannelMode channelModeFromJson(const platform::Json& json);
};

} // namespace auralex
