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

/// Tells a recogniser which tokens to favour, so that it recognises the user's terms. These tokens either
/// begin a term, or continue one that the last tokens have begun: after "New", the token "York". Not
/// thread-safe.
class NemotronVocabularyBias {
public:
    /// The greatest boost. Terms with a greater weight get the default boost, because such weights are meant
    /// for other recognisers.
    static constexpr float maxBoost = 6;

    /// `defaultBoost` is for terms without a weight. Returns nothing if no term is long enough and has a
    /// positive boost.
    static std::optional<NemotronVocabularyBias> make(std::span<const CustomVocabularyTerm> terms,
                                                      const TokenPieces& pieces, float defaultBoost);

    struct Candidate {
        int tokenId = 0;
        float boost = 0; ///< number to add to the token's score
        bool operator==(const Candidate&) const = default;
    };
    /// Returns the tokens to favour now, sorted by id. Valid until the next call of another function.
    const std::vector<Candidate>& candidates();
    /// Records the token that was chosen.
    void observe(int tokenId);

    /// Returns the end of the text so far: as much as is needed to continue a term.
    const std::u32string& matchState() const { return tail_; }
    void setMatchState(std::u32string tail);
    void resetMatchState() { setMatchState({}); }

private:
    struct Entry {
        std::u32string pieceForm; ///< the term as tokens spell it: "▁new▁york"
        float boost;
    };
    struct Node {
        std::map<char32_t, std::size_t> children; ///< indices in `trie_`
        std::vector<std::size_t> entries;         ///< indices of the terms that begin with this node's prefix
    };
    using Boosts = std::map<int, float>;

    NemotronVocabularyBias(std::vector<Entry> entries, const TokenPieces& pieces);
    void accumulate(const Entry& entry, std::size_t offset, Boosts& boosts) const;

    std::vector<Entry> entries_;
    // A tree of the terms' letters. Node 0 is the root.
    std::vector<Node> trie_{1};
    std::unordered_map<std::u32string, std::vector<int>> idsByPiece_;
    std::unordered_map<int, std::u32string> pieceById_;
    Boosts initialBoosts_;
    std::size_t maxTailLength_ = 0;
    std::u32string tail_;
    std::optional<std::vector<Candidate>> cached_; ///< for the current `tail_`
};

} // namespace vantor
