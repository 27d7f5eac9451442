#pragma once

#include "LavenaAudio/AudioSource.h"
#include "LavenaCore/Storage/TranscriptStore.h"
#include "LavenaTranscription/SpeechTranscriber.h"
#include "Platform/System/Files.h"

#include <algorithm>
#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

/// Delivers sound when told to.
class ManualSource : public lavena::AudioSource {
public:
    explicit ManualSource(lavena::Speaker speaker, std::function<void()> onStart = {})
        : speaker_(speaker), onStart_(std::move(onStart)) {}

    lavena::Speaker speaker() const override { return speaker_; }
    void start() override {
        if (onStart_) onStart_();
    }
    void stop() override { stopped = true; }

    /// Without a time, the samples count as just recorded.
    void deliver(std::span<const float> samples, std::optional<double> time = {}) {
        for (std::size_t at = 0; at < samples.size(); at += 1600) {
            onSamples({samples.subspan(at, std::min<std::size_t>(1600, samples.size() - at)), time});
            if (time) *time += 0.1;
        }
    }
    /// Delivers 1.2 s of sound and 1.2 s of silence, which ends the utterance.
    void speak(float loudness = 0.1f, std::optional<double> time = {}) {
        std::vector<float> sound(spokenSamples);
        std::fill_n(sound.begin(), spokenSamples / 2, loudness);
        deliver(sound, time);
    }
    static constexpr int spokenSamples = 38'400; ///< what speak() delivers

    std::atomic<bool> stopped = false;

private:
    lavena::Speaker speaker_;
    std::function<void()> onStart_;
};

/// Returns what the script makes of the samples.
class ScriptedTranscriber : public lavena::SpeechTranscriber {
public:
    using Script = std::function<lavena::RecognisedSpeech(std::span<const float>)>;
    explicit ScriptedTranscriber(Script script) : script_(std::move(script)) {}

    std::string transcribe(std::span<const float> samples) override { return script_(samples).text; }
    lavena::RecognisedSpeech transcribeWithRoughTimes(std::span<const float> samples) override {
        return script_(samples);
    }
    lavena::RecognisedSpeech transcribeWords(std::span<const float> samples) override {
        return script_(samples);
    }

private:
    Script script_;
};

/// A temporary database with one meeting. The meeting begins once the database exists, as a slow disk may
/// take a while to create it. So `startedAt` is declared after `store`.
struct MeetingDatabase {
    explicit MeetingDatabase(double startedSecondsAgo = 0)
        : startedAt(platform::Date::now() - startedSecondsAgo),
          meetingId(store->createMeeting("Call", startedAt).id) {}

    const platform::TemporaryFolder folder;
    const std::shared_ptr<lavena::TranscriptStore> store =
        std::make_shared<lavena::TranscriptStore>(folder / "lavena.sqlite");
    const platform::Date startedAt;
    const std::int64_t meetingId;
};
