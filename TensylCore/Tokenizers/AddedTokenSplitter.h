#pragma once

#include "TensylCore/Tokenizers/TokenizerModel.h"

#include <array>
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace tensyl {

/// Splits text at a tokenizer's added tokens, which are fixed texts such as "<|en|>". If several match at one
/// position, the longest wins, then the first listed. A regular expression would take a millisecond for every
/// "<", given Whisper's 1,600 added tokens.
class AddedTokenSplitter {
public:
    struct Token {
        std::string content;
        bool lstrip = false; ///< whether to remove the white space before the token
        bool rstrip = false; ///< whether to remove the white space after the token
    };
    explicit AddedTokenSplitter(std::vector<Token> tokens);

    /// Returns the added tokens and the texts between them, in order. Leaves out empty texts, and the white
    /// space that a token removes.
    std::vector<std::string_view> split(std::string_view text) const;

private:
    /// The texts of added tokens, each with its rank: lower ranks win. To be fast, a lookup tries only the
    /// first bytes and the lengths that occur.
    struct Literals {
        void add(const std::string& text, int rank);
        /// Returns the lowest rank among the texts found at the position.
        std::optional<int> at(std::string_view text, std::size_t position) const;

        TokenIds ranks;
        std::vector<std::size_t> lengths;
        std::array<bool, 256> firstBytes = {};
    };

    std::vector<Token> tokens_; ///< the longest first; a token's position is its rank
    Literals plain_, lstripped_;
};

} // namespace tensyl
