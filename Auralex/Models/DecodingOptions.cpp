#include "Auralex/Models/DecodingOptions.h"

#include <algorithm>
#include <cmath>

namespace auralex {

using platform::Json;
using platform::JsonError;
using platform::JsonRecord;

namespace {

DecodingTask taskFromJson(const Json& json) {
    if (const auto* members = json.object(); members && members->size() == 1) {
        const auto& [name, contents] = members->front();
        for (const DecodingTask task : {DecodingTask::transcribe, DecodingTask::translate})
            if (name == description(task)) {
                // Throws if the contents aren't an object.
                const JsonRecord mustBeAnObject(contents, "task." + name);
                return task;
            }
    }
    // The message is the same for a single key that is unknown.
    throw JsonError(JsonError::Case::wrongType, "task", "Invalid number of keys found, expected one.");
}

} // namespace

std::string_view description(DecodingTask task) {
    return task == DecodingTask::transcribe ? "transcribe" : "translate";
}

std::string_view description(ChunkingStrategy strategy) {
    return strategy == ChunkingStrategy::none ? "none" : "vad";
}

std::optional<ChunkingStrategy> chunkingStrategy(std::string_view text) {
    for (const ChunkingStrategy strategy : {ChunkingStrategy::none, ChunkingStrategy::vad})
        if (text == description(strategy)) return strategy;
    return std::nullopt;
}

std::vector<AudioClip> DecodingOptions::prepareSeekClips(std::int64_t audioLength) const {
    std::vector<std::int64_t> points;
    for (const float seconds : clipTimestamps) {
        // The limits of 1e15 keep the number within the range of an integer.
        const float samples = seconds * static_cast<float>(Constants::sampleRate);
        points.push_back(std::llround(std::clamp(samples, -1e15f, 1e15f)));
    }
    if (points.empty()) points.push_back(0);
    if (points.size() % 2 != 0) points.push_back(audioLength); // the last range ends with the audio
    std::vector<AudioClip> clips;
    for (std::size_t i = 0; i < points.size(); i += 2) clips.push_back({points[i], points[i + 1]});
    return clips;
}

DecodingOptions DecodingOptions::fromJson(const Json& json) {
    const JsonRecord record(json);
    DecodingOptions options{
        .verbose = record.required<bool>("verbose"),
        .task = taskFromJson(record.required<Json>("task")),
        .language = record.optional<std::string>("language"),
        .temperature = record.required<float>("temperature"),
        .temperatureIncrementOnFallback = record.required<float>("temperatureIncrementOnFallback"),
        .temperatureFallbackCount = record.required<int>("temperatureFallbackCount"),
        .sampleLength = record.required<int>("sampleLength"),
        .topK = record.required<int>("topK"),
        .usePrefillPrompt = record.required<bool>("usePrefillPrompt"),
        .detectLanguage = record.required<bool>("detectLanguage"),
        .skipSpecialTokens = record.required<bool>("skipSpecialTokens"),
        .withoutTimestamps = record.required<bool>("withoutTimestamps"),
        .wordTimestamps = record.required<bool>("wordTimestamps"),
        .maxInitialTimestamp = record.optional<float>("maxInitialTimestamp"),
        .maxWindowSeek = record.optional<std::int64_t>("maxWindowSeek"),
        .clipTimestamps = record.required<std::vector<float>>("clipTimestamps"),
        .windowClipTime = record.required<float>("windowClipTime"),
        .promptTokens = record.optional<std::vector<int>>("promptTokens"),
        .prefixTokens = record.optional<std::vector<int>>("prefixTokens"),
        .suppressBlank = record.required<bool>("suppressBlank"),
        .suppressTokens = record.required<std::vector<int>>("suppressTokens"),
        .compressionRatioThreshold = record.optional<float>("compressionRatioThreshold"),
        .logProbThreshold = record.optional<float>("logProbThreshold"),
        .firstTokenLogProbThreshold = record.optional<float>("firstTokenLogProbThreshold"),
        .noSpeechThreshold = record.optional<float>("noSpeechThreshold"),
        .concurrentWorkerCount = record.required<int>("concurrentWorkerCount"),
    };
    if (const auto text = record.optional<std::string>("chunkingStrategy")) {
        options.chunkingStrategy = auralex::chunkingStrategy(*text);
        if (!options.chunkingStrategy)
            throw JsonError(JsonError::Case::wrongType, "chunkingStrategy",
                            "\"" + *text + "\" is not a chunking strategy");
    }
    return options;
}

Json DecodingOptions::toJson() const {
    Json::Object members;
    const auto add = [&](const char* key, Json value) { members.emplace_back(key, std::move(value)); };
    const auto addIfAny = [&](const char* key, const auto& value) {
        if (value) add(key, *value);
    };
    add("verbose", verbose);
    // The task is written as the only key of an object, such as {"translate": {}}.
    add("task", Json::object({{std::string(description(task)), Json::Object()}}));
    addIfAny("language", language);
    add("temperature", temperature);
    add("temperatureIncrementOnFallback", temperatureIncrementOnFallback);
    add("temperatureFallbackCount", temperatureFallbackCount);
    add("sampleLength", sampleLength);
    add("topK", topK);
    add("usePrefillPrompt", usePrefillPrompt);
    add("detectLanguage", detectLanguage);
    add("skipSpecialTokens", skipSpecialTokens);
    add("withoutTimestamps", withoutTimestamps);
    add("wordTimestamps", wordTimestamps);
    addIfAny("maxInitialTimestamp", maxInitialTimestamp);
    addIfAny("maxWindowSeek", maxWindowSeek);
    add("clipTimestamps", clipTimestamps);
    add("windowClipTime", windowClipTime);
    addIfAny("promptTokens", promptTokens);
    addIfAny("prefixTokens", prefixTokens);
    add("suppressBlank", suppressBlank);
    add("suppressTokens", suppressTokens);
    addIfAny("compressionRatioThreshold", compressionRatioThreshold);
    addIfAny("logProbThreshold", logProbThreshold);
    addIfAny("firstTokenLogProbThreshold", firstTokenLogProbThreshold);
    addIfAny("noSpeechThreshold", noSpeechThreshold);
    add("concurrentWorkerCount", concurrentWorkerCount);
    if (chunkingStrategy) add("chunkingStrategy", description(*chunkingStrategy));
    return members;
}

std::optional<DecodingFallback> DecodingFallback::judge(const DecodingOptions& options,
                                                        bool isFirstTokenLogProbTooLow, float noSpeechProb,
                                                        float compressionRatio, float avgLogProb) {
    if (isFirstTokenLogProbTooLow)
        return DecodingFallback{.needsFallback = true, .fallbackReason = "firstTokenLogProbThreshold"};
    // Silence is reported, but decoding again wouldn't help. It is tested before the quality of the text,
    // which doesn't matter in a silent window.
    if (options.noSpeechThreshold && noSpeechProb > *options.noSpeechThreshold)
        return DecodingFallback{.needsFallback = false, .fallbackReason = "silence"};
    if (options.compressionRatioThreshold && compressionRatio > *options.compressionRatioThreshold)
        return DecodingFallback{.needsFallback = true, .fallbackReason = "compressionRatioThreshold"};
    if (options.logProbThreshold && avgLogProb < *options.logProbThreshold)
        return DecodingFallback{.needsFallback = true, .fallbackReason = "logProbThreshold"};
    return std::nullopt;
}

} // namespace auralex
