#include "VantorAudio/AudioLanguageModel/LFM3AudioRows.h"

#include "Platform/System/Files.h"
#include "VantorAudio/AudioLanguageModel/LFM3AudioError.h"

#include <fmt/format.h>

#include <algorithm>

namespace vantor {

LFM3AudioEmbeddingTable LFM3AudioEmbeddingTable::mapped(const platform::Path& file, int vocab, int hidden) {
    const std::string name = file.filename().string();
    if (vocab < 1 || hidden < 1) throw LFM3AudioError::invalidModel("embedding shape");
    if (!platform::files::exists(file)) throw LFM3AudioError::modelNotFound(name);
    const auto map = std::make_shared<const platform::MemoryMap>(file);
    const std::uint64_t expected = std::uint64_t(vocab) * std::uint64_t(hidden) * sizeof(platform::Float16);
    if (map->size() != expected)
        throw LFM3AudioError::invalidModel(
            fmt::format("{} is {} bytes, expected {}", name, map->size(), expected));
    return {vocab, hidden, {map, reinterpret_cast<const platform::Float16*>(map->data())}};
}

void LFM3AudioRows::write(std::int64_t start, std::int64_t count, platform::Float16* into,
                          const LFM3AudioEmbeddingTable& embedding, std::int64_t& audioRow) const {
    const std::int64_t hidden = embedding.hidden;
    if (!ids_) { // then `calculatedRows_` contains all rows, otherwise those of the audio
        if (std::ssize(calculatedRows_) < hidden * (start + count))
            throw LFM3AudioError::processingFailed("row overflow");
        std::copy_n(calculatedRows_.data() + hidden * start, hidden * count, into);
        return;
    }
    for (const std::int32_t id : ids_->subspan(std::size_t(start), std::size_t(count))) {
        const platform::Float16* row = nullptr;
        if (id == placeholder_) {
            if (std::ssize(calculatedRows_) < hidden * (audioRow + 1))
                throw LFM3AudioError::processingFailed("more placeholders than audio rows");
            row = calculatedRows_.data() + hidden * audioRow;
            ++audioRow;
        } else {
            if (id < 0 || id >= embedding.vocab)
                throw LFM3AudioError::processingFailed(fmt::format("token id {} out of range", id));
            row = embedding.data.get() + hidden * id;
        }
        into = std::copy_n(row, hidden, into);
    }
}

} // namespace vantor
