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

/// Reads a result as a plain value without locks. "seekTime" may be missing.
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
    const TranscriptionTimings measured = timings.get();
    std::size_t tokens = 0;
    for (const TranscriptionSegment& segment : segments.get()) tokens += segment.tokens.size();

    // This counts as 100 %. If parts of the transcription ran at the same time, their loops together may have
    // taken longer than the whole.
    const double totalMilliseconds = std::max(measured.decodingLoop, measured.fullPipeline) * 1000;
    std::string report = "---- Transcription Timings ----";
    const auto stage = [&](std::string_view label, double seconds, double runs) {
        report += fmt::format("\n{:<21}{}", label,
                              Logging::formatTimeWithPercentage(seconds, runs, totalMilliseconds));
    };
    const auto line = [&](std::string_view label, const std::string& value) {
        report += fmt::format("\n{:<31}{}", label, value);
    };
    const auto seconds = [](double value) { return fmt::format("{:.2f} seconds", value); };

    stage("Audio Load:", measured.audioLoading, 1);
    stage("Audio Processing:", measured.audioProcessing, measured.totalAudioProcessingRuns);
    stage("Mels:", measured.logmels, measured.totalLogmelRuns);
    stage("Encoding:", measured.encoding, measured.totalEncodingRuns);
    stage("Matrices Init:", measured.decodingInit, 1);
    stage("Decoding:", measured.decodingPredictions, measured.totalDecodingLoops);
    stage("Non-inference:", measured.decodingNonPrediction, measured.totalDecodingLoops);
    stage("- Logit Filtering:", measured.decodingFiltering, measured.totalDecodingLoops);
    stage("- Sampling:", measured.decodingSampling, measured.totalDecodingLoops);
    stage("- Kv Caching:", measured.decodingKvCaching, measured.totalKVUpdateRuns);
    stage("- Word Timestamps:", measured.decodingWordTimestamps, measured.totalTimestampAlignmentRuns);
    stage("- Windowing:", measured.decodingWindowing - measured.decodingWordTimestamps,
          measured.totalDecodingWindows);
    stage("Fallbacks:", measured.decodingFallback, measured.totalDecodingFallbacks);
    stage("Decoding Full Loop:", measured.decodingLoop, measured.totalDecodingLoops);
    report += "\n-------------------------------";
    line("Model Load Time:", seconds(measured.modelLoading));
    line("- Prewarm:", seconds(measured.prewarmLoadTime));
    line("- Encoder:", seconds(measured.encoderLoadTime));
    line("- Decoder:", seconds(measured.decoderLoadTime));
    line("- Tokenizer:", seconds(measured.tokenizerLoadTime));
    line("Inference Duration (Global):", seconds(measured.fullPipeline));
    line("- Decoding Loop (Avg/window):", seconds(measured.decodingLoop / measured.totalAudioProcessingRuns));
    line("- Audio Windows:", fmt::format("{:.2f}", measured.totalAudioProcessingRuns)); // even silent ones
    line("Time to first token:", seconds(measured.firstTokenTime - measured.pipelineStart));
    line("Total Tokens:", std::to_string(tokens));
    line("Tokens per Second:", fmt::format("{:.2f} tok/s", measured.tokensPerSecond()));
    line("Real Time Factor:", fmt::format("{:.3f}", measured.realTimeFactor()));
    line("Speed Factor:", fmt::format("{:.3f}", 1 / measured.realTimeFactor()));
    line("Fallbacks:", platform::numbers::toText(measured.totalDecodingFallbacks, /*keepsPointZero=*/true));
    Logging::info(report);
}

std::shared_ptr<TranscriptionResult> TranscriptionResult::fromJson(const Json& json) {
    if (!JsonRecord(json).has("seekTime")) // it may be null, but not missing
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
