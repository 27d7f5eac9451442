#pragma once

#include "VantorAudio/TranscribeLite/NemotronTranscribeLiteResult.h"

#include <cstdint>
#include <span>
#include <vector>

/// Finds who said each word, from how likely each speaker is to speak in each frame. Tables hold the values
/// of one frame after another, one a speaker.
namespace vantor::NemotronTranscribeLiteSpeakers {

/// The mean of every `factor` frames; the last ones may be fewer.
std::vector<float> downsample(std::span<const float> probabilities, std::int64_t frames,
                              std::int64_t speakers, std::int64_t factor);
/// So many frames: the last one is repeated, or those behind are cut off.
std::vector<float> align(std::vector<float> activity, std::int64_t speakers, std::int64_t frames);
/// Silences who is above the threshold in too few frames.
std::vector<float> dropShortSpeakers(std::vector<float> activity, std::int64_t speakers, float threshold,
                                     std::int64_t minFrames);

/// One a word: who is loudest near its start, else who said the word before. `diarizerFrames` are of 10 ms.
std::vector<int> speakers(std::span<const NemotronTranscribeLiteWord> words,
                          std::span<const float> probabilities, std::int64_t diarizerFrames,
                          std::int64_t encoderFrames, std::int64_t speakers);

} // namespace vantor::NemotronTranscribeLiteSpeakers
