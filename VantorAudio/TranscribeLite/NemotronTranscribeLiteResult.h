#pragma once

#include <optional>
#include <string>
#include <vector>

namespace platform {
class Json;
}

namespace vantor {

/// Constants of the Transcribe Lite networks.
namespace NemotronTranscribeLiteConfig {
constexpr int sampleRate = 16000;
constexpr int hopLength = 160; ///< samples per mel frame
constexpr int nFFT = 512;
constexpr int winLength = 400;
constexpr int nMels = 128;
constexpr int stack = 8; ///< mel frames that the encoder combines into one of its own frames
// The encoder processes 40 s at a time, with up to 4 s of context on each side.
constexpr int coreMelFrames = 4000;
constexpr int contextMelFrames = 400;
constexpr int windowMelFrames = coreMelFrames + 2 * contextMelFrames;
constexpr int coreEncoderFrames = coreMelFrames / stack;
constexpr int contextEncoderFrames = contextMelFrames / stack;
constexpr int windowEncoderFrames = windowMelFrames / stack;
constexpr int encoderChannels = 1280;
constexpr double encoderFrameSeconds = 0.08;
constexpr double ctcFrameSeconds = 0.04; ///< each encoder frame yields two tokens
constexpr int vocabularySize = 23862;
constexpr int blankId = vocabularySize;          ///< the token for no text; follows the last real token
constexpr const char* wordStart = "▁";           ///< marks a token that begins a word
constexpr float speakerActivityThreshold = 0.5f; ///< probability above which a speaker is considered to talk
constexpr int minSpeakerFrames = 25;             ///< speakers with less than 2 s of speech are ignored
constexpr int speakerSearchFrames = 12;          ///< how far from a word's start to look for its speaker
} // namespace NemotronTranscribeLiteConfig

/// A recognised word with its time and, if determined, its speaker.
struct NemotronTranscribeLiteWord {
    std::string text;
    double start = 0; ///< seconds from the recording's start
    std::optional<int> speaker = {};

    static NemotronTranscribeLiteWord fromJson(const platform::Json& json);
    platform::Json toJson() const;
    bool operator==(const NemotronTranscribeLiteWord&) const = default;
};

/// The transcription of a recording.
struct NemotronTranscribeLiteResult {
    /// The duration of each stage.
    struct Timings {
        double encoderSeconds = 0;
        double ctcSeconds = 0;
        std::optional<double> diarizerSeconds = {}; ///< includes loading; runs in parallel with the others
        double totalSeconds = 0;
    };
    /// Consecutive words of one speaker.
    struct Turn {
        std::optional<int> speaker;
        double start = 0;
        std::vector<NemotronTranscribeLiteWord> words;
        std::string text() const;
        bool operator==(const Turn&) const = default;
    };

    std::vector<NemotronTranscribeLiteWord> words;
    double durationSeconds = 0; ///< duration of the sound
    Timings timings;

    std::string text() const;
    /// Groups consecutive words of the same speaker.
    std::vector<Turn> turns() const;
    /// Returns the speed as a multiple of real time.
    double rtfx() const { return timings.totalSeconds > 0 ? durationSeconds / timings.totalSeconds : 0; }
};

} // namespace vantor
