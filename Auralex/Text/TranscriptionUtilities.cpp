#include "Auralex/Text/TranscriptionUtilities.h"

#include "Auralex/Models/Constants.h"
#include "Auralex/Text/TextUtilities.h"
#include "Platform/Text/Numbers.h"

#include <algorithm>
#include <fmt/format.h>
#include <iterator>

namespace auralex::TranscriptionUtilities {

namespace {

using Field = double TranscriptionTimings::*;
using Timings = TranscriptionTimings;

/// When timings are merged, the greatest value of these fields counts: the models were loaded only once.
constexpr Field maximumFields[] = {&Timings::modelLoading, &Timings::prewarmLoadTime,
                                   &Timings::encoderLoadTime, &Timings::decoderLoadTime,
                                   &Timings::tokenizerLoadTime};
/// When timings are merged, the values of these fields are added up.
constexpr Field summedFields[] = {&Timings::inputAudioSeconds,
                                  &Timings::audioLoading,
                                  &Timings::audioProcessing,
                                  &Timings::logmels,
                                  &Timings::encoding,
                                  &Timings::decodingInit,
                                  &Timings::decodingLoop,
                                  &Timings::decodingPredictions,
                                  &Timings::decodingFiltering,
                                  &Timings::decodingSampling,
                                  &Timings::decodingFallback,
                                  &Timings::decodingWindowing,
                                  &Timings::decodingKvCaching,
                                  &Timings::decodingWordTimestamps,
                                  &Timings::decodingNonPrediction,
                                  &Timings::totalAudioProcessingRuns,
                                  &Timings::totalLogmelRuns,
                                  &Timings::totalEncodingRuns,
                                  &Timings::totalDecodingLoops,
                                  &Timings::totalKVUpdateRuns,
                                  &Timings::totalTimestampAlignmentRuns,
                                  &Timings::totalDecodingFallbacks,
                                  &Timings::totalDecodingWindows,
                                  &Timings::fullPipeline};

TranscriptionTimings merged(const std::vector<TranscriptionTimings>& parts) {
    TranscriptionTimings all;
    all.inputAudioSeconds = 0; // by default, this isn't 0
    double end = 0;
    for (const auto& part : parts) {
        all.pipelineStart = std::min(all.pipelineStart, part.pipelineStart);
        all.firstTokenTime = std::min(all.firstTokenTime, part.firstTokenTime);
        end = std::max(end, part.pipelineStart + part.fullPipeline);
        for (const Field field : maximumFields) all.*field = std::max(all.*field, part.*field);
        for (const Field field : summedFields) all.*field += part.*field;
    }
    if (parts.empty()) all.pipelineStart = all.firstTokenTime = 0;
    // If parts ran in parallel, the whole took only as long as from the first start to the last end.
    all.fullPipeline = std::min(all.fullPipeline, end - all.pipelineStart);
    return all;
}

/// Returns the segment at a later time. `samples` and `seconds` are the same delay.
TranscriptionSegment delayed(TranscriptionSegment segment, std::int64_t samples, float seconds) {
    segment.seek += samples;
    segment.start += seconds;
    segment.end += seconds;
    if (segment.words)
        for (WordTiming& word : *segment.words) {
            word.start += seconds;
            word.end += seconds;
        }
    return segment;
}

std::ptrdiff_t commonPrefixLength(const std::vector<WordTiming>& first,
                                  const std::vector<WordTiming>& second) {
    const auto agree = [](const WordTiming& a, const WordTiming& b) {
        return TextUtilities::normalized(a.word) == TextUtilities::normalized(b.word);
    };
    const auto ends = std::mismatch(first.begin(), first.end(), second.begin(), second.end(), agree);
    return ends.second - second.begin();
}

} // namespace

TranscriptionSegment updateSegmentTimings(TranscriptionSegment segment, float seekTime) {
    // Computed in single precision, like all times of a segment.
    const float samples = seekTime * static_cast<float>(Constants::sampleRate);
    return delayed(std::move(segment), platform::numbers::truncated(samples).value(), seekTime);
}

TranscriptionSegment updateSegmentTimingsBySamples(TranscriptionSegment segment,
                                                   std::int64_t seekOffsetIndex) {
    return delayed(std::move(segment), seekOffsetIndex,
                   static_cast<float>(seekOffsetIndex) / static_cast<float>(Constants::sampleRate));
}

// Compares only the starts of the segments.
bool contains(const std::vector<TranscriptionSegment>& segments, const TranscriptionSegment& segment) {
    return std::ranges::find(segments, segment.start, &TranscriptionSegment::start) != segments.end();
}

std::shared_ptr<TranscriptionResult>
mergeTranscriptionResults(const TranscriptionResults& results,
                          const std::optional<std::vector<WordTiming>>& confirmedWords) {
    std::string text;
    std::string language(Constants::defaultLanguageCode);
    std::vector<TranscriptionSegment> segments;
    std::vector<TranscriptionTimings> timings;
    for (std::size_t i = 0; i < results.size(); ++i) {
        if (i > 0) text += ' ';
        if (!results[i]) continue;
        text += results[i]->text.get();
        if (timings.empty()) language = results[i]->language.get();
        // The first id is the number of earlier results, not of earlier segments. So ids aren't unique, but
        // callers rely on these values.
        auto id = std::ssize(timings);
        for (TranscriptionSegment& segment : results[i]->segments.get()) {
            segment.id = id++;
            segments.push_back(std::move(segment));
        }
        timings.push_back(results[i]->timings.get());
    }
    if (confirmedWords) {
        text.clear();
        for (const WordTiming& word : *confirmedWords) text += word.word;
    }
    return std::make_shared<TranscriptionResult>(text, std::move(segments), language, merged(timings));
}

std::vector<WordTiming> findLongestCommonPrefix(const std::vector<WordTiming>& first,
                                                const std::vector<WordTiming>& second) {
    return {second.begin(), second.begin() + commonPrefixLength(first, second)};
}

std::vector<WordTiming> findLongestDifferentSuffix(const std::vector<WordTiming>& first,
                                                   const std::vector<WordTiming>& second) {
    return {second.begin() + commonPrefixLength(first, second), second.end()};
}

std::vector<std::string> formatSegments(const std::vector<TranscriptionSegment>& segments,
                                        bool withTimestamps) {
    std::vector<std::string> lines;
    for (const auto& segment : segments)
        lines.push_back(withTimestamps
                            ? fmt::format("[{:.2f} --> {:.2f}] {}", segment.start, segment.end, segment.text)
                            : segment.text);
    return lines;
}

} // namespace auralex::TranscriptionUtilities
