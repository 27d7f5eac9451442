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
    /// The greatest boost. A term's weight is its boost, but a greater weight isn't meant as one: for
    /// example, simple vocabulary files give every term the weight 10. Such terms get the default boost.
    static constexpr float maxBoost = 6;

    /// `defaultBoost` is also for terms without a weight. Very short terms and those without a positive boost
    /// are left out. Returns nothing if there are no others.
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

    /// Returns the last letters of the text so far, which may be the beginning of a term.
    const std::u32string& matchState() const { return lastLetters_; }
    void setMatchState(std::u32string lastLetters);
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
    /// Adds boosts for all tokens with which the term can continue after its first `matchedLetters`.
    void accumulate(const Entry& entry, std::size_t matchedLetters, Boosts& boosts) const;

    std::vector<Entry> entries_;
    std::vector<Node> trie_ = std::vector<Node>(1); ///< a tree of the terms' letters, the root first
    std::unordered_map<std::u32string, std::vector<int>> idsByPiece_;
    std::unordered_map<int, std::u32string> pieceById_;
    Boosts initialBoosts_; ///< for the tokens that can begin a term
    std::size_t longestTerm_ = 0;
    std::u32string lastLetters_;                             ///< of the text, at most `longestTerm_`
    std::optional<std::vector<Candidate>> cachedCandidates_; ///< for these letters
};

} // namespace vantor
