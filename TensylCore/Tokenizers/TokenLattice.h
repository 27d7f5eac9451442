#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

namespace tensyl {

/// A candidate token. Positions and lengths are in characters.
struct TokenLatticeNode {
    int tokenId = 0;
    std::size_t startOffset = 0;
    std::size_t length = 0;
    float score = 0;
    int prev = none;          ///< index of the best node before this one
    float backtraceScore = 0; ///< of the best path that ends here

    static constexpr int none = -1;
    std::string description() const;
};

/// All candidate tokens of a sentence and the best path through them.
class TokenLattice {
public:
    /// The sentence must outlive the lattice.
    TokenLattice(std::string_view sentence, int bosTokenId, int eosTokenId);

    const std::vector<std::string_view>& characters() const { return characters_; }
    /// The token must lie within the sentence.
    void insert(std::size_t startOffset, std::size_t length, float score, int tokenId);

    /// Returns the path with the highest total score; if several are equal, that with the longest last token.
    /// Empty if the tokens leave a gap.
    std::vector<TokenLatticeNode> viterbi();
    /// Returns the texts of that path.
    std::vector<std::string> tokens();

private:
    std::vector<std::string_view> characters_;
    std::vector<TokenLatticeNode> allNodes_;
    std::vector<std::vector<int>> nodesStartingAt_, nodesEndingAt_; ///< by position, in order of insertion
};

} // namespace tensyl
