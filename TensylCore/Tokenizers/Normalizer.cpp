#include "TensylCore/Tokenizers/Normalizer.h"

#include "Platform/Text/Characters.h"
#include "Platform/Text/CodePoints.h"
#include "Platform/Text/Forms.h"
#include "Platform/Text/Utf8.h"
#include "TensylCore/Tokenizers/ChineseCharacters.h"
#include "TensylCore/Tokenizers/Config.h"
#include "TensylCore/Tokenizers/StringReplacePattern.h"
#include "TensylCore/Tokenizers/Tokenizer.h"

#include <vector>

namespace tensyl {

namespace {

/// A normalizer without settings.
class FunctionNormalizer : public Normalizer {
public:
    using Function = std::string (*)(std::string_view);
    explicit FunctionNormalizer(Function function) : function_(function) {}
    std::string normalize(std::string_view text) const override { return function_(text); }

private:
    Function function_;
};

/// Applies several normalizers, one after the other.
class NormalizerSequence : public Normalizer {
public:
    explicit NormalizerSequence(const Config& config) {
        const Config::Array* members = config["normalizers"].array();
        if (!members)
            throw TokenizerError(TokenizerError::Case::unusableConfig, "No normalizers in Sequence");
        for (const Config& member : *members)
            if (auto normalizer = NormalizerFactory::fromConfig(member))
                normalizers_.push_back(std::move(normalizer));
    }
    std::string normalize(std::string_view text) const override {
        std::string result(text);
        for (const auto& normalizer : normalizers_) result = normalizer->normalize(result);
        return result;
    }

private:
    std::vector<std::unique_ptr<Normalizer>> normalizers_;
};

class PrependNormalizer : public Normalizer {
public:
    explicit PrependNormalizer(const Config& config) : prepend_(config["prepend"].string().value_or("")) {}
    std::string normalize(std::string_view text) const override { return prepend_ + std::string(text); }

private:
    std::string prepend_;
};

class ReplaceNormalizer : public Normalizer {
public:
    explicit ReplaceNormalizer(const Config& config) : pattern_(StringReplacePattern::from(config)) {}
    std::string normalize(std::string_view text) const override {
        return pattern_ ? pattern_->applied(text) : std::string(text);
    }

private:
    std::optional<StringReplacePattern> pattern_;
};

class BertNormalizer : public Normalizer {
public:
    explicit BertNormalizer(const Config& config)
        : shouldCleanText_(config["cleanText"].boolean().value_or(true)),
          shouldHandleChineseChars_(config["handleChineseChars"].boolean().value_or(true)),
          shouldLowercase_(config["lowercase"].boolean().value_or(true)),
          shouldStripAccents_(config["stripAccents"].boolean().value_or(shouldLowercase_)) {}

    std::string normalize(std::string_view text) const override {
        std::string result(text);
        if (shouldCleanText_) result = cleanText(result);
        if (shouldHandleChineseChars_) result = spacingOutChineseCharacters(result);
        if (shouldStripAccents_) result = stripAccents(result);
        if (shouldLowercase_) result = platform::text::lowercased(result);
        return result;
    }

private:
    /// Turns tabs and line breaks into spaces, and removes other control characters.
    static std::string cleanText(std::string_view text) {
        using platform::codepoints::Category;
        std::string result;
        for (std::string_view character : platform::text::characters(text)) {
            const char32_t first = platform::utf8::first(character);
            if (first == '\t' || first == '\n' || first == '\r') {
                result += ' ';
                continue;
            }
            switch (platform::codepoints::category(first)) {
            case Category::control:
            case Category::format:
            case Category::surrogate:
            case Category::privateUse:
            case Category::unassigned:
                break;
            default:
                if (first != platform::utf8::replacement) result += character;
            }
        }
        return result;
    }

    static std::string stripAccents(std::string_view text) {
        std::string result;
        for (char32_t codePoint : platform::utf8::codePoints(platform::text::nfd(text)))
            // U+0300 to U+036F are combining accents.
            if (codePoint < 0x300 || codePoint > 0x36F) platform::utf8::append(result, codePoint);
        return result;
    }

