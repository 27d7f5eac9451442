#include "Auralex/Audio/VADAudioChunker.h"

#include "Auralex/Audio/EnergyVAD.h"
#include "Auralex/Models/Logging.h"
#include "Auralex/Models/WhisperError.h"

#include <fmt/format.h>

#include <algorithm>

namespace auralex {

VADAudioChunker::VADAudioChunker(std::int64_t maxIgnoredSamples,
                                 std::shared_ptr<const VoiceActivityDetector> vad)
    : maxIgnoredSamples_(maxIgnoredSamples), vad_(vad ? std::move(vad) : std::make_shared<EnergyVAD>()) {}

std::vector<AudioChunk> VADAudioChunker::chunkAll(std::span<const float> audioArray,
                                                  std::int64_t maxChunkLength,
                                                  const std::optional<DecodingOptions>& decodeOptions) const {
    const std::int64_t count = std::ssize(audioArray);
    if (count <= maxChunkLength) return {AudioChunk(0, audioArray)};

    std::vector<AudioChunk> chunks;
    for (const AudioClip& clip : decodeOptions.value_or(DecodingOptions()).prepareSeekClips(count)) {
        // Doesn't subtract `clip.start`: it may be the least integer, if NaN was given, and would overflow.
        if (clip.start >= clip.end - maxIgnoredSamples_) continue;
        if (clip.start < 0 || clip.start >= count)
            throw WhisperError(WhisperError::Case::audioProcessingFailed,
                               "startIndex is outside the buffer size");
        const std::int64_t clipEnd = std::min(clip.end, count);
        for (std::int64_t start = clip.start; clipEnd - start > maxIgnoredSamples_;) {
            const bool mustBeCut = start + maxChunkLength < clipEnd;
            const std::int64_t end =
                mustBeCut ? splitPoint(audioArray, start, start + maxChunkLength) : clipEnd;
            if (end <= start) break;
            Logging::debug(fmt::format("Found chunk from {:.2f} to {:.2f}",
                                       static_cast<float>(start) / Constants::sampleRate,
                                       static_cast<float>(end) / Constants::sampleRate));
            chunks.emplace_back(start, audioArray.subspan(start, end - start));
            start = end;
        }
    }
    return chunks;
}

std::int64_t VADAudioChunker::splitPoint(std::span<const float> audioArray, std::int64_t start,
                                         std::int64_t end) const {
    // Searches only the second half, so that a cut leaves a chunk of at least half the maximum length.
    const std::int64_t middle = start + (end - start) / 2;
    const auto silence =
        vad_->findLongestSilence(vad_->voiceActivity(audioArray.subspan(middle, end - middle)));
    if (!silence) return end;
    return middle + vad_->voiceActivityIndexToAudioSampleIndex((silence->startIndex + silence->endIndex) / 2);
}

} // namespace auralex
