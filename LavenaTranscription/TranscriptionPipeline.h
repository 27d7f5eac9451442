#pragma once

#include "LavenaCore/Calls/EchoSuppressor.h"
#include "LavenaCore/Calls/HallucinationFilter.h"
#include "LavenaCore/Calls/SideSegmenter.h"
#include "LavenaCore/Calls/SpeechSegmenter.h"
#include "LavenaCore/Records/Segment.h"
#include "LavenaCore/Records/Speaker.h"
#include "Platform/System/Date.h"
#include "Platform/Tasks/Stream.h"
#include "Platform/Tasks/Task.h"

#include <cstdint>
#include <deque>
#include <exception>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <utility>
#include <vector>

namespace lavena {

class AudioSource;
class SpeakerAudioBuffer;
class SpeechTranscriber;
class TranscriptStore;
struct TimedSamples;

/// Writes one meeting into the database while it goes on: the sound of its sources is cut into utterances,
/// recognised one after the other and stored. Times are seconds from the meeting's start. What can't be
/// stored, on a full disk, say, is kept and tried again with the next utterance and at the end.
///
/// Set the callbacks, then start(), and at the end stop() and drain(): from one thread, and not from a
/// callback. The callbacks run on the pipeline's own threads, several at once, with no lock held, and must
/// not throw.
class TranscriptionPipeline {
public:
    /// With `speakerAudio`, what the others say is also kept there, and their words are stored with times.
    TranscriptionPipeline(std::shared_ptr<TranscriptStore> store, std::int64_t meetingId,
                          platform::Date meetingStart, std::shared_ptr<SpeechTranscriber> transcriber,
                          HallucinationFilter filter, bool echoSuppression,
                          std::shared_ptr<SpeakerAudioBuffer> speakerAudio = nullptr);
    ~TranscriptionPipeline(); ///< stops and drains
    TranscriptionPipeline(const TranscriptionPipeline&) = delete;
    TranscriptionPipeline& operator=(const TranscriptionPipeline&) = delete;

    std::function<void(const Segment&)> onSegment;      ///< stored
    std::function<void(std::exception_ptr)> onError;    ///< an utterance was not recognised or not stored
    std::function<void(std::int64_t)> onBacklogChange;  ///< utterances not yet done with
    std::function<void(std::int64_t)> onEchoSuppressed; ///< all microphone utterances dropped so far
    std::function<void(Speaker, std::exception_ptr)> onSourceError;

    /// Starts the sources in their order. When one fails, what the others heard is processed and the failure
    /// thrown. Once only.
    void start(std::vector<std::shared_ptr<AudioSource>> sources);
    /// Ends the sources. What they heard is still being recognised.
    void stop();
    /// Returns once every utterance is recognised and stored, after stop(). False when some can't be stored:
    /// the next call tries them again.
    bool drain();

    /// How long nobody has spoken on that side, also when nothing comes from there any more. Any thread.
    double silentSeconds(Speaker speaker);

private:
    struct Item {
        Speaker speaker;
        Utterance utterance;
    };

    struct Side {
        SideSegmenter segmenter;
        double heardAt = 0; ///< when its last sound came
    };

    double meetingSeconds() const; ///< now
    double provenSeconds() const;
    bool othersSpeak() const;
    void ingest(const TimedSamples& sound, Speaker speaker);
    void enqueue(std::vector<Item> items, std::unique_lock<std::mutex> lock);
    bool keepsWords(Speaker speaker) const;
    void recognise(const Item& item);
    void accept(TranscribedUtterance utterance);
    void persist(std::vector<TranscribedUtterance> utterances);

    const std::shared_ptr<TranscriptStore> store_;
    const std::int64_t meetingId_;
    const double startTime_; ///< of the meeting, by the clock that stands still while the machine sleeps
    const std::shared_ptr<SpeechTranscriber> transcriber_;
    const HallucinationFilter filter_;
    const bool echoSuppression_;
    const std::shared_ptr<SpeakerAudioBuffer> speakerAudio_;

    std::vector<std::shared_ptr<AudioSource>> sources_;
    platform::Stream<Item> queue_;
    platform::Task<> worker_, ticker_;

    std::mutex mutex_; ///< for what follows, and the order in which `speakerAudio_` grows
    std::map<Speaker, Side> sides_;
    EchoSuppressor suppressor_;
    std::multiset<std::int64_t> backlog_; ///< first samples of the utterances not yet done with

    std::mutex storing_; ///< held while storing, for the order in which that happens
    std::deque<TranscribedUtterance> unstored_;
};

} // namespace lavena
