#include "LavenaAudio/AudioCaptureError.h"

namespace lavena {

namespace {

std::string message(AudioCaptureError::Case kind, const std::string& reason) {
    using Case = AudioCaptureError::Case;
    switch (kind) {
    case Case::deviceChangeFailed:
        return "Recording cannot go on with another microphone: " + reason;
    case Case::engine:
        return "Recording cannot begin: " + reason;
    case Case::microphoneDenied:
        return "The microphone may not be used.";
    case Case::noInputDevice:
        return "There is no microphone.";
    case Case::noDisplay: // some systems record this sound along with a display's picture
        return "The other programs' sound cannot be recorded.";
    }
    return reason;
}

} // namespace

AudioCaptureError::AudioCaptureError(Case kind, const std::string& reason)
    : Error(message(kind, reason)), kind(kind), reason(reason) {}

} // namespace lavena
