#include "TensylCore/Tokenizers/Decoder.h"

#include "Platform/Text/ByteAlphabet.h"
#include "Platform/Text/Characters.h"
#include "Platform/Text/Utf8.h"
#include "Platform/Text/WhiteSpace.h"
#include "TensylCore/Runtime/Text.h"
#include "TensylCore/Tokenizers/Config.h"
#include "TensylCore/Tokenizers/StringReplacePattern.h"
#include "TensylCore/Tokenizers/Tokenizer.h"

#include <algorithm>
#include <charconv>
#include <limits>

namespace tensyl {

namespace {

using Tokens = std::vector<std::string>;

/// Collects bytes. A character may have several, so they become text only when something else follows.
class PendingBytes {
public:
    void add(char byte) { bytes_ += byte; }
    void add(std::string_view bytes) { bytes_ += bytes; }
    void flush(Tokens& pieces) {
        if (!bytes_.empty()) pieces.push_back(platform::utf8::repaired(std::exchange(bytes_, {})));
    }

private:
    std::string bytes_;
};

/// Applies several decoders, one after the other.
class DecoderSequence : public Decoder {
public:
    explicit DecoderSequence(const Config& config) {
        const Config::Array* members = config["decoders"].array();
        if (!members) throw TokenizerError(TokenizerError::Case::unusableConfig, "No decoders in Sequence");
        for (const Config& member : *members)
            if (auto decoder = DecoderFactory::fromConfig(member)) decoders_.push_back(std::move(decoder));
    }
    Tokens decode(const Tokens& tokens) const override {
        Tokens pieces = tokens;
        for (const auto& decoder : decoders_) pieces = decoder->decode(pieces);
        return pieces;
    }

private:
    std::vector<std::unique_ptr<Decoder>> decoders_;
};

/// Joins pieces of words, such as "token" and "##s". The setting "cleanup" also removes spaces before
/// punctuation marks and endings such as "n't", and turns "do not" into "don't".
class WordPieceDecoder : public Decoder {
public:
    explicit WordPieceDecoder(const Config& config)
        : cleanup_(config["cleanup"].boolean().value_or(false)),
          spaceBeforeMark_(R"(\s(\.|\?|\!|\,|'\s|n't|'m|'s|'ve|'re))") {
        const auto prefix = config["prefix"].string();
        if (!prefix)
            throw TokenizerError(TokenizerError::Case::unusableConfig,
                                 "Missing `prefix` configuration for WordPieceDecoder.");
        prefix_ = *prefix;
    }
    Tokens decode(const Tokens& tokens) const override {
        Tokens pieces;
        for (const auto& token : tokens) {
            std::string piece = token;
            if (!pieces.empty())
                piece = token.starts_with(prefix_) ? token.substr(prefix_.size()) : " " + token;
            pieces.push_back(cleanup_ ? cleaned(piece) : std::move(piece));
        }
        return pieces;
    }

private:
    std::string cleaned(const std::string& piece) const {
        const std::string withoutSpaces = spaceBeforeMark_.replacing(piece, "$1"); // keeps only the mark
        // Odd, but the format of tokenizer.json requires it.
        return platform::text::replacing(withoutSpaces, " do not", " don't");
    }

    std::string prefix_;
    bool cleanup_;
    platform::Regex spaceBeforeMark_;
};

/// Decodes text in the byte alphabet, in which each byte is written as a printable character.
class ByteLevelDecoder : public Decoder {
public:
    explicit ByteLevelDecoder(std::unordered_set<std::string> addedTokens)
        : addedTokens_(std::move(addedTokens)) {}

