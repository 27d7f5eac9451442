#pragma once

#include "Auralex/Models/TranscriptionResult.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

/// Helpers for finished results.
namespace auralex::TranscriptionUtilities {

/// Returns the segment with later times: `seekTime` seconds or `seekOffsetIndex` samples are added to them.
TranscriptionSegment updateSegmentTimings(TranscriptionSegment segment, float seekTime);
TranscriptionSegment updateSegmentTimingsBySamples(TranscriptionSegment segment,
                                                   std::int64_t seekOffsetIndex);

/// Returns whether any of the segments has the same start as `segment`, regardless of its text.
bool contains(const std::vector<TranscriptionSegment>& segments, const TranscriptionSegment& segment);

/// Merges several results into one. Null results are skipped. If `confirmedWords` is given, the text consists
/// of these words.
std::shared_ptr<TranscriptionResult>
mergeTranscriptionResults(const TranscriptionResults& results,
                          const std::optional<std::vector<WordTiming>>& confirmedWords = std::nullopt);

/// Returns the first words of `second` that agree with those of `first`, ignoring case and punctuation.
std::vector<WordTiming> findLongestCommonPrefix(const std::vector<WordTiming>& first,
                                                const std::vector<WordTiming>& second);
/// Returns the words of `second` that remain without its longest common prefix with `first`.
std::vector<WordTiming> findLongestDifferentSuffix(const std::vector<WordTiming>& first,
                                                   const std::vector<WordTiming>& second);

/// Returns one line per segment, such as "[1.50 --> 2.25] Hello", or only "Hello" without timestamps.
std::vector<std::string> formatSegments(const std::vector<TranscriptionSegment>& segments,
                                        bool withTimestamps = true);

} // namespace auralex::TranscriptionUtilities
