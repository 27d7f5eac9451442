#include "VantorAudio/Transducer/TokenLanguageFilter.h"

#include "Platform/Text/CodePoints.h"
#include "Platform/Text/Utf8.h"

#include <algorithm>
#include <cmath>

namespace vantor {
namespace {

constexpr char32_t wordStart = 0x2581;

/// The English words that `replaceEnglish` replaces, as token ids of AsrModelVersion::v3.
constexpr std::array englishWordIds{506,  1502, 575,  1976, 2530, 1180, 3247, 1868, 1050, 7603, 1974,
                                    5831, 1647, 3109, 924,  4020, 4250, 1714, 4908, 4223, 6167, 2783,
                                    4396, 3357, 4611, 3470, 6843, 4333, 4980, 1491, 3592, 2681, 1960,
                                    547,  2336, 750,  1842, 3285, 3629, 1103, 4384, 1535, 4421, 5726};

bool isEnglishWord(int id) { return std::ranges::find(englishWordIds, id) != englishWordIds.end(); }

/// Whether text in that script can contain the character. ASCII letters fit only the Latin script. Other
/// ASCII characters, such as digits, and currency symbols occur in all scripts.
bool isInScript(char32_t c, Script script) {
    const auto within = [c](char32_t first, char32_t last) { return c >= first && c <= last; };
    const bool isAsciiLetter = within('A', 'Z') || within('a', 'z');
    if (within(0x20, 0x7F)) return script == Script::latin || !isAsciiLetter;
    bool isInBlocks = false; // the Unicode blocks of the script
    switch (script) {
    case Script::latin:
        isInBlocks = within(0xA0, 0x24F) || within(0x300, 0x36F) || within(0x1E00, 0x1EFF);
        break;
    case Script::cyrillic:
        isInBlocks = within(0x400, 0x4FF);
        break;
    case Script::greek:
        isInBlocks = within(0x300, 0x3FF) || within(0x1F00, 0x1FFF);
        break;
    }
    return isInBlocks || platform::codepoints::category(c) == platform::codepoints::Category::currencySymbol;
}

/// Returns the accepted token with the highest score. Its probability is calculated from all scores
/// (softmax).
template<class Accepts>
std::optional<TokenLanguageFilter::Choice>
bestCandidate(std::span<const int> ids, std::span<const float> logits, const Accepts& accepts) {
    logits = logits.first(std::min(ids.size(), logits.size()));
    std::optional<std::size_t> best;
    for (std::size_t i = 0; i < logits.size(); ++i)
        if (accepts(ids[i]) && (!best || logits[i] > logits[*best])) best = i;
    if (!best) return std::nullopt;
    const float greatest = *std::ranges::max_element(logits);
    float sum = 0;
    for (const float logit : logits) sum += std::exp(logit - greatest);
    const float probability = std::exp(logits[*best] - greatest) / sum;
    // Infinite scores yield NaN, which counts as 0.
    return TokenLanguageFilter::Choice{ids[*best], probability > 0 ? std::min(probability, 1.0f) : 0};
}

} // namespace

std::span<const LanguageInfo> allLanguages() {
    using enum Language;
    constexpr Script latin = Script::latin, cyrillic = Script::cyrillic;
    static constexpr std::array<LanguageInfo, 28> languages{{
        {english, "en", latin},       {spanish, "es", latin},      {french, "fr", latin},
        {german, "de", latin},        {italian, "it", latin},      {portuguese, "pt", latin},
        {romanian, "ro", latin},      {dutch, "nl", latin},        {danish, "da", latin},
        {swedish, "sv", latin},       {finnish, "fi", latin},      {hungarian, "hu", latin},
        {estonian, "et", latin},      {latvian, "lv", latin},      {lithuanian, "lt", latin},
        {maltese, "mt", latin},       {polish, "pl", latin},       {czech, "cs", latin},
        {slovak, "sk", latin},        {slovenian, "sl", latin},    {croatian, "hr", latin},
        {bosnian, "bs", latin},       {russian, "ru", cyrillic},   {ukrainian, "uk", cyrillic},
        {belarusian, "be", cyrillic}, {bulgarian, "bg", cyrillic}, {serbian, "sr", cyrillic},
        {greek, "el", Script::greek},
    }};
    return languages;
}

std::optional<Language> languageFromRawValue(std::string_view rawValue) {
    const auto found = std::ranges::find(allLanguages(), rawValue, &LanguageInfo::rawValue);
    return found == allLanguages().end() ? std::nullopt : std::optional(found->language);
}

bool TokenLanguageFilter::matches(std::string_view piece, Script script) {
    for (std::size_t position = 0; position < piece.size();) {
        const char32_t c = platform::utf8::next(piece, position);
        if (c != wordStart && !isInScript(c, script)) return false;
    }
    return true;
}

std::optional<TokenLanguageFilter::Choice> TokenLanguageFilter::filterTopK(std::span<const int> topKIds,
                                                                           std::span<const float> topKLogits,
                                                                           const TokenPieces& vocabulary,
                                                                           Script preferredScript) {
    return bestCandidate(topKIds, topKLogits, [&](int id) {
        const auto piece = vocabulary.find(id);
        return piece != vocabulary.end() && matches(piece->second, preferredScript);
    });
}

std::optional<TokenLanguageFilter::Choice>
TokenLanguageFilter::replaceEnglish(int token, std::span<const int> topKIds,
                                    std::span<const float> topKLogits, const TokenPieces& vocabulary,
                                    int blankId) {
    if (token == blankId || !isEnglishWord(token)) return std::nullopt;
    return bestCandidate(topKIds, topKLogits, [&](int id) {
        const auto piece = vocabulary.find(id);
        return id != blankId && !isEnglishWord(id) && piece != vocabulary.end() &&
               matches(piece->second, Script::latin);
    });
}

} // namespace vantor
