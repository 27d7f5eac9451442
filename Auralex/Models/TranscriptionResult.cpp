#include "Auralex/Models/TranscriptionResult.h"

#include "Auralex/Models/Logging.h"
#include "Platform/Text/Numbers.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

namespace auralex {

using platform::Json;
using platform::JsonRecord;

namespace {

/// Both forms differ only in how they treat a missing "seekTime".
TranscriptionResultStruct readResult(const Json& json) {
    const JsonRecord record(json);
    TranscriptionResultStruct result{.text = record.required<std::string>("text"),
                                     .segments = {},
                                     .language = record.required<std::string>("language"),
                                     .timings =
                                         TranscriptionTimings::fromJson(record.required<Json>("timings")),
                                     .seekTime = record.optional<float>("seekTime")};
    for (const Json& segment : record.required<std::vector<Json>>("segments"))
        result.segments.push_back(TranscriptionSegment::fromJson(segment));
    return result;
}

Json writeResult(const std::string& text, const std::vector<TranscriptionSegment>& segments,
                 const std::string& language, const TranscriptionTimings& timings) {
    Json::Array entries;
    for (const TranscriptionSegment& segment : segments) entries.push_back(segment.toJson());
    return Json::object({{"text", text},
                         {"segments", std::move(entries)},
                         {"language", language},
                         {"timings", timings.toJson()}});
}

} // namespace

TranscriptionResultStruct TranscriptionResultStruct::fromJson(const Json& json) { return readResult(json); }

Json TranscriptionResultStruct::toJson() const {
    Json json = writeResult(text, segments, language, timings);
    if (seekTime) json.set("seekTime", *seekTime);
    return json;
}

TranscriptionResult::TranscriptionResult(std::string text, std::vector<TranscriptionSegment> segments,
                                         std::string language, const TranscriptionTimings& timings,
                                         std::optional<float> seekTime)
    : text(std::move(text)),
      segments(std::move(segments)),
      language(std::move(language)),
      timings(timings),
      seekTime(seekTime) {}

std::vector<WordTiming> TranscriptionResult::allWords() const {
    std::vector<WordTiming> words;
    for (const TranscriptionSegment& segment : segments.get())
        if (segment.words) words.insert(words.end(), segment.words->begin(), segment.words->end());
    return words;
}

void TranscriptionResult::logSegments() const {
    if (!Logging::isLoggingEnabled(Logging::LogLevel::debug)) return;
    std::size_t index = 0;
    for (const TranscriptionSegment& segment : segments.get())
        Logging::debug(fmt::format("[Segment {}] [{:.2f} --> {:.2f}] {}", index++, segment.start, segment.end,
                                   segment.text));
}

void TranscriptionResult::logTimings() const {
    if (!Logging::isLoggingEnabled(Logging::LogLevel::info)) return;
    const TranscriptionTimings t = timings.get();
    std::size_t tokens = 0;
    for (const TranscriptionSegment& segment : segments.get()) tokens += segment.tokens.size();

    const double whole = std::max(t.decodingLoop, t.fullPipeline) * 1000;
    std::string report = "---- Transcription Timings ----";
    const auto stage = [&](std::string_view label, double seconds, double runs) {
        report += fmt::format("\n{:<21}{}", label, Logging::formatTimeWithPercentage(seconds, runs, whole));
    };
    const auto line = [&](std::string_view label, const std::string& value) {
        report += fmt::format("\n{:<31}{}", label, value);
    };
    const auto seconds = [](double value) { return fmt::format("{:.2f} seconds", value); };

    stage("Audio Load:", t.audioLoading, 1);
    stage("Audio Processing:", t.audioProcessing, t.totalAudioProcessingRuns);
    stage("Mels:", t.logmels, t.totalLogmelRuns);
    stage("Encoding:", t.encoding, t.totalEncodingRuns);
    stage("Matrices Init:", t.decodingInit, 1);
    stage("Decoding:", t.decodingPredictions, t.totalDecodingLoops);
    stage("Non-inference:", t.decodingNonPrediction, t.totalDecodingLoops);
    stage("- Logit Filtering:", t.decodingFiltering, t.totalDecodingLoops);
    stage("- Sampling:", t.decodingSampling, t.totalDecodingLoops);
    stage("- Kv Caching:", t.decodingKvCaching, t.totalKVUpdateRuns);
    stage("- Word Timestamps:", t.decodingWordTimestamps, t.totalTimestampAlignmentRuns);
    stage("- Windowing:", t.decodingWindowing - t.decodingWordTimestamps, t.totalDecodingWindows);
    stage("Fallbacks:", t.decodingFallback, t.totalDecodingFallbacks);
    stage("Decoding Full Loop:", t.decodingLoop, t.totalDecodingLoops);
    report += "\n-------------------------------";
    line("Model Load Time:", seconds(t.modelLoading));
    line("- Prewarm:", seconds(t.prewarmLoadTime));
    line("- Encoder:", seconds(t.encoderLoadTime));
    line("- Decoder:", seconds(t.decoderLoadTime));
    line("- Tokenizer:", seconds(t.tokenizerLoadTime));
    line("Inference Duration (Global):", seconds(t.fullPipeline));
    line("- Decoding Loop (Avg/window):", seconds(t.decodingLoop / t.totalAudioProcessingRuns));
    line("- Audio Windows:", fmt::format("{:.2f}", t.totalAudioProcessingRuns));
    line("Time to first token:", seconds(t.firstTokenTime - t.pipelineStart));
    line("Total Tokens:", std::to_string(tokens));
    line("Tokens per Second:", fmt::format("{:.2f} tok/s", t.tokensPerSecond()));
    line("Real Time Factor:", fmt::format("{:.3f}", t.realTimeFactor()));
    line("Speed Factor:", fmt::format("{:.3f}", 1 / t.realTimeFactor()));
    line("Fallbacks:", platform::numbers::shortest(t.totalDecodingFallbacks, true));
    Logging::info(report);
}

std::shared_ptr<TranscriptionResult> TranscriptionResult::fromJson(const Json& json) {
    if (!JsonRecord(json).has("seekTime"))
        throw platform::JsonError(platform::JsonError::Case::missingKey, "seekTime", "seekTime is missing");
    TranscriptionResultStruct result = readResult(json);
    return std::make_shared<TranscriptionResult>(std::move(result.text), std::move(result.segments),
                                                 std::move(result.language), result.timings, result.seekTime);
}

Json TranscriptionResult::toJson() const {
    Json json = writeResult(text.get(), segments.get(), language.get(), timings.get());
    const auto start = seekTime.get();
    json.set("seekTime", start ? Json(*start) : Json());
    return json;
}

std::vector<std::optional<TranscriptionResults>>
toOptionalArrays(const std::vector<Outcome<TranscriptionResults>>& outcomes) {
    std::vector<std::optional<TranscriptionResults>> results;
    for (const auto& outcome : outcomes)
        results.push_back(outcome.failure ? std::nullopt : std::optional(outcome.value));
    return results;
}

} // namespace auralex
