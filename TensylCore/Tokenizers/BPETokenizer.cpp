#include "TensylCore/Tokenizers/BPETokenizer.h"

#include "Platform/Text/WhiteSpace.h"

#include <fmt/format.h>

#include <queue>

namespace tensyl {

BPETokenizer::BPETokenizer(const Config& tokenizerConfig, const Config& tokenizerData,
                           const TokenIds& addedTokens) {
    const Config& model = tokenizerData["model"];
    const auto merges = mergesFromConfig(model["merges"]);
    if (!merges) throw TokenizerError(TokenizerError::Case::unusableConfig, "BPETokenizer requires merges");
    const Config::Dictionary* vocabulary = model["vocab"].dictionary();
    if (!vocabulary) throw TokenizerError(TokenizerError::Case::missingVocab);

    const auto numberOf = [&](const std::string& symbol) {
        const auto nextNumber = static_cast<int>(symbolNumbers_.size()); // used if the symbol is new
        return symbolNumbers_.try_emplace(symbol, nextNumber).first->second;
    };
    merges_.reserve(merges->size());
    for (std::size_t rank = 0; rank < merges->size(); ++rank) {
        const auto& parts = (*merges)[rank];
        if (parts.size() < 2) continue;
        const BytePair pair{numberOf(parts[0]), numberOf(parts[1])};
        merges_.insert_or_assign(pair, Merge{static_cast<int>(rank), numberOf(parts[0] + parts[1])});
    }

    tokensToIds_.reserve(vocabulary->size() + addedTokens.size());
    for (const auto& [token, value] : *vocabulary)
        if (auto id = tokenId(value)) tokensToIds_.emplace(token.string(), *id);
    for (const auto& [token, id] : addedTokens) tokensToIds_.insert_or_assign(token, id);
    idsToTokens_ = Utils::invert(tokensToIds_);

    // The special tokens. BOS begins a sequence of tokens, and EOS ends it.
    unknown_ = withId(tokensToIds_, TokenizerModel::unknownToken(tokenizerConfig));
    eos_ = withId(tokensToIds_, addedTokenAsString(tokenizerConfig["eosToken"]));
    bos_ = withId(tokensToIds_, addedTokenAsString(tokenizerConfig["bosToken"]));
    fuseUnknownTokens_ = tokenizerConfig["fuseUnk"].boolean().value_or(false);
}

std::optional<std::vector<std::vector<std::string>>> BPETokenizer::mergesFromConfig(const Config& merges) {
    const Config::Array* list = merges.array();
    if (!list) return std::nullopt;
    std::vector<std::vector<std::string>> result;
    result.reserve(list->size());
    for (const Config& merge : *list) {
        // A merge is written as "a b" or as ["a", "b"]. `get` returns the strings in an array.
        if (auto text = merge.string()) {
            const auto parts = platform::text::split(*text, " ");
            result.emplace_back(parts.begin(), parts.end());
        } else if (auto parts = merge.get()) {
            result.push_back(std::move(*parts));
        }
    }
    return result;
}

namespace {

/// Splits at spaces and drops them. Usually there are none, because the pre-tokenizer has replaced them. A
/// space with a combining accent is kept, like any other character.
std::vector<std::string_view> splitAtSpaces(std::string_view symbol) {
    if (symbol.find(' ') == symbol.npos) return {symbol};
    std::vector<std::string_view> parts;
    bool isAfterSpace = true;
    for (const std::string_view character : platform::text::characters(symbol)) {
        const bool isSpace = character == " ";
        if (!isSpace && isAfterSpace)
            parts.push_back(character);
        else if (!isSpace)
            parts.back() = {parts.back().data(), parts.back().size() + character.size()};
        isAfterSpace = isSpace;
    }
    return parts;
}

} // namespace

std::optional<int> BPETokenizer::convertTokenToId(std::string_view token) const {
    const auto id = valueIn(tokensToIds_, token);
    return id ? id : unknownTokenId();
}

std::optional<std::string> BPETokenizer::convertIdToToken(int id) const { return valueIn(idsToTokens_, id); }

const BPETokenizer::Merge* BPETokenizer::mergeOf(int a, int b) const {
    const auto found = merges_.find(BytePair{a, b});
    return found == merges_.end() ? nullptr : &found->second;
}

std::vector<std::string_view> BPETokenizer::mergedSymbols(std::string_view token) const {
    std::vector<std::string_view> texts = platform::text::characters(token);
    if (texts.size() < 2) return texts;

    // A linked list in an array: a merge extends the left symbol and removes the right one.
    struct Symbol {
        int number;
        int previous, next; ///< positions of the neighbours, or `none`
    };
    constexpr int none = -1;
    const int count = static_cast<int>(texts.size());
    std::vector<Symbol> word;
    word.reserve(texts.size());
    for (int i = 0; i < count; ++i) {
        const int number = valueIn(symbolNumbers_, texts[i]).value_or(none);
        word.push_back({number, i - 1, i + 1 < count ? i + 1 : none});
    }
    auto mergeAt = [&](int left) -> const Merge* {
        const Symbol& symbol = word[left];
        return symbol.next == none ? nullptr : mergeOf(symbol.number, word[symbol.next].number);
    };

    using Candidate = std::pair<int, int>; // rank, left symbol
    std::priority_queue<Candidate, std::vector<Candidate>, std::greater<>> candidates;
    auto consider = [&](int left) {
        if (const Merge* merge = mergeAt(left)) candidates.emplace(merge->rank, left);
    };
    for (int i = 0; i < count; ++i) consider(i);

    // All pairs of the same rank merge before the new pairs that result from them are considered.
    std::vector<int> changed;
    while (!candidates.empty()) {
        const int rank = candidates.top().first;
        changed.clear();
        while (!candidates.empty() && candidates.top().first == rank) {
            const int left = candidates.top().second;
            candidates.pop();
            const Merge* merge = mergeAt(left);
            // An earlier merge may have changed this pair.
            if (!merge || merge->rank != rank) continue;
            Symbol& symbol = word[left];
            Symbol& right = word[symbol.next];
            // The left symbol takes over the text of the right one, which is removed from the list.
            auto& text = texts[left];
            auto& rightText = texts[symbol.next];
            text = {text.data(), text.size() + rightText.size()};
            rightText = {};
            symbol.number = merge->mergedNumber;
            symbol.next = right.next;
            if (right.next != none) word[right.next].previous = left;
            right.next = none;
            if (symbol.previous != none) changed.push_back(symbol.previous);
            changed.push_back(left);
        }
        for (int left : changed) consider(left);
    }
    std::erase(texts, std::string_view());
    return texts;
}

std::string BPETokenizer::bpe(std::string_view token) const {
    return platform::text::joined(mergedSymbols(token), " ");
}

std::vector<std::string> BPETokenizer::tokenize(std::string_view text) const {
    std::vector<std::string> tokens;
    for (std::string_view symbol : mergedSymbols(text)) {
        for (std::string_view piece : splitAtSpaces(symbol)) {
            const auto id = valueIn(tokensToIds_, piece);
            if (id && id != unknownTokenId()) {
                tokens.emplace_back(piece);
            } else {
                const auto bytes = hexaEncode(piece);
                tokens.insert(tokens.end(), bytes.begin(), bytes.end());
            }
        }
    }
    return tokens;
}

std::vector<std::string> BPETokenizer::hexaEncode(std::string_view text) {
    std::vector<std::string> tokens;
    for (char byte : text) tokens.push_back(fmt::format("<0x{:02X}>", static_cast<unsigned char>(byte)));
    return tokens;
}

} // namespace tensyl
