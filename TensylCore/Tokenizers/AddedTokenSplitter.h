#pragma once

#include "TensylCore/Tokenizers/TokenizerModel.h"

#include <array>
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace tensyl {

/// Finds a tokenizer's added tokens in text. Where several begin, the one with the most characters wins, and
/// of equal ones the first listed.
///
/// It finds what the expression "\s*(token)\s*|…" finds, with an alternative for each token and "\s*" where
/// white space is stripped. Whisper has 1,600 of them, and such an expression takes a millisecond for every
/// "<".
class AddedTokenSplitter {
public:
    struct Token {
        std::string content;
        bool lstrip = false; ///< takes the white space before it along
        bool rstrip = false; ///< and behind it
    };
    explicit AddedTokenSplitter(std::vector<Token> tokens);

    /// The added tokens and the texts between them, without stripped white space and without empty texts.
    std::vector<std::string_view> split(std::string_view text) const;

private:
    /// Texts with their rank. Tries only first bytes and lengths that occur.
    struct Literals {
        void add(const std::string& text, int rank);
        /// The lowest rank among the texts that stand at the position.
        std::optional<int> at(std::string_view text, std::size_t position) const;

        TokenIds ranks;
        std::vector<std::size_t> lengths;
        std::array<bool, 256> firstBytes = {};
    };

    std::vector<Token> tokens_; ///< by rank
    Literals plain_, lstripped_;
};

} // namespace tensyl
