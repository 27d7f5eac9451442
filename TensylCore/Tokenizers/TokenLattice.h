#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

namespace tensyl {

/// A candidate for a token at a certain place in a sentence. Positions and lengths are in characters.
struct TokenLatticeNode {
    int tokenId = 0;
    std::size_t startOffset = 0;
    std::size_t length = 0;
    float score = 0;
    int prev = none;          ///< index of the best node before this one
    float backtraceScore = 0; ///< total score of the best path up to here

    static constexpr int none = -1;
    std::string description() const;
};

/// Finds the best way to split a sentence into tokens, given all candidates and their scores.
class TokenLattice {
public:
    /// The sentence must outlive the lattice.
    TokenLattice(std::string_view sentence, int bosTokenId, int eosTokenId);

    const std::vector<std::string_view>& characters() const { return characters_; }
    /// The token must lie within the sentence.
    void insert(std::size_t startOffset, std::size_t length, float score, int tokenId);

    /// Returns the tokens into which the sentence is best split: those with the highest total score. Of
    /// several equally good splits, the one whose last token was inserted first wins. Returns nothing if
    /// there is a character at which no inserted token begins.
    std::vector<TokenLatticeNode> viterbi();
    /// Returns the texts of the tokens that `viterbi` finds.
    std::vector<std::string> tokens();

private:
    std::vector<std::string_view> characters_;
    std::vector<TokenLatticeNode> allNodes_;
    std::vector<std::vector<int>> nodesStartingAt_, nodesEndingAt_; ///< node indexes for each position
};

} // namespace tensyl
