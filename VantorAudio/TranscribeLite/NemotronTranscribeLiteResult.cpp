#include "VantorAudio/TranscribeLite/NemotronTranscribeLiteResult.h"

#include "Platform/Json/Json.h"
#include "Platform/Text/WhiteSpace.h"

namespace vantor {
namespace {

std::string joined(const std::vector<NemotronTranscribeLiteWord>& words) {
    std::vector<std::string> texts;
    for (const NemotronTranscribeLiteWord& word : words) texts.push_back(word.text);
    return platform::text::joined(texts, " ");
}

} // namespace

NemotronTranscribeLiteWord NemotronTranscribeLiteWord::fromJson(const platform::Json& json) {
    const platform::JsonRecord record(json);
    return {record.required<std::string>("text"), record.required<double>("start"),
            record.optional<int>("speaker")};
}

platform::Json NemotronTranscribeLiteWord::toJson() const {
    platform::Json json = platform::Json::object({{"text", text}, {"start", start}});
    if (speaker) json.set("speaker", *speaker);
    return json;
}

std::string NemotronTranscribeLiteResult::text() const { return joined(words); }
std::string NemotronTranscribeLiteResult::Turn::text() const { return joined(words); }

std::vector<NemotronTranscribeLiteResult::Turn> NemotronTranscribeLiteResult::turns() const {
    std::vector<Turn> turns;
    for (const NemotronTranscribeLiteWord& word : words) {
        if (turns.empty() || turns.back().speaker != word.speaker)
            turns.push_back({word.speaker, word.start, {}});
        turns.back().words.push_back(word);
    }
    return turns;
}

} // namespace vantor
