#pragma once

#include "Platform/Json/Json.h"

#include <optional>
#include <variant>
#include <vector>

namespace auralex {

/// How to turn a sound file into samples.
struct AudioInputOptions {
    /// How to mix several channels into one.
    struct SumChannels {
        std::optional<std::vector<int>> channels; ///< absent or empty: all
        bool operator==(const SumChannels&) const = default;
    };
    struct SpecificChannel {
        int channel;
        bool operator==(const SpecificChannel&) const = default;
    };
    using ChannelMode = std::variant<SumChannels, SpecificChannel>;

    struct FullFile {
        bool operator==(const FullFile&) const = default;
    };
    /// Reads piece by piece, while earlier pieces are transcribed.
    struct Incremental {
        double chunkDurationSeconds = 120;
        int maxBufferedChunks = 2; ///< pieces read but not yet transcribed
        bool operator==(const Incremental&) const = default;
    };
    using AudioLoadingMode = std::variant<FullFile, Incremental>;

    ChannelMode channelMode = SumChannels();
    AudioLoadingMode audioLoadingMode = FullFile();

    bool operator==(const AudioInputOptions&) const = default;

    /// {"specificChannel": {"_0": 2}}
    static platform::Json toJson(const ChannelMode& mode);
    static ChannelMode channelModeFromJson(const platform::Json& json);
};

} // namespace auralex
