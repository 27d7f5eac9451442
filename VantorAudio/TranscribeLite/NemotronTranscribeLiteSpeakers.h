#pragma once

#include "VantorAudio/TranscribeLite/NemotronTranscribeLiteResult.h"

#include <cstdint>
#include <span>
#include <vector>

/// Finds out who said each word, from the probability that each speaker talks in each frame. Tables are
/// row-major: one row per frame, one column per speaker.
namespace vantor::NemotronTranscribeLiteSpeakers {

/// Averages every `factor` frames; the last group may be smaller.
std::vector<float> downsample(std::span<const float> probabilities, std::int64_t frames,
                              std::int64_t speakerCount, std::int64_t factor);
/// Returns exactly `frames` frames: repeats the last one if there are too few, or cuts off surplus ones.
std::vector<float> align(std::vector<float> activity, std::int64_t speakerCount, std::int64_t frames);
/// Sets a speaker's values to 0 if too few of them are above the threshold.
std::vector<float> dropShortSpeakers(std::vector<float> activity, std::int64_t speakerCount, float threshold,
                                     std::int64_t minFrames);

/// Returns one speaker per word: the most active one near its start, or else the previous word's.
/// `probabilities` has `diarizerFrames` rows, each for 10 ms. An encoder frame lasts 80 ms.
std::vector<int> speakers(std::span<const NemotronTranscribeLiteWord> words,
                          std::span<const float> probabilities, std::int64_t diarizerFrames,
                          std::int64_t encoderFrames, std::int64_t speakerCount);

} // namespace vantor::NemotronTranscribeLiteSpeakers
