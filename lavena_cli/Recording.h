#pragma once

#include "LavenaCore/Calls/SpeechSegmenter.h"

#include <cstddef>
#include <optional>
#include <span>
#include <string>
#include <vector>

/// Reads recordings and finds the speech in them. Recordings are 16 kHz mono samples.
namespace lavena::cli {

/// Reads the file that the user has named, and amplifies it if it is too quiet. Throws CommandError if that
/// fails, or if the user has named no file (nullopt).
std::vector<float> readRecording(const std::optional<std::string>& file);
/// Amplifies a recording if its speech is too quiet to be found, for example from the back of a hall.
std::vector<float> amplified(std::vector<float> recording);

double duration(std::size_t samples); ///< the length of this many samples, in seconds

/// Returns the utterances in a recording, found as in a live meeting.
std::vector<Utterance> utterances(std::span<const float> recording);
double start(const Utterance& utterance); ///< in seconds from the start of the recording
double end(const Utterance& utterance);

} // namespace lavena::cli
