#include "VantorAudio/Vocabulary/BpeTokenizer.h"

#include "Platform/Json/Json.h"
#include "Platform/System/Files.h"
#include "Platform/Text/Characters.h"
#include "Platform/Text/Forms.h"
#include "Platform/Text/WhiteSpace.h"
#include "VantorAudio/Recognition/ASRConstants.h"

#include <algorithm>
#include <utility>

namespace vantor {

namespace text = platform::text;
using platform::Json;
using Error = BpeTokenizer::Error;

namespace {

std::optional<int> tokenId(const Json* json) {
    const auto id = json ? json->wholeNumber() : std::nullopt;
    return id && std::in_range<int>(*id) ? std::optional(int(*id)) : std::nullopt;
}

Error missing(const std::string& field) {
    return {Error::Case::missingField, "Missing required field: " + field};
}

std::unordered_map<std::string, int> readVocabulary(const Json* json) {
    if (!json || !json->object()) throw missing("model.vocab");
    std::unordered_map<std::string, int> vocabulary;
    for (const auto& [piece, value] : *json->object()) {
        const auto id = tokenId(&value);
        if (!id) throw missing("model.vocab");
        vocabulary.emplace(piece, *id);
    }
    return vocabulary;
}

PairRanks readMerges(const Json* json) {
    if (!json || !json->array()) throw missing("model.merges");
    PairRanks ranks;
    for (const Json& merge : *json->array()) {
        if (!merge.string()) throw missing("model.merges");
        std::vector<std::string_view> pair = text::split(*merge.string(), " ");
        std::erase(pair, "");
        if (pair.size() == 2) ranks.emplace(text::joined(pair, " "), int(ranks.size()));
    }
    return ranks;
}

} // namespace

BpeTokenizer BpeTokenizer::load(const platform::Path& folder) {
    const platform::Path file = folder / "tokenizer.json";
    const auto content = platform::files::readIfPresent(file);
    if (!content) throw Error(Error::Case::fileNotFound, "tokenizer.json not found at " + file.string());
    const Json json = Json::parse(*content, Json::RepeatedKeys::allowed);
    if (!json.object()) throw Error(Error::Case::invalidJSON, "Invalid JSON: Root is not a dictionary");
    const Json* model = json.find("model");
    if (!model || !model->object()) throw missing("model");
    const Json* type = model->find("type");
    if (!type || !type->string()) throw missing("model.type");
    if (*type->string() != "BPE")
        throw Error(Error::Case::unsupportedTokenizerType,
                    "Unsupported tokenizer type: " + *type->string() + ". Only 'BPE' is supported.");

    BpeTokenizer tokenizer;
    tokenizer.vocab_ = readVocabulary(model->find("vocab"));
    tokenizer.ranks_ = readMerges(model->find("merges"));
    if (const Json* added = json.find("added_tokens"); added && added->array())
        for (const Json& token : *added->array()) {
            const Json* piece = token.find("content");
            const auto id = tokenId(token.find("id"));
            if (piece && piece->string() && id) tokenizer.vocab_.insert_or_assign(*piece->string(), *id);
        }
    return tokenizer;
}

std::vector<std::string> BpeTokenizer::pieces(std::string_view source, bool prependWordBoundary) const {
    if (source.empty()) return {};
    constexpr std::string_view boundary = ASRConstants::sentencePieceWordBoundary;
    const std::string letters = (prependWordBoundary ? std::string(boundary) : "") +
                                text::replacing(text::nfkc(text::lowercased(source)), " ", boundary);
    const std::vector<std::string_view> merged = mergePairs(text::characters(letters), ranks_);
    return {merged.begin(), merged.end()};
}

std::vector<int> BpeTokenizer::encode(std::string_view source, bool prependWordBoundary) const {
    std::vector<int> ids;
    for (const std::string& piece : pieces(source, prependWordBoundary)) ids.push_back(idOf(piece));
    return ids;
}

bool BpeTokenizer::canEncode(std::string_view source) const {
    return std::ranges::all_of(pieces(source, true),
                               [&](const std::string& piece) { return vocab_.contains(piece); });
}

/// Returns the id of a piece. For an unknown piece, returns that of the "unknown" token, or 0 if there is
/// none.
int BpeTokenizer::idOf(const std::string& piece) const {
    auto found = vocab_.find(piece);
    if (found == vocab_.end()) found = vocab_.find(std::string(ASRConstants::sentencePieceUnknownToken));
    return found == vocab_.end() ? 0 : found->second;
}

} // namespace vantor
