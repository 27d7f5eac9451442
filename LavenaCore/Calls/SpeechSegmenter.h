#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace lavena {

/// A stretch of speech, usually with a little sound before it and the silence that ended it.
struct Utterance {
    std::int64_t startSample = 0; ///< position of the first sample; never negative
    std::vector<float> samples;

    bool operator==(const Utterance&) const = default;
};

/// Cuts a stream of mono sound into utterances. Sound counts as speech if it is clearly louder than the
/// background noise. Positions count samples from the start of the stream. Not thread-safe.
class SpeechSegmenter {
public:
    struct Config {
        int sampleRate = 16'000;
        double frameDuration = 0.03; ///< seconds over which the level is measured
        float minThreshold = 0.006f; ///< the quietest level that can be speech, see rms()
        float noiseRatio = 3;        ///< how many times louder than the noise speech must be
        double silenceToClose = 0.7; ///< seconds of silence that end an utterance
        double minSpeech = 0.25;     ///< seconds of speech that an utterance needs
        double maxUtterance = 25;    ///< seconds after which an utterance is split if speech goes on
        double preRoll = 0.2;        ///< seconds of sound kept from before the first speech
    };

    SpeechSegmenter() : SpeechSegmenter(Config()) {}
    explicit SpeechSegmenter(const Config& config);

    const Config& config() const { return config_; }
    /// Changes `Config::minThreshold` for the sound fed from now on.
    void setMinThreshold(float threshold) { config_.minThreshold = threshold; }
    float currentNoiseFloor() const { return noiseFloor_; }
    /// Returns the position of the next sample to be fed.
    std::int64_t position() const { return consumed_ + std::int64_t(pending_.size()); }
    /// Returns where the unfinished utterance begins or, if nobody is speaking, position(). All earlier
    /// utterances have been returned.
    std::int64_t completedUntil() const { return inSpeech_ ? openUtteranceStart_ : position(); }

    /// Returns the utterances that end with these samples.
    std::vector<Utterance> feed(std::span<const float> samples);
    /// Does nearly the same as feeding `count` zeros, but faster, and keeps the estimated noise level.
    std::vector<Utterance> advanceSilence(std::int64_t count);
    /// Ends the unfinished utterance and returns it, if it has enough speech. More sound may follow.
    std::optional<Utterance> flush();

    /// Returns the level of the samples, from 0 to 1. It is their root mean square, or 0 if there are none.
    static float rms(std::span<const float> samples);

private:
    /// Whether the samples change the estimated level of the background noise.
    enum class NoiseEstimate { adapts, stays };
    std::vector<Utterance> process(std::span<const float> samples, NoiseEstimate estimate);
    std::optional<Utterance> processFrame(std::span<const float> frame, NoiseEstimate estimate);
    Utterance split();
    std::optional<Utterance> close();

    Config config_;
    std::size_t frameSize_;
    std::vector<float> pending_;       ///< samples that don't fill a frame yet
    std::int64_t consumed_ = 0;        ///< number of samples in whole frames so far
    float noiseFloor_ = 0.002f;        ///< estimated level of the background noise
    std::vector<float> recentSilence_; ///< the latest silence outside an utterance, for the pre-roll
    std::vector<float> openUtterance_;
    std::int64_t openUtteranceStart_ = 0;
    bool inSpeech_ = false;
    int speechFrames_ = 0;
    int silenceFrames_ = 0; ///< silent frames at the end of the open utterance
};

} // namespace lavena
