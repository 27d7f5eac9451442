#include "Auralex/Audio/AudioInputOptions.h"

namespace auralex {

using platform::Json;
using platform::JsonError;
using platform::JsonRecord;

// The value of a mode has no name, so its key is "_0", as in {"specificChannel": {"_0": 2}}.
Json AudioInputOptions::toJson(const ChannelMode& mode) {
    if (const auto* specific = std::get_if<SpecificChannel>(&mode))
        return Json::object({{"specificChannel", Json::object({{"_0", specific->channel}})}});
    const auto& channels = std::get<SumChannels>(mode).channels;
    return Json::object(
        {{"sumChannels", channels ? Json::object({{"_0", *channels}}) : Json(Json::Object())}});
}

AudioInputOptions::ChannelMode AudioInputOptions::channelModeFromJson(const Json& json) {
    const JsonRecord record(json);
    const bool specific = record.has("specificChannel"), sum = record.has("sumChannels");
    if (specific == sum)
        throw JsonError(JsonError::Case::wrongType, "", "Invalid number of keys found, expected one.");
    if (specific) return SpecificChannel{record.record("specificChannel").required<int>("_0")};
    return SumChannels{record.record("sumChannels").optional<std::vector<int>>("_0")};
}

} // namespace auralex