    Tokens decode(const Tokens& tokens) const override {
        Tokens pieces;
        PendingBytes pending;
        for (const auto& token : tokens) {
            if (addedTokens_.contains(token)) {
                pending.flush(pieces);
                pieces.push_back(token);
                continue;
            }
            for (std::size_t position = 0; position < token.size();) {
                const std::size_t begin = position;
                // A character that doesn't stand for a byte stays as it is.
                if (auto byte = platform::text::byteDecoder(platform::utf8::next(token, position)))
                    pending.add(static_cast<char>(*byte));
                else
                    pending.add(std::string_view(token).substr(begin, position - begin));
            }
        }
        pending.flush(pieces);
        return pieces;
    }

private:
    std::unordered_set<std::string> addedTokens_;
};

class ReplaceDecoder : public Decoder {
public:
    explicit ReplaceDecoder(const Config& config) : pattern_(StringReplacePattern::from(config)) {}
    Tokens decode(const Tokens& tokens) const override {
        if (!pattern_) return tokens;
        Tokens pieces;
        for (const auto& token : tokens) pieces.push_back(pattern_->applied(token));
        return pieces;
    }

private:
    std::optional<StringReplacePattern> pattern_;
};

/// Turns tokens for single bytes, "<0x00>" to "<0xFF>", back into text.
class ByteFallbackDecoder : public Decoder {
public:
    Tokens decode(const Tokens& tokens) const override {
        Tokens pieces;
        PendingBytes pending;
        for (const auto& token : tokens) {
            if (auto byte = byteOf(token)) {
                pending.add(static_cast<char>(*byte));
            } else {
                pending.flush(pieces);
                pieces.push_back(token);
            }
        }
        pending.flush(pieces);
        return pieces;
    }

private:
    static std::optional<unsigned char> byteOf(std::string_view token) {
        if (token.size() != 6 || !token.starts_with("<0x") || !token.ends_with('>')) return std::nullopt;
        unsigned char byte = 0;
        const char* end = token.data() + 5;
        const auto [rest, error] = std::from_chars(token.data() + 3, end, byte, 16);
        if (error != std::errc() || rest != end) return std::nullopt;
        return byte;
    }
};

/// Joins all tokens to a single text.
class FuseDecoder : public Decoder {
public:
    Tokens decode(const Tokens& tokens) const override { return {platform::text::joined(tokens, "")}; }
};

/// Removes a certain character from the start and end of each token, up to a given number of times.
class StripDecoder : public Decoder {
public:
    explicit StripDecoder(const Config& config) {
        const auto content = config["content"].string();
        if (!content) throwUnreadable("content");
        character_ = *content;
        maxAtStart_ = readLimit(config, "start");
        maxAtEnd_ = readLimit(config, "stop");
    }
    Tokens decode(const Tokens& tokens) const override {
        Tokens pieces;
        for (const auto& token : tokens)
            pieces.emplace_back(
                trimmingFromEnd(trimmingFromStart(token, character_, maxAtStart_), character_, maxAtEnd_));
        return pieces;
    }

private:
    [[noreturn]] static void throwUnreadable(const std::string& key) {
        throw TokenizerError(TokenizerError::Case::unusableConfig,
                             "Incorrect StripDecoder configuration: can't parse `" + key + "`.");
    }

    static int readLimit(const Config& config, const char* key) {
        const auto limit = config[key].integer();
        if (!limit) throwUnreadable(key);
        return static_cast<int>(std::clamp<std::int64_t>(*limit, 0, std::numeric_limits<int>::max()));
    }

    std::string character_;
    int maxAtStart_ = 0, maxAtEnd_ = 0; ///< how often the character is removed at most
};

/// Restores the spaces. In the tokens, they are replaced by the configured character, which is usually "▁".
/// If none is configured, it is an ordinary underscore.
class MetaspaceDecoder : public Decoder {
public:
    explicit MetaspaceDecoder(const Config& config)
        : addPrefixSpace_(config["addPrefixSpace"].boolean().value_or(false)),
          replacement_(config["replacement"].string().value_or("_")) {}
    Tokens decode(const Tokens& tokens) const override {
        Tokens pieces;
        for (const auto& token : tokens)
            pieces.push_back(platform::text::replacingEquivalent(token, replacement_, " "));
        // The pre-tokenizer has added this space.
        if (addPrefixSpace_ && !pieces.empty() && pieces.front().starts_with(' ')) pieces.front().erase(0, 1);
        return pieces;
    }

private:
    bool addPrefixSpace_;
    std::string replacement_;
};

} // namespace

std::unique_ptr<Decoder> DecoderFactory::fromConfig(const Config& config,
                                                    std::unordered_set<std::string> addedTokens) {
    const auto type = config["type"].string();
    if (!type) return nullptr;
    if (type == "Sequence") return std::make_unique<DecoderSequence>(config);
    if (type == "WordPiece") return std::make_unique<WordPieceDecoder>(config);
    if (type == "ByteLevel") return std::make_unique<ByteLevelDecoder>(std::move(addedTokens));
    if (type == "Replace") return std::make_unique<ReplaceDecoder>(config);
    if (type == "ByteFallback") return std::make_unique<ByteFallbackDecoder>();
    if (type == "Fuse") return std::make_unique<FuseDecoder>();
    if (type == "Strip") return std::make_unique<StripDecoder>(config);
    if (type == "Metaspace") return std::make_unique<MetaspaceDecoder>(config);
    throw TokenizerError(TokenizerError::Case::unusableConfig, "Unsupported Decoder type: " + *type);
}

} // namespace tensyl
