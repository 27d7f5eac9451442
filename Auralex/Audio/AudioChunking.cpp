#include "Auralex/Audio/AudioChunking.h"

#include "Auralex/Models/Constants.h"
#include "Auralex/Models/Logging.h"
#include "Auralex/Text/TranscriptionUtilities.h"

#include <fmt/format.h>

namespace auralex {

TranscriptionResults
AudioChunking::updateSeekOffsetsForResults(const std::vector<Outcome<TranscriptionResults>>& chunkedResults,
                                           const std::vector<AudioChunk>& audioChunks) {
    TranscriptionResults shiftedResults;
    for (std::size_t i = 0; i < chunkedResults.size(); ++i) {
        try {
            const std::int64_t firstSample = audioChunks.at(i).seekOffsetIndex;
            const float seekTime = static_cast<float>(firstSample) / Constants::sampleRate;
            // A failed chunk throws here, and leaves a gap in the results.
            for (const auto& result : chunkedResults[i].get()) {
                result->segments.modify([&](std::vector<TranscriptionSegment>& segments) {
                    for (TranscriptionSegment& segment : segments)
                        segment = TranscriptionUtilities::updateSegmentTimings(std::move(segment), seekTime);
                });
                result->seekTime.set(seekTime);
                shiftedResults.push_back(result);
            }
        } catch (const std::exception& failure) {
            Logging::error(fmt::format("Error transcribing chunk {}: {}", i, failure.what()));
        }
    }
    return shiftedResults;
}

} // namespace auralex
