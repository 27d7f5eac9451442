#pragma once

#include "TensylCore/Tokenizers/TokenizerModel.h"

#include <array>
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace tensyl {

/// Splits text at a tokenizer's added tokens. If several match at one position, the one with the most
/// characters wins, then the first listed.
///
/// Equivalent to the regular expression "\s*(token)\s*|…", with an alternative for each token and "\s*" where
/// white space is stripped. With Whisper's 1,600 tokens, it would take a millisecond for every "<".
class AddedTokenSplitter {
public:
    struct Token {
        std::string content;
        bool lstrip = false; ///< strips the white space before it
        bool rstrip = false; ///< strips the white space after it
    };
    explicit AddedTokenSplitter(std::vector<Token> tokens);

    /// Returns the added tokens and the texts between them, without stripped white space and empty texts.
    std::vector<std::string_view> split(std::string_view text) const;

private:
    /// Texts with their ranks. Lookups try only first bytes and lengths that occur.
    struct Literals {
        void add(const std::string& text, int rank);
        /// Returns the lowest rank among the texts found at the position.
        std::optional<int> at(std::string_view text, std::size_t position) const;

        TokenIds ranks;
        std::vector<std::size_t> lengths;
        std::array<bool, 256> firstBytes = {};
    };

    std::vector<Token> tokens_; ///< by rank
    Literals plain_, lstripped_;
};

} // namespace tensyl
