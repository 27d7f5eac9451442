#pragma once

#include "Auralex/Models/TranscriptionResult.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

/// Work on finished results.
namespace auralex::TranscriptionUtilities {

/// The segment as it stands when its audio begins so many seconds later, or so many samples.
TranscriptionSegment updateSegmentTimings(TranscriptionSegment segment, float seekTime);
TranscriptionSegment updateSegmentTimingsBySamples(TranscriptionSegment segment,
                                                   std::int64_t seekOffsetIndex);

/// Whether one of the segments begins when `segment` does, whatever it says.
bool contains(const std::vector<TranscriptionSegment>& segments, const TranscriptionSegment& segment);

/// One result of several, some of which may be missing (null). Its text is that of the words, if given.
std::shared_ptr<TranscriptionResult>
mergeTranscriptionResults(const TranscriptionResults& results,
                          const std::optional<std::vector<WordTiming>>& confirmedWords = std::nullopt);

/// The words of `second` that agree with `first` from the start on, whatever their case and punctuation.
std::vector<WordTiming> findLongestCommonPrefix(const std::vector<WordTiming>& first,
                                                const std::vector<WordTiming>& second);
/// The rest of `second`.
std::vector<WordTiming> findLongestDifferentSuffix(const std::vector<WordTiming>& first,
                                                   const std::vector<WordTiming>& second);

/// A line a segment: "[1.50 --> 2.25] text", or the text alone.
std::vector<std::string> formatSegments(const std::vector<TranscriptionSegment>& segments,
                                        bool withTimestamps = true);

} // namespace auralex::TranscriptionUtilities
