#include "VantorAudio/Multilingual/NemotronVocabularyBias.h"

#include "Platform/Text/Characters.h"
#include "Platform/Text/CodePoints.h"
#include "Platform/Text/Forms.h"
#include "Platform/Text/Utf8.h"

#include <algorithm>
#include <utility>

namespace vantor {
namespace {

constexpr char32_t wordStart = U'▁';

/// Whether the character is Chinese, Japanese or Korean.
bool isCjk(char32_t c) {
    return (c >= 0x3040 && c <= 0x30FF) || (c >= 0x3400 && c <= 0x4DBF) || (c >= 0x4E00 && c <= 0x9FFF) ||
           (c >= 0xAC00 && c <= 0xD7AF) || (c >= 0xF900 && c <= 0xFAFF);
}

bool isWhiteSpace(std::string_view character) {
    return platform::codepoints::isWhiteSpace(platform::utf8::first(character));
}

std::string normalized(std::string_view text) {
    return platform::text::nfc(platform::text::lowercased(text));
}

/// Short terms would be favoured too often. A term needs three letters, or two if it has Chinese, Japanese or
/// Korean ones.
bool isUsable(const std::string& spelling) {
    const auto characters = platform::text::characters(spelling);
    const auto length = std::ranges::count_if(characters, [](auto c) { return !isWhiteSpace(c); });
    return length >= (std::ranges::any_of(platform::utf8::codePoints(spelling), isCjk) ? 2 : 3);
}

/// Returns the term as tokens spell it: "▁new▁york" for "New York".
std::u32string pieceForm(const std::string& spelling) {
    const std::string text = normalized(spelling);
    const bool hasWordStarts = !isCjk(platform::utf8::first(text));
    std::u32string form;
    bool startsWord = true;
    for (const std::string_view character : platform::text::characters(text)) {
        const bool isSpace = isWhiteSpace(character);
        if (!isSpace) {
            if (startsWord && hasWordStarts) form += wordStart;
            form += platform::utf8::codePoints(character);
        }
        startsWord = isSpace;
    }
    return form;
}

} // namespace

std::optional<NemotronVocabularyBias>
NemotronVocabularyBias::make(std::span<const CustomVocabularyTerm> terms, const TokenPieces& pieces,
                             float defaultBoost) {
    std::vector<Entry> entries;
    for (const CustomVocabularyTerm& term : terms) {
        // A greater weight isn't meant as a boost, see `maxBoost`.
        const float boost = term.weight && *term.weight <= maxBoost ? *term.weight : defaultBoost;
        if (!(boost > 0)) continue; // also skips NaN
        std::vector<std::string> spellings{term.text};
        spellings.insert(spellings.end(), term.aliases.begin(), term.aliases.end());
        for (const std::string& spelling : spellings)
            if (isUsable(spelling)) entries.push_back({pieceForm(spelling), boost});
    }
    if (entries.empty()) return std::nullopt;
    return NemotronVocabularyBias(std::move(entries), pieces);
}

NemotronVocabularyBias::NemotronVocabularyBias(std::vector<Entry> entries, const TokenPieces& pieces)
    : entries_(std::move(entries)) {
    for (const auto& [id, piece] : pieces) {
        if (piece.starts_with('<') && piece.ends_with('>')) continue; // not text
        const std::u32string text = platform::utf8::codePoints(normalized(piece));
        idsByPiece_[text].push_back(id);
        pieceById_[id] = text;
    }
    for (std::size_t i = 0; i < entries_.size(); ++i) {
        const std::u32string& term = entries_[i].pieceForm; // spelled like the tokens: "▁new▁york"
        longestTerm_ = std::max(longestTerm_, term.size());
        std::size_t node = 0;
        for (const char32_t letter : term) {
            const auto [child, isNew] = trie_[node].children.try_emplace(letter, trie_.size());
            node = child->second;
            if (isNew) trie_.emplace_back();
            trie_[node].entries.push_back(i);
        }
        accumulate(entries_[i], /*matchedLetters=*/0, initialBoosts_); // for tokens that begin the term
    }
}

void NemotronVocabularyBias::accumulate(const Entry& entry, std::size_t matchedLetters,
                                        Boosts& boosts) const {
    // Many words begin with a token of a single letter, so such a token isn't favoured as the beginning of a
    // term. It is if the letter is Chinese, Japanese or Korean: these terms have no `wordStart`.
    const int minLetters = matchedLetters == 0 && entry.pieceForm[0] == wordStart ? 2 : 1;
    std::u32string piece;
    int letters = 0;
    for (const char32_t letter : std::u32string_view(entry.pieceForm).substr(matchedLetters)) {
        piece += letter;
        if (letter != wordStart) ++letters;
        if (letters < minLetters) continue;
        const auto ids = idsByPiece_.find(piece);
        if (ids == idsByPiece_.end()) continue;
        for (const int id : ids->second) {
            float& boost = boosts.try_emplace(id, entry.boost).first->second;
            boost = std::max(boost, entry.boost);
        }
    }
}

void NemotronVocabularyBias::observe(int tokenId) {
    const auto piece = pieceById_.find(tokenId);
    if (piece == pieceById_.end()) return;
    lastLetters_ += piece->second;
    if (lastLetters_.size() > longestTerm_) lastLetters_.erase(0, lastLetters_.size() - longestTerm_);
    cachedCandidates_.reset();
}

void NemotronVocabularyBias::setMatchState(std::u32string lastLetters) {
    lastLetters_ = std::move(lastLetters);
    cachedCandidates_.reset();
}

const std::vector<NemotronVocabularyBias::Candidate>& NemotronVocabularyBias::candidates() {
    if (cachedCandidates_) return *cachedCandidates_;
    Boosts boosts = initialBoosts_;
    // A term may have begun at any of the last letters. For each `start`, find the terms that begin with the
    // letters from there on.
    for (std::size_t start = 0; start < lastLetters_.size(); ++start) {
        const Node* node = &trie_[0];
        for (std::size_t i = start; node && i < lastLetters_.size(); ++i) {
            const auto child = node->children.find(lastLetters_[i]);
            node = child == node->children.end() ? nullptr : &trie_[child->second];
        }
        if (!node) continue;
        for (const std::size_t entry : node->entries)
            accumulate(entries_[entry], lastLetters_.size() - start, boosts);
    }
    cachedCandidates_.emplace();
    for (const auto& [id, boost] : boosts) cachedCandidates_->push_back({id, boost});
    return *cachedCandidates_;
}

} // namespace vantor
