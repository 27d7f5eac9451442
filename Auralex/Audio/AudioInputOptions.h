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
    /// Reads the file piece by piece. Each piece is cut into chunks of at most 30 s, which are transcribed
    /// while the next piece is read.
    struct Incremental {
        /// Despite the name, the length of a piece. The chunks cut from it are shorter.
        double chunkDurationSeconds = 120;
        int maxBufferedChunks = 2; ///< how many chunks may be waiting or in transcription
        bool operator==(const Incremental&) const = default;
    };
    using AudioLoadingMode = std::variant<FullFile, Incremental>;

    ChannelMode channelMode = SumChannels();
    AudioLoadingMode audioLoadingMode = FullFile();

    bool operator==(const AudioInputOptions&) const = default;

    /// Returns JSON such as {"specificChannel": {"_0": 2}}. "_0" is the key for a value without a name.
    static platform::Json toJson(const ChannelMode& mode);
    /// Throws platform::JsonError.
    static ChannelMode channelModeFromJson(const platform::Json& json);
};

} // namespace auralex
