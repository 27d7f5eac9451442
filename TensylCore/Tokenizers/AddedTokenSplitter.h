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
    /// The texts of added tokens, each with its rank: lower ranks win.
    struct RankedTexts {
        void add(const std::string& text, int rank);
        /// Returns the lowest rank of those texts that begin at the position, or nothing if there is none.
        std::optional<int> at(std::string_view text, std::size_t position) const;

        std::unordered_map<std::string, int, TextHash, std::equal_to<>> ranks;
        // These make `at` fast: it only looks where a text may begin, and for the lengths that occur.
        std::array<bool, 256> isFirstByte = {}; ///< whether any of the texts begins with this byte
        std::vector<std::size_t> lengths;       ///< the different lengths of the texts
    };

    std::vector<Token> tokens_;              ///< the longest first; a token's position is its rank
    RankedTexts withoutLstrip_, withLstrip_; ///< for tokens with `lstrip`, a search also skips white space
};

} // namespace tensyl
