#pragma once

#include "Platform/Models/Float16.h"
#include "Platform/System/Path.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <span>

namespace vantor {

/// The embedding of each token. Copies share the data.
struct LFM3AudioEmbeddingTable {
    int vocab = 0, hidden = 0;                     ///< rows, and values per row
    std::shared_ptr<const platform::Float16> data; ///< row-major

    /// Maps the file into memory. Throws LFM3AudioError `modelNotFound`, `invalidModel` for a file of the
    /// wrong size, and FileError.
    static LFM3AudioEmbeddingTable mapped(const platform::Path& file, int vocab, int hidden);
};

/// The decoder's next input: one row per token or 80 ms of audio. The caller must keep the data alive.
class LFM3AudioRows {
public:
    using Ids = std::span<const std::int32_t>;
    using Values = std::span<const platform::Float16>;

    static LFM3AudioRows tokens(Ids ids) { return {ids, {}, std::nullopt, false}; }
    static LFM3AudioRows embeddings(Values rows) { return {{}, rows, std::nullopt, true}; }
    /// Each `placeholder` in `ids` stands for the next row of `audio`.
    static LFM3AudioRows mixed(Ids ids, Values audio, std::int32_t placeholder) {
        return {ids, audio, placeholder, false};
    }

    std::int64_t count(int hidden) const {
        return areEmbeddings_ ? std::ssize(audio_) / hidden : std::ssize(ids_);
    }
    /// Writes `count` rows from `start` on. `audioRow` is the next row of audio, and is updated for the next
    /// call. Throws LFM3AudioError `processingFailed`.
    void write(std::int64_t start, std::int64_t count, platform::Float16* into,
               const LFM3AudioEmbeddingTable& embedding, std::int64_t& audioRow) const;

private:
    LFM3AudioRows(Ids ids, Values audio, std::optional<std::int32_t> placeholder, bool areEmbeddings)
        : ids_(ids), audio_(audio), placeholder_(placeholder), areEmbeddings_(areEmbeddings) {}

    Ids ids_;
    Values audio_;
    std::optional<std::int32_t> placeholder_;
    bool areEmbeddings_;
};

} // namespace vantor
