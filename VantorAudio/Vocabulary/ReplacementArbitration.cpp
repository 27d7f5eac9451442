#include "VantorAudio/Vocabulary/ReplacementArbitration.h"

#include "VantorAudio/Vocabulary/VocabularyText.h"

#include <algorithm>
#include <cmath>
#include <tuple>

namespace vantor::Rescoring {

namespace {

/// A pending replacement that competes with others.
struct Claim {
    PendingReplacement replacement;
    std::string termKey = VocabularyText::matchKey(replacement.candidate.vocabTerm);

    /// Whether the term was heard only while the replaced words were spoken, not before or after them.
    bool isTermHeardInReplacedWords() const {
        const auto &heard = replacement.result.acousticFrameRange,
                   &written = replacement.result.sourceFrameRange;
        return heard && written && written->contains(*heard);
    }
    /// Whether both insert the same term, and heard it at the same time.
    bool isSameSound(const Claim& other) const {
        const auto &heard = replacement.result.acousticFrameRange,
                   &otherHeard = other.replacement.result.acousticFrameRange;
        return heard && otherHeard && termKey == other.termKey && heard->overlaps(*otherHeard);
    }
    bool sharesWord(const Claim& other) const {
        return std::ranges::any_of(replacement.candidate.spanIndices, [&](int index) {
            const auto& others = other.replacement.candidate.spanIndices;
            return std::ranges::find(others, index) != others.end();
        });
    }
    /// The sort key: first the greatest similarity, in steps of 0.05, then the fewest words, then the exact
    /// similarity.
    auto order() const {
        const CTCMatchCandidate& candidate = replacement.candidate;
        return std::tuple(-std::round(candidate.similarity / 0.05f), candidate.spanLength(),
                          -candidate.similarity);
    }
};

} // namespace

std::vector<PendingReplacement> arbitratePendingReplacements(std::vector<PendingReplacement> pending) {
    std::vector<Claim> claims, accepted;
    for (PendingReplacement& replacement : pending) claims.push_back({std::move(replacement)});
    std::ranges::stable_sort(claims, {}, &Claim::order);
    for (Claim& claim : claims) {
        const auto sharesWord = [&](const Claim& other) { return claim.sharesWord(other); };
        const auto isSameSound = [&](const Claim& other) { return claim.isSameSound(other); };
        if (std::ranges::any_of(accepted, sharesWord)) continue;
        // Several claims may insert the same term for the same sound. Those that replace the words spoken at
        // that time stay. If there are none, only the first claim stays.
        if (claim.isTermHeardInReplacedWords())
            std::erase_if(accepted, [&](const Claim& other) {
                return !other.isTermHeardInReplacedWords() && isSameSound(other);
            });
        else if (std::ranges::any_of(accepted, isSameSound))
            continue;
        accepted.push_back(std::move(claim));
    }
    std::vector<PendingReplacement> replacements;
    for (Claim& claim : accepted) replacements.push_back(std::move(claim.replacement));
    return replacements;
}

} // namespace vantor::Rescoring
