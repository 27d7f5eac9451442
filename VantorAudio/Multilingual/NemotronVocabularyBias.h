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

/// Says while a recogniser decodes which tokens would begin one of the user's terms, or go on with one that
/// the last tokens have begun. One thread at a time.
class NemotronVocabularyBias {
public:
    /// Greater weights are made for another kind of scores, and replaced by the default boost.
    static constexpr float greatestBoost = 6;

    /// Nothing when no term is long enough and wanted.
    static std::optional<NemotronVocabularyBias> make(std::span<const CustomVocabularyTerm> terms,
                                                      const TokenPieces& pieces, float defaultBoost);

    struct Candidate {
        int tokenId = 0;
        float boost = 0; ///< for its score
        bool operator==(const Candidate&) const = default;
    };
    /// By token id. Valid until the next call of another function.
    const std::vector<Candidate>& candidates();
    /// Takes in the token that was chosen.
    void observe(int tokenId);

    /// The end of what was heard, as far as it matters here.
    const std::u32string& matchState() const { return tail_; }
    void setMatchState(std::u32string tail);
    void resetMatchState() { setMatchState({}); }

private:
    struct Entry {
        std::u32string pieceForm; ///< as tokens spell it: "▁new▁york"
        float boost;
    };
    struct Node {
        std::map<char32_t, std::size_t> children; ///< places in `trie_`
        std::vector<std::size_t> entries;         ///< that begin with the way to this node
    };
    using Boosts = std::map<int, float>;

    NemotronVocabularyBias(std::vector<Entry> entries, const TokenPieces& pieces);
    void accumulate(const Entry& entry, std::size_t offset, Boosts& boosts) const;

    std::vector<Entry> entries_;
    std::vector<Node> trie_{1};
    std::unordered_map<std::u32string, std::vector<int>> idsByPiece_;
    std::unordered_map<int, std::u32string> pieceById_;
    Boosts freshStart_;
    std::size_t tailCap_ = 0;
    std::u32string tail_;
    std::optional<std::vector<Candidate>> cached_; ///< for the tail as it is
};

} // namespace vantor
