#include "VantorAudio/Recognition/Tokenizer.h"

#include "Platform/Json/Json.h"
#include "Platform/System/Files.h"
#include "Platform/Text/Numbers.h"
#include "Platform/Text/Regex.h"
#include "Platform/Text/WhiteSpace.h"

#include <utility>

namespace vantor {

using platform::Json;

std::optional<TokenPieces> tokenPiecesFromObject(const Json& json) {
    if (!json.object()) return std::nullopt;
    TokenPieces pieces;
    for (const auto& [key, value] : *json.object()) {
        if (!value.string()) return std::nullopt;
        const auto id = platform::numbers::parseInteger(key, /*allowPlus=*/true);
        if (id && std::in_range<int>(*id)) pieces.insert_or_assign(int(*id), *value.string());
    }
    return pieces;
}

std::optional<TokenPieces> tokenPiecesFromArray(const Json& json) {
    if (!json.array()) return std::nullopt;
    TokenPieces pieces;
    for (const Json& value : *json.array()) {
        if (!value.string()) return std::nullopt;
        pieces.emplace(int(pieces.size()), *value.string());
    }
    return pieces;
}

std::optional<TokenPieces> parseTokenPieces(std::string_view content) {
    try {
        const Json json = Json::parse(content, Json::RepeatedKeys::allowed);
        return json.array() ? tokenPiecesFromArray(json) : tokenPiecesFromObject(json);
    } catch (const platform::JsonError&) {
        return std::nullopt; // neither form
    }
}

std::string decodeTokens(std::span<const int> ids, const TokenPieces& pieces) {
    std::string text;
    for (const int id : ids)
        if (const auto piece = pieces.find(id); piece != pieces.end()) text += piece->second;
    text = platform::text::replacing(text, "▁", " ");
    return std::string(platform::text::trimmed(text, platform::text::Space::blanks));
}

std::string withoutTags(std::string_view text) {
    static const platform::Regex tag(R"(<\|[^|]*\|>)");
    return std::string(platform::text::trimmed(tag.replacing(text, ""), platform::text::Space::blanks));
}

Tokenizer::Tokenizer(const platform::Path& vocabPath) {
    auto pieces =
        tokenPiecesFromObject(Json::parse(platform::files::read(vocabPath), Json::RepeatedKeys::allowed));
    if (!pieces)
        throw platform::JsonError(platform::JsonError::Case::wrongType, "",
                                  vocabPath.string() + " is not a JSON object with string values.");
    pieces_ = std::move(*pieces);
}

const std::string* Tokenizer::piece(int id) const {
    const auto found = pieces_.find(id);
    return found == pieces_.end() ? nullptr : &found->second;
}

} // namespace vantor