    bool shouldCleanText_, shouldHandleChineseChars_, shouldLowercase_, shouldStripAccents_;
};

/// Removes some control characters, turns unusual spaces and a few other characters into ordinary spaces, and
/// applies the Unicode form NFKC. These are the rules of the character map that a "Precompiled" stage usually
/// contains. The map itself isn't read.
std::string normalizePrecompiled(std::string_view text) {
    constexpr char32_t fullwidthTilde = 0xFF5E;
    std::string result, pending;
    for (char32_t c : platform::utf8::codePoints(text)) {
        const bool removed = (c >= 0x1 && c <= 0x8) || c == 0xB || (c >= 0xE && c <= 0x1F) || c == 0x7F ||
                             c == 0x8F || c == 0x9F;
        const bool blank = c == 0x9 || c == 0xA || c == 0xC || c == 0xD || c == 0x1680 ||
                           (c >= 0x200B && c <= 0x200F) || c == 0x2028 || c == 0x2029 || c == 0x2581 ||
                           c == 0xFEFF || c == platform::utf8::replacement;
        if (removed) continue;
        if (c == fullwidthTilde) {
            // This character is kept. NFKC would turn it into an ordinary tilde.
            result += platform::text::nfkc(std::exchange(pending, {}));
            platform::utf8::append(result, c);
        } else {
            platform::utf8::append(pending, blank ? U' ' : c);
        }
    }
    return result + platform::text::nfkc(pending);
}

class StripNormalizer : public Normalizer {
public:
    explicit StripNormalizer(const Config& config)
        : leftStrip_(config["stripLeft"].boolean().value_or(true)),
          rightStrip_(config["stripRight"].boolean().value_or(true)) {}

    std::string normalize(std::string_view text) const override {
        const auto isSpace = [](std::string_view character) {
            return platform::codepoints::isWhiteSpace(platform::utf8::first(character));
        };
        const auto characters = platform::text::characters(text);
        std::size_t begin = 0, end = characters.size();
        if (leftStrip_)
            while (begin < end && isSpace(characters[begin])) ++begin;
        if (rightStrip_)
            while (end > begin && isSpace(characters[end - 1])) --end;
        std::string result;
        for (std::size_t i = begin; i < end; ++i) result += characters[i];
        return result;
    }

private:
    bool leftStrip_, rightStrip_;
};

} // namespace

std::unique_ptr<Normalizer> NormalizerFactory::fromConfig(const Config& config) {
    const auto type = config["type"].string();
    if (!type) return nullptr;
    if (type == "Sequence") return std::make_unique<NormalizerSequence>(config);
    if (type == "Prepend") return std::make_unique<PrependNormalizer>(config);
    if (type == "Replace") return std::make_unique<ReplaceNormalizer>(config);
    if (type == "Lowercase") return std::make_unique<FunctionNormalizer>(platform::text::lowercased);
    if (type == "NFD") return std::make_unique<FunctionNormalizer>(platform::text::nfd);
    if (type == "NFC") return std::make_unique<FunctionNormalizer>(platform::text::nfc);
    if (type == "NFKD") return std::make_unique<FunctionNormalizer>(platform::text::nfkd);
    if (type == "NFKC") return std::make_unique<FunctionNormalizer>(platform::text::nfkc);
    if (type == "Bert" || type == "BertNormalizer") return std::make_unique<BertNormalizer>(config);
    if (type == "Precompiled") return std::make_unique<FunctionNormalizer>(normalizePrecompiled);
    // Despite its name, this strips no accents: models that use it expect their text in NFKC.
    if (type == "StripAccents") return std::make_unique<FunctionNormalizer>(platform::text::nfkc);
    if (type == "Strip") return std::make_unique<StripNormalizer>(config);
    throw TokenizerError(TokenizerError::Case::unusableConfig, "Unsupported Normalizer type: " + *type);
}

} // namespace tensyl
