#pragma once

#include "Platform/Models/Float16.h"
#include "Platform/System/Path.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <span>

namespace vantor {

/// A table with the embedding of each token: the row of numbers that represents it in the decoder. Copies
/// share the data.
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

    /// Rows for tokens, which are looked up in the embedding table.
    static LFM3AudioRows tokens(Ids ids) { return {ids, {}, std::nullopt}; }
    /// Rows that the caller has already calculated.
    static LFM3AudioRows embeddings(Values rows) { return {std::nullopt, rows, std::nullopt}; }
    /// Rows for tokens and audio. Each `placeholder` in `ids` is replaced by the next row of `audio`.
    static LFM3AudioRows mixed(Ids ids, Values audio, std::int32_t placeholder) {
        return {ids, audio, placeholder};
    }

    /// Returns the number of rows. `hidden` is the number of values in each.
    std::int64_t count(int hidden) const {
        return ids_ ? std::ssize(*ids_) : std::ssize(calculatedRows_) / hidden;
    }
    /// Writes `count` rows, beginning with the row `start`. `audioRow` counts the rows of audio written so
    /// far: pass the same variable to all calls, with 0 as its initial value. Throws LFM3AudioError
    /// `processingFailed` for an unknown token or missing audio.
    void write(std::int64_t start, std::int64_t count, platform::Float16* into,
               const LFM3AudioEmbeddingTable& embedding, std::int64_t& audioRow) const;

private:
    LFM3AudioRows(std::optional<Ids> ids, Values calculatedRows, std::optional<std::int32_t> placeholder)
        : ids_(ids), calculatedRows_(calculatedRows), placeholder_(placeholder) {}

    std::optional<Ids> ids_; ///< unset if the caller has calculated all rows
    Values calculatedRows_;  ///< all rows, or those that replace the placeholders
    std::optional<std::int32_t> placeholder_;
};

} // namespace vantor
