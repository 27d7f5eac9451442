#include "TensylCore/Tokenizers/AddedTokenSplitter.h"

#include "Platform/Text/Characters.h"
#include "Platform/Text/CodePoints.h"
#include "Platform/Text/Utf8.h"

#include <algorithm>

namespace tensyl {

namespace {

std::size_t endOfWhiteSpace(std::string_view text, std::size_t position) {
    for (std::size_t next = position; next < text.size(); position = next)
        if (!platform::codepoints::isWhiteSpace(platform::utf8::next(text, next))) break;
    return position;
}

} // namespace

AddedTokenSplitter::AddedTokenSplitter(std::vector<Token> tokens) : tokens_(std::move(tokens)) {
    std::erase_if(tokens_, [](const Token& token) { return token.content.empty(); });
    std::stable_sort(tokens_.begin(), tokens_.end(), [](const Token& a, const Token& b) {
        return platform::text::characterCount(a.content) > platform::text::characterCount(b.content);
    });
    for (std::size_t rank = 0; rank < tokens_.size(); ++rank)
        // Tokens that remove the white space before them are searched separately.
        (tokens_[rank].lstrip ? lstripped_ : plain_).add(tokens_[rank].content, static_cast<int>(rank));
}

void AddedTokenSplitter::Literals::add(const std::string& text, int rank) {
    if (!ranks.try_emplace(text, rank).second) return;
    firstBytes[static_cast<unsigned char>(text.front())] = true;
    if (std::find(lengths.begin(), lengths.end(), text.size()) == lengths.end())
        lengths.push_back(text.size());
}

std::optional<int> AddedTokenSplitter::Literals::at(std::string_view text, std::size_t position) const {
    if (position >= text.size() || !firstBytes[static_cast<unsigned char>(text[position])])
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
    std::size_t start = 0;             // start of the text after the last token
    std::size_t noLstrippedBefore = 0; // no lstripped token starts before this position
    for (std::size_t position = 0; position < text.size();) {
        std::optional<int> rank = plain_.at(text, position);
        std::size_t tokenBegin = position;
        if (!lstripped_.ranks.empty() && position >= noLstrippedBefore) {
            // White space may come before the token, which may itself begin with white space. So the last
            // position that matches counts.
            const std::size_t end = endOfWhiteSpace(text, position);
            bool found = false;
            for (std::size_t candidate = end + 1; candidate-- > position;) {
                const auto lstrippedRank = lstripped_.at(text, candidate);
                found = found || lstrippedRank;
                if (!lstrippedRank || (rank && *rank <= *lstrippedRank)) continue;
                rank = lstrippedRank;
                tokenBegin = candidate;
            }
            if (!found) noLstrippedBefore = end + 1;
        }
        if (!rank) {
            ++position;
            continue;
        }
        const Token& token = tokens_[static_cast<std::size_t>(*rank)];
        if (position > start) sections.push_back(text.substr(start, position - start));
        sections.push_back(text.substr(tokenBegin, token.content.size()));
        position = tokenBegin + token.content.size();
        if (token.rstrip) position = endOfWhiteSpace(text, position);
        start = position;
    }
    if (start < text.size()) sections.push_back(text.substr(start));
    return sections;
}

} // namespace tensyl
