#pragma once

#include "LavenaCore/Calls/SpeechSegmenter.h"

#include <cstddef>
#include <optional>
#include <span>
#include <string>
#include <vector>

/// An audio file as the commands see it: 16 kHz mono samples.
namespace lavena::cli {

/// The whole file, audible, given as the user typed it. Throws CommandError, also when he named none.
std::vector<float> readRecording(const std::optional<std::string>& file);
/// Louder where it was made at the back of a hall, say, and hardly a word would count as speech.
std::vector<float> audible(std::vector<float> recording);

double duration(std::size_t samples); ///< seconds

/// The speech in a recording, cut as in a live meeting.
std::vector<Utterance> utterances(std::span<const float> recording);
double start(const Utterance& utterance); ///< seconds from the start of the recording
double end(const Utterance& utterance);

} // namespace lavena::cli
