#pragma once

#include "LavenaCore/Calls/SpeechSegmenter.h"

#include <cstddef>
#include <optional>
#include <span>
#include <string>
#include <vector>

/// An audio file as the commands see it: 16 kHz mono samples.
namespace lavena::cli {

/// Reads the whole file that the user named, made audible. Throws CommandError, also if they named none.
std::vector<float> readRecording(const std::optional<std::string>& file);
/// Amplifies a recording that is too quiet to count as speech, say from the back of a hall.
std::vector<float> amplified(std::vector<float> recording);

double duration(std::size_t samples); ///< seconds

/// Cuts the speech out of a recording as in a live meeting.
std::vector<Utterance> utterances(std::span<const float> recording);
double start(const Utterance& utterance); ///< seconds from the start of the recording
double end(const Utterance& utterance);

} // namespace lavena::cli
