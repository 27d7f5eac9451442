#include "TensylCore/Tokenizers/TokenLattice.h"

#include "Platform/Text/Characters.h"
#include "Platform/Text/Numbers.h"

#include <fmt/format.h>

#include <algorithm>

namespace tensyl {

// For `prev`, only tells whether there is such a node.
std::string TokenLatticeNode::description() const {
    return fmt::format(
        "TokenLatticeNode(tokenId: {}, startOffset: {}, length: {}, score: {}, prev: {}, backtraceScore: {})",
        tokenId, startOffset, length, platform::numbers::toText(score, /*keepsPointZero=*/true), prev != none,
        platform::numbers::toText(backtraceScore, /*keepsPointZero=*/true));
}

TokenLattice::TokenLattice(std::string_view sentence, int bosTokenId, int eosTokenId)
    : characters_(platform::text::characters(sentence)),
      nodesStartingAt_(characters_.size() + 1),
      nodesEndingAt_(characters_.size() + 1) {
    // Node 0 is the beginning of the sentence, and node 1 its end.
    allNodes_ = {{.tokenId = bosTokenId}, {.tokenId = eosTokenId, .startOffset = characters_.size()}};
    nodesEndingAt_.front().push_back(0);
    nodesStartingAt_.back().push_back(1);
}

void TokenLattice::insert(std::size_t startOffset, std::size_t length, float score, int tokenId) {
    const int index = static_cast<int>(allNodes_.size());
    allNodes_.push_back({.tokenId = tokenId, .startOffset = startOffset, .length = length, .score = score});
    nodesStartingAt_[startOffset].push_back(index);
    nodesEndingAt_[startOffset + length].push_back(index);
}

std::vector<TokenLatticeNode> TokenLattice::viterbi() {
    // From left to right, finds the best previous node for each node.
    for (std::size_t position = 0; position < nodesStartingAt_.size(); ++position) {
        if (nodesStartingAt_[position].empty()) return {}; // the caller hasn't inserted all candidates
        for (int right : nodesStartingAt_[position]) {
            TokenLatticeNode& current = allNodes_[right];
            current.prev = TokenLatticeNode::none;
            for (int left : nodesEndingAt_[position]) {
                const float score = allNodes_[left].backtraceScore + current.score;
                const bool isBest = current.prev == TokenLatticeNode::none || score > current.backtraceScore;
                if (!isBest) continue;
                current.prev = left;
                current.backtraceScore = score;
            }
        }
    }
    // Follows the best nodes back from the end, and leaves out the beginning and the end.
    std::vector<TokenLatticeNode> path;
    const int end = nodesStartingAt_.back().front();
    for (int index = allNodes_[end].prev;
         index != TokenLatticeNode::none && allNodes_[index].prev != TokenLatticeNode::none;
         index = allNodes_[index].prev)
        path.push_back(allNodes_[index]);
    std::reverse(path.begin(), path.end());
    return path;
}

std::vector<std::string> TokenLattice::tokens() {
    std::vector<std::string> texts;
    for (const auto& node : viterbi()) {
        std::string& text = texts.emplace_back();
        for (std::size_t i = 0; i < node.length; ++i) text += characters_[node.startOffset + i];
    }
    return texts;
}

} // namespace tensyl
