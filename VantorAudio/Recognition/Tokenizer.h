#pragma once

#include "Platform/System/Path.h"

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>

namespace platform {
class Json;
}

namespace vantor {

/// The text of each token of a model, by its id. "▁" (U+2581) in front marks the start of a word.
using TokenPieces = std::unordered_map<int, std::string>;

/// The two forms in which vocabulary files come: {"0": "▁the", ...}, where keys that are no whole numbers are
/// ignored, and ["▁the", ...]. Nothing for any other value.
std::optional<TokenPieces> tokenPiecesOfObject(const platform::Json& json);
std::optional<TokenPieces> tokenPiecesOfArray(const platform::Json& json);
/// What a file of either form holds. Nothing for any other content.
std::optional<TokenPieces> parseTokenPieces(std::string_view content);

/// The pieces joined, with a space for each "▁", without spaces and tabs at the ends. Ids without a piece add
/// nothing.
std::string decodeTokens(std::span<const int> ids, const TokenPieces& pieces);

/// The text without tags such as "<|en|>", and without spaces and tabs at the ends.
std::string withoutTags(std::string_view text);

/// Turns the tokens of a model into text. Never changes: any thread.
class Tokenizer {
public:
    /// Reads a "vocab.json" of the first form. Throws platform::FileError and platform::JsonError.
    explicit Tokenizer(const platform::Path& vocabPath);

    const TokenPieces& vocabulary() const { return pieces_; }
    /// Null for an id that the vocabulary lacks.
    const std::string* piece(int id) const;
    std::string decode(std::span<const int> ids) const { return decodeTokens(ids, pieces_); }

private:
    TokenPieces pieces_;
};

} // namespace vantor
