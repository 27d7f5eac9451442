#include "LavenaAudio/AudioCaptureError.h"

namespace lavena {

namespace {

std::string message(AudioCaptureError::Case kind, const std::string& reason) {
    using Case = AudioCaptureError::Case;
    switch (kind) {
    case Case::deviceChangeFailed:
        return "Could not continue recording with another microphone: " + reason;
    case Case::engine:
        return "Could not start recording: " + reason;
    case Case::microphoneDenied:
        return "Microphone permission is missing.";
    case Case::noInputDevice:
        return "No microphone found.";
    case Case::noDisplay: // some systems record this sound along with a display's picture
        return "No system audio found to capture.";
    }
    return reason;
}

} // namespace

AudioCaptureError::AudioCaptureError(Case kind, const std::string& reason)
    : Error(message(kind, reason)), kind(kind), reason(reason) {}

} // namespace lavena
