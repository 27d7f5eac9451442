#include "TensylCore/Tokenizers/AddedTokenSplitter.h"

#include "Platform/Text/Characters.h"
#include "Platform/Text/CodePoints.h"
#include "Platform/Text/Utf8.h"

#include <algorithm>

namespace tensyl {

namespace {

std::size_t endOfWhiteSpace(std::string_view text, std::size_t position) {
    while (position < text.size()) {
        std::size_t next = position;
        const char32_t c = platform::utf8::next(text, next); // moves `next` to the following character
        if (!platform::codepoints::isWhiteSpace(c)) break;
        position = next;
    }
    return position;
}

} // namespace

AddedTokenSplitter::AddedTokenSplitter(std::vector<Token> tokens) : tokens_(std::move(tokens)) {
    std::erase_if(tokens_, [](const Token& token) { return token.content.empty(); });
    std::stable_sort(tokens_.begin(), tokens_.end(), [](const Token& a, const Token& b) {
        return platform::text::characterCount(a.content) > platform::text::characterCount(b.content);
    });
    for (std::size_t rank = 0; rank < tokens_.size(); ++rank) {
        // Tokens that remove the white space before them are searched separately.
        RankedTexts& texts = tokens_[rank].lstrip ? withLstrip_ : withoutLstrip_;
        texts.add(tokens_[rank].content, static_cast<int>(rank));
    }
}

void AddedTokenSplitter::RankedTexts::add(const std::string& text, int rank) {
    if (!ranks.try_emplace(text, rank).second) return; // the text was added before, with a lower rank
    isFirstByte[static_cast<unsigned char>(text.front())] = true;
    if (std::find(lengths.begin(), lengths.end(), text.size()) == lengths.end())
        lengths.push_back(text.size());
}

std::optional<int> AddedTokenSplitter::RankedTexts::at(std::string_view text, std::size_t position) const {
    if (position >= text.size() || !isFirstByte[static_cast<unsigned char>(text[position])])
        return std::nullopt;
    std::optional<int> lowest;
    for (std::size_t length : lengths) {
        if (length > text.size() - position) continue;
        const auto rank = valueIn(ranks, text.substr(position, length));
        if (rank && (!lowest || *rank < *lowest)) lowest = rank;
    }
    return lowest;
}

std::vector<std::string_view> AddedTokenSplitter::split(std::string_view text) const {
    std::vector<std::string_view> sections;
    std::size_t sectionStart = 0;  // the text from here to `position` has no tokens
    std::size_t searchedUntil = 0; // up to here, no token with `lstrip` begins
    for (std::size_t position = 0; position < text.size();) {
        // Searches for the token with the lowest rank that begins here.
        std::optional<int> rank = withoutLstrip_.at(text, position);
        std::size_t tokenBegin = position;
        if (!withLstrip_.ranks.empty() && position >= searchedUntil) {
            // A token with `lstrip` may come after white space, or begin with white space itself. So looks
            // for one at each position from here to the end of the white space. Goes backwards, because the
            // rightmost match counts.
            const std::size_t whiteSpaceEnd = endOfWhiteSpace(text, position);
            bool isFound = false;
            for (std::size_t candidate = whiteSpaceEnd + 1; candidate-- > position;) {
                const auto candidateRank = withLstrip_.at(text, candidate);
                if (!candidateRank) continue;
                isFound = true;
                if (rank && *rank <= *candidateRank) continue;
                rank = candidateRank;
                tokenBegin = candidate;
            }
            if (!isFound) searchedUntil = whiteSpaceEnd + 1;
        }
        if (!rank) {
            ++position;
            continue;
        }
        const Token& token = tokens_[*rank];
        if (position > sectionStart) sections.push_back(text.substr(sectionStart, position - sectionStart));
        sections.push_back(text.substr(tokenBegin, token.content.size()));
        position = tokenBegin + token.content.size();
        if (token.rstrip) position = endOfWhiteSpace(text, position);
        sectionStart = position;
    }
    if (sectionStart < text.size()) sections.push_back(text.substr(sectionStart));
    return sections;
}

} // namespace tensyl
