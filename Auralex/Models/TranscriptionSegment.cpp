#include "Auralex/Models/TranscriptionSegment.h"

#include "Platform/Text/Numbers.h"

#include <algorithm>
#include <utility>

namespace auralex {

using platform::Json;
using platform::JsonError;
using platform::JsonRecord;

std::optional<float> TokenLogProbs::find(int token) const {
    if (first_ && first_->token == token) return first_->logProb;
    for (const Entry& entry : others_)
        if (entry.token == token) return entry.logProb;
    return std::nullopt;
}

void TokenLogProbs::set(int token, float logProb) {
    if (!first_) {
        first_ = Entry{token, logProb};
    } else if (first_->token == token) {
        first_->logProb = logProb;
    } else {
        const auto found = std::find_if(others_.begin(), others_.end(),
                                        [&](const Entry& entry) { return entry.token == token; });
        if (found == others_.end())
            others_.push_back({token, logProb});
        else
            found->logProb = logProb;
    }
}

bool TokenLogProbs::operator==(const TokenLogProbs& other) const {
    if (size() != other.size()) return false;
    const auto isInOther = [&](const Entry& entry) { return other.find(entry.token) == entry.logProb; };
    return !first_ || (isInOther(*first_) && std::all_of(others_.begin(), others_.end(), isInOther));
}

TokenLogProbs TokenLogProbs::fromJson(const Json& json) {
    TokenLogProbs result;
    const JsonRecord record(json);
    for (const auto& [key, value] : *json.object()) {
        const auto token = platform::numbers::parseInteger(key);
        if (!token || !std::in_range<int>(*token))
            throw JsonError(JsonError::Case::wrongType, key, key + " is not a token ID");
        result.set(static_cast<int>(*token), record.required<float>(key));
    }
    return result;
}

Json TokenLogProbs::toJson() const {
    Json::Object members;
    if (first_) members.emplace_back(std::to_string(first_->token), first_->logProb);
    for (const Entry& entry : others_) members.emplace_back(std::to_string(entry.token), entry.logProb);
    return members;
}

WordTiming WordTiming::fromJson(const Json& json) {
    const JsonRecord record(json);
    return {.word = record.required<std::string>("word"),
            .tokens = record.required<std::vector<int>>("tokens"),
            .start = record.required<float>("start"),
            .end = record.required<float>("end"),
            .probability = record.required<float>("probability")};
}

Json WordTiming::toJson() const {
    return Json::object(
        {{"word", word}, {"tokens", tokens}, {"start", start}, {"end", end}, {"probability", probability}});
}

TranscriptionSegment TranscriptionSegment::fromJson(const Json& json) {
    const JsonRecord record(json);
    TranscriptionSegment segment{.id = record.required<std::int64_t>("id"),
                                 .seek = record.required<std::int64_t>("seek"),
                                 .start = record.required<float>("start"),
                                 .end = record.required<float>("end"),
                                 .text = record.required<std::string>("text"),
                                 .tokens = record.required<std::vector<int>>("tokens"),
                                 .temperature = record.required<float>("temperature"),
                                 .avgLogprob = record.required<float>("avgLogprob"),
                                 .compressionRatio = record.required<float>("compressionRatio"),
                                 .noSpeechProb = record.required<float>("noSpeechProb")};
    for (const Json& entry : record.required<std::vector<Json>>("tokenLogProbs"))
        segment.tokenLogProbs.push_back(TokenLogProbs::fromJson(entry));
    if (const auto entries = record.optional<std::vector<Json>>("words")) {
        segment.words.emplace();
        for (const Json& entry : *entries) segment.words->push_back(WordTiming::fromJson(entry));
    }
    return segment;
}

Json TranscriptionSegment::toJson() const {
    const auto array = [](const auto& values) {
        Json::Array result;
        for (const auto& value : values) result.push_back(value.toJson());
        return result;
    };
    Json json = Json::object({{"id", id},
                              {"seek", seek},
                              {"start", start},
                              {"end", end},
                              {"text", text},
                              {"tokens", tokens},
                              {"tokenLogProbs", array(tokenLogProbs)},
                              {"temperature", temperature},
                              {"avgLogprob", avgLogprob},
                              {"compressionRatio", compressionRatio},
                              {"noSpeechProb", noSpeechProb}});
    if (words) json.set("words", array(*words));
    return json;
}

} // namespace auralex
