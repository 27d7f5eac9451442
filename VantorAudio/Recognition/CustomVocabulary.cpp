#include "VantorAudio/Recognition/CustomVocabulary.h"

#include "Platform/Json/Json.h"
#include "Platform/System/Files.h"
#include "Platform/Text/Characters.h"
#include "Platform/Text/CodePoints.h"
#include "Platform/Text/Forms.h"
#include "Platform/Text/Utf8.h"
#include "Platform/Text/WhiteSpace.h"
#include "VantorAudio/Foundation/AppLogger.h"

#include <fmt/format.h>

#include <algorithm>
#include <cerrno>
#include <utility>

namespace vantor {

namespace codepoints = platform::codepoints;
namespace text = platform::text;
using platform::Json;
using platform::JsonRecord;
using platform::Path;

namespace {

/// Returns the value, limited to the range from 0 to 1. NaN counts as 0.
float clampToUnit(float value) { return value > 0 ? std::min(value, 1.0f) : 0; }

bool isControl(char32_t codePoint) {
    const auto category = codepoints::category(codePoint);
    return category == codepoints::Category::control || category == codepoints::Category::format;
}

bool isUsualInTerms(char32_t codePoint) {
    return codepoints::isLetter(codePoint) || codepoints::isMark(codePoint) ||
           codepoints::isWhiteSpace(codePoint) || codePoint == '-' || codePoint == '\'';
}

struct SanitizedTerm {
    std::string text;
    std::vector<std::string> warnings;
};

/// Removes tabs and line breaks, but no other control characters. The warnings tell what may keep the term
/// from being recognised.
SanitizedTerm sanitizeVocabularyTerm(std::string_view term) {
    std::u32string letters = platform::utf8::codePoints(term);
    std::vector<std::string> warnings;
    if (std::ranges::any_of(letters, isControl)) {
        warnings.emplace_back("contains control characters");
        std::erase_if(letters, [](char32_t letter) {
            return letter != ' ' && text::isSpace(letter, text::Space::blanksAndBreaks);
        });
    }
    std::string sanitized = platform::utf8::fromCodePoints(letters);
    if (!text::equal(text::withoutMarks(sanitized), sanitized))
        warnings.emplace_back("contains diacritics - consider adding ASCII alias");
    if (std::ranges::any_of(letters, [](char32_t letter) {
            return codepoints::category(letter) == codepoints::Category::decimalNumber;
        }))
        warnings.emplace_back("contains numbers");
    if (!std::ranges::all_of(letters, isUsualInTerms)) warnings.emplace_back("contains unusual characters");
    return {std::move(sanitized), std::move(warnings)};
}

template<class Texts>
std::vector<std::string> sanitizedAliases(const Texts& aliases) {
    std::vector<std::string> sanitized;
    for (const auto& alias : aliases)
        if (std::string text = sanitizeVocabularyTerm(alias).text; !text.empty())
            sanitized.push_back(std::move(text));
    return sanitized;
}

std::string_view trimmed(std::string_view line) { return text::trimmed(line, text::Space::blanksAndBreaks); }

} // namespace

CustomVocabularyTerm::CustomVocabularyTerm(std::string givenText, std::optional<float> givenWeight,
                                           std::vector<std::string> givenAliases,
                                           std::optional<std::vector<int>> givenTokenIds,
                                           std::optional<std::vector<int>> givenCtcTokenIds,
                                           std::optional<float> givenMinSimilarity)
    : text(std::move(givenText)),
      weight(givenWeight),
      aliases(std::move(givenAliases)),
      tokenIds(std::move(givenTokenIds)),
      ctcTokenIds(std::move(givenCtcTokenIds)),
      textLowercased(platform::text::lowercased(text)) {
    if (givenMinSimilarity) minSimilarity = clampToUnit(*givenMinSimilarity);
}

CustomVocabularyTerm CustomVocabularyTerm::fromJson(const Json& json) {
    const JsonRecord record(json);
    return CustomVocabularyTerm(
        record.required<std::string>("text"), record.optional<float>("weight"),
        record.valueOr("aliases", std::vector<std::string>()), record.optional<std::vector<int>>("tokenIds"),
        record.optional<std::vector<int>>("ctcTokenIds"), record.optional<float>("minSimilarity"));
}

Json CustomVocabularyTerm::toJson() const {
    Json json = Json::object({{"text", text}});
    if (weight) json.set("weight", *weight);
    if (!aliases.empty()) json.set("aliases", aliases);
    if (tokenIds) json.set("tokenIds", *tokenIds);
    if (ctcTokenIds) json.set("ctcTokenIds", *ctcTokenIds);
    if (minSimilarity) json.set("minSimilarity", *minSimilarity);
    return json;
}

CustomVocabularyConfig CustomVocabularyConfig::fromJson(const Json& json) {
    const JsonRecord record(json);
    CustomVocabularyConfig config;
    config.alpha = record.optional<float>("alpha");
    for (const Json& term : record.required<std::vector<Json>>("terms"))
        config.terms.push_back(CustomVocabularyTerm::fromJson(term));
    config.minCtcScore = record.optional<float>("minCtcScore");
    config.minSimilarity = record.optional<float>("minSimilarity");
    config.minCombinedConfidence = record.optional<float>("minCombinedConfidence");
    config.minTermLength = record.optional<int>("minTermLength");
    return config;
}

Json CustomVocabularyConfig::toJson() const {
    Json::Array list;
    for (const CustomVocabularyTerm& term : terms) list.push_back(term.toJson());
    Json json = Json(Json::Object{});
    if (alpha) json.set("alpha", *alpha);
    json.set("terms", std::move(list));
    if (minCtcScore) json.set("minCtcScore", *minCtcScore);
    if (minSimilarity) json.set("minSimilarity", *minSimilarity);
    if (minCombinedConfidence) json.set("minCombinedConfidence", *minCombinedConfidence);
    if (minTermLength) json.set("minTermLength", *minTermLength);
    return json;
}

CustomVocabularyContext CustomVocabularyContext::loadVocabularyFile(const Path& file) {
    const std::string content = platform::files::read(file);
    const std::size_t first = content.find_first_not_of(" \t\n\r");
    return first != content.npos && content[first] == '{' ? load(file) : loadFromSimpleFormat(file);
}

CustomVocabularyContext CustomVocabularyContext::load(const Path& file) {
    const AppLogger logger("CustomVocabulary");
    CustomVocabularyConfig config = CustomVocabularyConfig::fromJson(
        Json::parse(platform::files::read(file), Json::RepeatedKeys::allowed));
    CustomVocabularyContext vocabulary;
    for (CustomVocabularyTerm& term : config.terms) {
        SanitizedTerm sanitized = sanitizeVocabularyTerm(term.text);
        if (!sanitized.warnings.empty())
            logger.warning(fmt::format("Term '{}': {}", term.text, text::joined(sanitized.warnings, ", ")));
        if (sanitized.text.empty()) {
            logger.warning(fmt::format("Term '{}' is empty after sanitization, skipping", term.text));
            continue;
        }
        vocabulary.terms.emplace_back(std::move(sanitized.text), term.weight, sanitizedAliases(term.aliases),
                                      std::move(term.tokenIds), std::move(term.ctcTokenIds),
                                      term.minSimilarity);
    }
    vocabulary.alpha = config.alpha.value_or(vocabulary.alpha);
    vocabulary.minCtcScore = config.minCtcScore.value_or(vocabulary.minCtcScore);
    vocabulary.minSimilarity = config.minSimilarity.value_or(vocabulary.minSimilarity);
    vocabulary.minCombinedConfidence =
        config.minCombinedConfidence.value_or(vocabulary.minCombinedConfidence);
    vocabulary.minTermLength = config.minTermLength.value_or(vocabulary.minTermLength);
    return vocabulary;
}

CustomVocabularyContext CustomVocabularyContext::loadFromSimpleFormat(const Path& file) {
    constexpr float weight = 10; // the same for all terms, because this format doesn't store weights
    const std::string content = platform::files::read(file);
    if (!platform::utf8::isValid(content)) throw platform::FileError("read as UTF-8", file, EILSEQ);
    std::string_view rest = content;
    constexpr std::string_view byteOrderMark = "\xEF\xBB\xBF";
    if (rest.starts_with(byteOrderMark)) rest.remove_prefix(byteOrderMark.size());

    CustomVocabularyContext vocabulary;
    for (std::string_view line : text::lines(rest)) {
        line = trimmed(line);
        if (line.empty() || line.starts_with('#')) continue;
        const std::size_t colon = line.find(':');
        std::string term = sanitizeVocabularyTerm(trimmed(line.substr(0, colon))).text;
        if (term.empty()) continue;
        std::vector<std::string_view> aliases;
        if (colon != line.npos) aliases = text::split(line.substr(colon + 1), ",");
        for (std::string_view& alias : aliases) alias = trimmed(alias);
        vocabulary.terms.emplace_back(std::move(term), weight, sanitizedAliases(aliases));
    }
    return vocabulary;
}

} // namespace vantor
