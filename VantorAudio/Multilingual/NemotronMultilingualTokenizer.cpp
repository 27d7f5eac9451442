#include "VantorAudio/Multilingual/NemotronMultilingualTokenizer.h"

#include <algorithm>
#include <vector>

namespace vantor {

NemotronMultilingualDecoded NemotronMultilingualTokenizer::decode(std::span<const int> ids) const {
    NemotronMultilingualDecoded decoded;
    std::vector<int> words;
    words.reserve(ids.size());
    for (const int id : ids) {
        if (!isTag(id))
            words.push_back(id);
        else if (!decoded.detectedLanguage)
            decoded.detectedLanguage = language(id);
    }
    decoded.text = base_.decode(words);
    const auto areBothSpaces = [](char a, char b) { return a == ' ' && b == ' '; };
    decoded.text.erase(std::ranges::unique(decoded.text, areBothSpaces).begin(), decoded.text.end());
    return decoded;
}

std::optional<std::string> NemotronMultilingualTokenizer::language(int id) const {
    const std::string* piece = isTag(id) ? rawToken(id) : nullptr;
    return piece ? std::optional(stripAngleBrackets(*piece)) : std::nullopt;
}

std::optional<int> NemotronMultilingualTokenizer::langTagTokenId(std::string_view language) const {
    const std::string tag = "<" + std::string(language) + ">";
    for (const int id : langTagTokenIds_)
        if (const std::string* piece = rawToken(id); piece && *piece == tag) return id;
    return std::nullopt;
}

std::string NemotronMultilingualTokenizer::stripAngleBrackets(std::string_view text) {
    if (text.size() >= 2 && text.front() == '<' && text.back() == '>') text = text.substr(1, text.size() - 2);
    return std::string(text);
}

} // namespace vantor
