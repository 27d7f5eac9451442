#pragma once

#include <optional>
#include <string>
#include <vector>

namespace platform {
class Json;
}

namespace vantor {

/// What the Transcribe Lite networks are made for.
namespace NemotronTranscribeLiteConfig {
constexpr int sampleRate = 16000;
constexpr int hopLength = 160; ///< samples a mel frame
constexpr int nFFT = 512;
constexpr int winLength = 400;
constexpr int nMels = 128;
constexpr int stack = 8; ///< mel frames an encoder frame
// The encoder hears 40 s at a time, and up to 4 s more on each side.
constexpr int coreMelFrames = 4000;
constexpr int contextMelFrames = 400;
constexpr int windowMelFrames = coreMelFrames + 2 * contextMelFrames;
constexpr int coreEncoderFrames = coreMelFrames / stack;
constexpr int contextEncoderFrames = contextMelFrames / stack;
constexpr int windowEncoderFrames = windowMelFrames / stack;
constexpr int encoderChannels = 1280;
constexpr double encoderFrameSeconds = 0.08;
constexpr double ctcFrameSeconds = 0.04;
constexpr int blankId = 23862; ///< and the size of the vocabulary
constexpr const char* wordStart = "▁";
constexpr float speakerActivityThreshold = 0.5f;
constexpr int minSpeakerFrames = 25;    ///< who speaks less isn't there
constexpr int speakerSearchFrames = 12; ///< around a word
} // namespace NemotronTranscribeLiteConfig

struct NemotronTranscribeLiteWord {
    std::string text;
    double start = 0; ///< seconds
    std::optional<int> speaker = {};

    static NemotronTranscribeLiteWord fromJson(const platform::Json& json);
    platform::Json toJson() const;
    bool operator==(const NemotronTranscribeLiteWord&) const = default;
};

struct NemotronTranscribeLiteResult {
    /// Seconds that the stages took.
    struct Timings {
        double encoderSeconds = 0;
        double ctcSeconds = 0;
        std::optional<double> diarizerSeconds = {}; ///< beside the others, and with loading
        double totalSeconds = 0;
    };
    /// What somebody says until somebody else speaks.
    struct Turn {
        std::optional<int> speaker;
        double start = 0;
        std::vector<NemotronTranscribeLiteWord> words;
        std::string text() const;
        bool operator==(const Turn&) const = default;
    };

    std::vector<NemotronTranscribeLiteWord> words;
    double durationSeconds = 0; ///< of the sound
    Timings timings;

    std::string text() const;
    std::vector<Turn> turns() const;
    /// How many times faster than the sound plays.
    double rtfx() const { return timings.totalSeconds > 0 ? durationSeconds / timings.totalSeconds : 0; }
};

} // namespace vantor
