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

/// The text of each token of a model, by its id. A leading "▁" (U+2581) marks the start of a word.
using TokenPieces = std::unordered_map<int, std::string>;

/// Reads a vocabulary in the form {"0": "▁the", ...}. Ignores keys that aren't whole numbers. Returns nullopt
/// for JSON of another form.
std::optional<TokenPieces> tokenPiecesFromObject(const platform::Json& json);
/// Reads a vocabulary in the form ["▁the", ...]. Returns nullopt for JSON of another form.
std::optional<TokenPieces> tokenPiecesFromArray(const platform::Json& json);
/// Reads the content of a vocabulary file in either form. Returns nullopt for any other content.
std::optional<TokenPieces> parseTokenPieces(std::string_view content);

/// Joins the pieces, with a space for each "▁", and trims spaces and tabs. Skips ids without a piece.
std::string decodeTokens(std::span<const int> ids, const TokenPieces& pieces);

/// Removes tags such as "<|en|>", and spaces and tabs at both ends.
std::string withoutTags(std::string_view text);

/// Turns the tokens of a model into text. Immutable, so thread-safe.
class Tokenizer {
public:
    /// Reads a "vocab.json" that contains an object. Throws platform::FileError and platform::JsonError.
    explicit Tokenizer(const platform::Path& vocabPath);

    const TokenPieces& vocabulary() const { return pieces_; }
    /// Returns the text of a token, or null if the vocabulary lacks the id.
    const std::string* piece(int id) const;
    std::string decode(std::span<const int> ids) const { return decodeTokens(ids, pieces_); }

private:
    TokenPieces pieces_;
};

} // namespace vantor
