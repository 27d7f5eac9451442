#pragma once

#include "VantorAudio/Recognition/CustomVocabulary.h"
#include "VantorAudio/Recognition/Tokenizer.h"

#include <map>
#include <optional>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

namespace vantor {

/// Tells a recogniser which tokens to favour: those that would begin one of the user's terms, or continue one
/// that the last tokens have begun. Not thread-safe.
class NemotronVocabularyBias {
public:
    /// Greater weights are meant for another kind of score. The default boost replaces them.
    static constexpr float maxBoost = 6;

    /// Empty if no term is long enough and has a positive boost.
    static std::optional<NemotronVocabularyBias> make(std::span<const CustomVocabularyTerm> terms,
                                                      const TokenPieces& pieces, float defaultBoost);

    struct Candidate {
        int tokenId = 0;
        float boost = 0; ///< to be added to its score
        bool operator==(const Candidate&) const = default;
    };
    /// Sorted by token id. Valid until the next call of another function.
    const std::vector<Candidate>& candidates();
    /// Records the token that was chosen.
    void observe(int tokenId);

    /// The end of the text so far, as much as matching needs.
    const std::u32string& matchState() const { return tail_; }
    void setMatchState(std::u32string tail);
    void resetMatchState() { setMatchState({}); }

private:
    struct Entry {
        std::u32string pieceForm; ///< as tokens spell it: "▁new▁york"
        float boost;
    };
    struct Node {
        std::map<char32_t, std::size_t> children; ///< indices in `trie_`
        std::vector<std::size_t> entries;         ///< those that begin with this node's prefix
    };
    using Boosts = std::map<int, float>;

    NemotronVocabularyBias(std::vector<Entry> entries, const TokenPieces& pieces);
    void accumulate(const Entry& entry, std::size_t offset, Boosts& boosts) const;

    std::vector<Entry> entries_;
    std::vector<Node> trie_{1};
    std::unordered_map<std::u32string, std::vector<int>> idsByPiece_;
    std::unordered_map<int, std::u32string> pieceById_;
    Boosts initialBoosts_;
    std::size_t tailCap_ = 0;
    std::u32string tail_;
    std::optional<std::vector<Candidate>> cached_; ///< for the current `tail_`
};

} // namespace vantor
