#pragma once

#include "Platform/Models/Float16.h"
#include "Platform/System/Path.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <span>

namespace vantor {

/// The row of each token. Copies share it.
struct LFM3AudioEmbeddingTable {
    int vocab = 0, hidden = 0;                     ///< rows, and values of a row
    std::shared_ptr<const platform::Float16> data; ///< one row after another

    /// Reads from the disk what is used. Throws LFM3AudioError `modelNotFound`, `invalidModel` for a file of
    /// another size, and FileError.
    static LFM3AudioEmbeddingTable mapped(const platform::Path& file, int vocab, int hidden);
};

/// What the decoder reads next, one row a token or 80 ms of sound. The caller keeps what it names.
class LFM3AudioRows {
public:
    using Ids = std::span<const std::int32_t>;
    using Values = std::span<const platform::Float16>;

    static LFM3AudioRows tokens(Ids ids) { return {ids, {}, std::nullopt, false}; }
    static LFM3AudioRows embeddings(Values rows) { return {{}, rows, std::nullopt, true}; }
    /// Each `placeholder` stands for the next row of sound.
    static LFM3AudioRows mixed(Ids ids, Values audio, std::int32_t placeholder) {
        return {ids, audio, placeholder, false};
    }

    std::int64_t count(int hidden) const {
        return areEmbeddings_ ? std::ssize(audio_) / hidden : std::ssize(ids_);
    }
    /// Writes `count` rows from `start` on. `audioRow` is the next row of sound, for the next call too.
    /// Throws LFM3AudioError `processingFailed`.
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
