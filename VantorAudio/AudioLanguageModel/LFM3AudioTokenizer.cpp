#include "VantorAudio/AudioLanguageModel/LFM3AudioTokenizer.h"

#include "Platform/Json/Json.h"
#include "Platform/System/Files.h"
#include "Platform/Text/ByteAlphabet.h"
#include "Platform/Text/Characters.h"
#include "Platform/Text/Utf8.h"
#include "VantorAudio/AudioLanguageModel/LFM3AudioError.h"

#include <algorithm>
#include <optional>
#include <utility>

namespace vantor {

namespace {

using platform::Json;
namespace utf8 = platform::utf8;

constexpr std::size_t maxCachedPieces = 50'000; ///< so that the cache can't grow for ever
/// Matches words, numbers of up to 3 digits, punctuation and white space, one at a time.
constexpr auto defaultPattern =
    R"((?i:'s|'t|'re|'ve|'m|'ll|'d)|[^\r\n\p{L}\p{N}]?\p{L}+|\p{N}{1,3}| ?[^\s\p{L}\p{N}]+[\r\n]*|\s*[\r\n]+|\s+(?!\S)|\s+)";

/// Returns a token id, or nothing if the value is missing or isn't a whole number of 32 bits.
std::optional<std::int32_t> idOf(const Json* json) {
    const auto number = json ? json->wholeNumber() : std::nullopt;
    return number && std::in_range<std::int32_t>(*number) ? std::optional(std::int32_t(*number))
                                                          : std::nullopt;
}

/// Returns the pairs of symbols that byte-pair encoding merges, ranked by their order in the file. Pairs are
/// written as texts ("left right") or as arrays (["left", "right"]). Returns none if the file mixes the two.
PairRanks readRanks(const Json::Array& merges) {
    PairRanks ranks;
    const auto isText = [](const Json& json) { return json.string() != nullptr; };
    const auto isArrayOfTexts = [&](const Json& json) {
        return json.array() && std::all_of(json.array()->begin(), json.array()->end(), isText);
    };
    const bool areTexts = std::all_of(merges.begin(), merges.end(), isText);
    if (!areTexts && !std::all_of(merges.begin(), merges.end(), isArrayOfTexts)) return ranks;
    for (int rank = 0; const Json& merge : merges) {
        if (areTexts)
            ranks[*merge.string()] = rank;
        else if (const Json::Array& pair = *merge.array(); pair.size() == 2) // otherwise it is no pair
            ranks[*pair[0].string() + " " + *pair[1].string()] = rank;
        ++rank;
    }
    return ranks;
}

/// Returns the regular expression that splits a text into words, or the default one if the file has none.
std::string readPattern(const Json& json) {
    std::string pattern = defaultPattern;
    const Json* outer = json.find("pre_tokenizer");
    const Json* steps = outer ? outer->find("pretokenizers") : nullptr;
    if (!steps || !steps->array()) return pattern;
    for (const Json& step : *steps->array()) {
        const Json *type = step.find("type"), *stepPattern = step.find("pattern");
        const Json* regex = stepPattern ? stepPattern->find("Regex") : nullptr;
        if (type && *type == Json("Split") && regex && regex->string()) pattern = *regex->string();
    }
    return pattern;
}

} // namespace

LFM3AudioTokenizer::LFM3AudioTokenizer(const platform::Path& file) : regex_(defaultPattern) {
    const Json json = Json::parse(platform::files::read(file));
    const auto invalid = [&] {
        return LFM3AudioError::invalidModel(file.filename().string() + " is not a BPE tokenizer.json");
    };
    const Json* model = json.find("model");
    const Json* vocab = model ? model->find("vocab") : nullptr;
    if (!vocab || !vocab->object()) throw invalid();
    for (const auto& [text, number] : *vocab->object()) {
        const auto id = idOf(&number);
        if (!id) throw invalid();
        vocab_[text] = *id;
        tokens_[*id] = {text};
    }
    if (const Json* merges = model->find("merges"); merges && merges->array())
        ranks_ = readRanks(*merges->array());
    if (const Json* ignore = model->find("ignore_merges"); ignore && ignore->boolean())
        ignoreMerges_ = *ignore->boolean();

    if (const Json* added = json.find("added_tokens"); added && added->array())
        for (const Json& token : *added->array()) {
            const Json *content = token.find("content"), *special = token.find("special");
            const auto id = idOf(token.find("id"));
            if (!content || !content->string() || content->string()->empty() || !id) continue;
            added_.push_back({*content->string(), *id});
            vocab_[*content->string()] = *id;
            tokens_[*id] = {
                .text = *content->string(), .isAdded = true, .isSpecial = special && *special == Json(true)};
        }
    std::stable_sort(added_.begin(), added_.end(), [](const AddedToken& a, const AddedToken& b) {
        return platform::text::characterCount(a.content) > platform::text::characterCount(b.content);
    });
    regex_ = platform::Regex(readPattern(json));
}

std::vector<std::int32_t> LFM3AudioTokenizer::encode(std::string_view text) {
    std::vector<std::int32_t> ids;
    while (!text.empty()) {
        // Finds the next added token. If several begin at the same position, takes the longest: `added_`
        // begins with the longest ones.
        std::size_t position = text.npos;
        const AddedToken* next = nullptr;
        for (const AddedToken& token : added_)
            if (const std::size_t found = text.find(token.content); found < position) {
                position = found;
                next = &token;
            }
        encodeOrdinary(text.substr(0, position), ids);
        if (!next) break;
        ids.push_back(next->id);
        text.remove_prefix(position + next->content.size());
    }
    return ids;
}

void LFM3AudioTokenizer::encodeOrdinary(std::string_view text, std::vector<std::int32_t>& ids) {
    for (const auto& match : regex_.all(text)) {
        const std::string piece(match.range.in(text));
        if (const auto cached = cache_.find(piece); cached != cache_.end()) {
            ids.insert(ids.end(), cached->second.begin(), cached->second.end());
            continue;
        }
        std::string word;
        for (const char byte : piece) word += platform::text::byteEncoder(static_cast<unsigned char>(byte));
        // With `ignoreMerges_`, a word that is a token itself needs no byte-pair encoding.
        const auto wholeWord = ignoreMerges_ ? vocab_.find(word) : vocab_.end();
        const std::vector<std::int32_t> pieceIds =
            wholeWord != vocab_.end() ? std::vector{wholeWord->second} : bpe(word);
        ids.insert(ids.end(), pieceIds.begin(), pieceIds.end());
        if (cache_.size() < maxCachedPieces) cache_.emplace(piece, pieceIds);
    }
}

std::vector<std::int32_t> LFM3AudioTokenizer::bpe(std::string_view word) const {
    std::vector<std::string_view> symbols; // adjacent parts of `word`, as `mergePairs` needs
    for (std::size_t position = 0; position < word.size();) {
        const std::size_t start = position;
        utf8::next(word, position);
        symbols.push_back(word.substr(start, position - start));
    }
    std::vector<std::int32_t> ids;
    for (const std::string_view symbol : mergePairs(std::move(symbols), ranks_)) {
        const auto id = vocab_.find(std::string(symbol));
        ids.push_back(id == vocab_.end() ? 0 : id->second); // 0 stands for an unknown symbol
    }
    return ids;
}

std::string LFM3AudioTokenizer::decode(std::span<const std::int32_t> ids, bool skipSpecial) const {
    std::string bytes;
    for (const std::int32_t id : ids) {
        const auto token = tokens_.find(id);
        if (token == tokens_.end() || (skipSpecial && token->second.isSpecial)) continue;
        const std::string& text = token->second.text;
        if (token->second.isAdded) {
            bytes += text;
            continue;
        }
        // Each character of an ordinary token stands for a byte. A letter's bytes may be in several tokens.
        for (std::size_t position = 0; position < text.size();)
            if (const auto byte = platform::text::byteDecoder(utf8::next(text, position)))
                bytes += char(*byte);
    }
    return utf8::repaired(bytes);
}

} // namespace vantor
