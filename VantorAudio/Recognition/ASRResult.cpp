#include "VantorAudio/Recognition/ASRResult.h"

#include "Platform/Json/Json.h"
#include "Platform/Text/WhiteSpace.h"
#include "VantorAudio/Recognition/WordBoundary.h"

#include <utility>

namespace vantor {

using platform::Json;
using platform::JsonRecord;

namespace {

/// Returns the array under that key, if there is one.
template<class T>
std::optional<std::vector<T>> optionalList(const JsonRecord& record, std::string_view key) {
    const auto array = record.optional<std::vector<Json>>(key);
    if (!array) return std::nullopt;
    std::vector<T> values;
    for (const Json& value : *array) values.push_back(T::fromJson(value));
    return values;
}

template<class T>
Json jsonList(const std::vector<T>& values) {
    Json::Array array;
    for (const T& value : values) array.push_back(value.toJson());
    return array;
}

} // namespace

TokenTiming TokenTiming::fromJson(const Json& json) {
    const JsonRecord record(json);
    return {record.required<std::string>("token"), record.required<int>("tokenId"),
            record.required<double>("startTime"), record.required<double>("endTime"),
            record.required<float>("confidence")};
}

Json TokenTiming::toJson() const {
    return Json::object({{"token", token},
                         {"tokenId", tokenId},
                         {"startTime", startTime},
                         {"endTime", endTime},
                         {"confidence", confidence}});
}

WordTiming WordTiming::fromJson(const Json& json) {
    const JsonRecord record(json);
    return {record.required<std::string>("word"), record.required<double>("startTime"),
            record.required<double>("endTime")};
}

Json WordTiming::toJson() const {
    return Json::object({{"word", word}, {"startTime", startTime}, {"endTime", endTime}});
}

std::vector<WordWithTokens> joinTokensIntoWords(std::span<const TokenTiming> tokens) {
    std::vector<WordWithTokens> words;
    WordWithTokens word;
    const auto finishWord = [&] {
        std::string& text = word.timing.word;
        text = platform::text::trimmed(text, platform::text::Space::blanks);
        if (!text.empty()) words.push_back(std::move(word));
        word = {};
    };
    for (int i = 0; i < int(tokens.size()); ++i) {
        const TokenTiming& token = tokens[std::size_t(i)];
        if (token.token.empty() || token.token == "<blank>" || token.token == "<pad>") continue;
        // After a token that is only "▁", the word has no text yet. It then begins with the next token
        // instead.
        const bool hasText = !word.timing.word.empty();
        if (isWordBoundary(token.token) || !hasText) {
            finishWord();
            word.timing.startTime = token.startTime;
        }
        word.timing.word += stripWordBoundaryPrefix(token.token);
        word.timing.endTime = token.endTime;
        word.tokens.push_back(i);
    }
    finishWord();
    return words;
}

std::vector<WordTiming> buildWordTimings(std::span<const TokenTiming> tokens) {
    std::vector<WordTiming> timings;
    for (WordWithTokens& word : joinTokensIntoWords(tokens)) timings.push_back(std::move(word.timing));
    return timings;
}

RescoringResult RescoringResult::fromJson(const Json& json) {
    const JsonRecord record(json);
    return {record.required<std::string>("originalWord"),    record.required<float>("originalScore"),
            record.optional<std::string>("replacementWord"), record.optional<float>("replacementScore"),
            record.required<bool>("shouldReplace"),          record.required<std::string>("reason")};
}

Json RescoringResult::toJson() const {
    Json json = Json::object({{"originalWord", originalWord}, {"originalScore", originalScore}});
    if (replacementWord) json.set("replacementWord", *replacementWord);
    if (replacementScore) json.set("replacementScore", *replacementScore);
    json.set("shouldReplace", shouldReplace);
    json.set("reason", reason);
    return json;
}

ASRResult ASRResult::withRescoring(std::string newText, std::optional<std::vector<std::string>> detected,
                                   std::optional<std::vector<std::string>> applied,
                                   std::optional<std::vector<RescoringResult>> replacements) const {
    ASRResult result = *this;
    result.text = std::move(newText);
    result.ctcDetectedTerms = std::move(detected);
    result.ctcAppliedTerms = std::move(applied);
    result.ctcReplacements = std::move(replacements);
    return result;
}

ASRResult ASRResult::fromJson(const Json& json) {
    const JsonRecord record(json);
    ASRResult result{record.required<std::string>("text"), record.required<float>("confidence"),
                     record.required<double>("duration"), record.required<double>("processingTime")};
    result.tokenTimings = optionalList<TokenTiming>(record, "tokenTimings");
    if (const auto metrics = record.optional<Json>("performanceMetrics"))
        result.performanceMetrics = ASRPerformanceMetrics::fromJson(*metrics);
    result.ctcDetectedTerms = record.optional<std::vector<std::string>>("ctcDetectedTerms");
    result.ctcAppliedTerms = record.optional<std::vector<std::string>>("ctcAppliedTerms");
    result.ctcReplacements = optionalList<RescoringResult>(record, "ctcReplacements");
    return result;
}

Json ASRResult::toJson() const {
    Json json = Json::object({{"text", text},
                              {"confidence", confidence},
                              {"duration", duration},
                              {"processingTime", processingTime}});
    if (tokenTimings) json.set("tokenTimings", jsonList(*tokenTimings));
    if (performanceMetrics) json.set("performanceMetrics", performanceMetrics->toJson());
    if (ctcDetectedTerms) json.set("ctcDetectedTerms", *ctcDetectedTerms);
    if (ctcAppliedTerms) json.set("ctcAppliedTerms", *ctcAppliedTerms);
    if (ctcReplacements) json.set("ctcReplacements", jsonList(*ctcReplacements));
    return json;
}

} // namespace vantor
