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

/// Transcribes one meeting while it goes on. Cuts the sound of its sources into utterances, recognises them
/// one at a time, and stores their text in the database. Utterances that can't be stored, for example because
/// the disk is full, are kept in memory and stored later.
///
/// Set the callbacks, then call start(). At the end of the meeting, call stop(), then drain(). Call all of
/// these on one thread, and not from a callback. The callbacks run on several threads, even at the same time,
/// and must not throw.
class TranscriptionPipeline {
public:
    /// With `echoSuppression`, the other people's words are removed from what the microphone heard. Pass
    /// `speakerAudio` to tell the other people apart by their voices: the pipeline then adds their sound to
    /// this buffer, and stores the times of their words.
    TranscriptionPipeline(std::shared_ptr<TranscriptStore> store, std::int64_t meetingId,
                          platform::Date meetingStart, std::shared_ptr<SpeechTranscriber> transcriber,
                          HallucinationFilter filter, bool echoSuppression,
                          std::shared_ptr<SpeakerAudioBuffer> speakerAudio = nullptr);
    ~TranscriptionPipeline(); ///< calls stop() and drain()
    TranscriptionPipeline(const TranscriptionPipeline&) = delete;
    TranscriptionPipeline& operator=(const TranscriptionPipeline&) = delete;

    std::function<void(const Segment&)> onSegment;      ///< a segment was stored
    std::function<void(std::exception_ptr)> onError;    ///< an utterance couldn't be recognised or stored
    std::function<void(std::int64_t)> onBacklogChange;  ///< number of utterances still to be recognised
    std::function<void(std::int64_t)> onEchoSuppressed; ///< number of utterances left out as echoes until now
    std::function<void(Speaker, std::exception_ptr)> onSourceError; ///< a source reported an error

    /// Starts the sources one after the other. If one fails, stops the others, transcribes what they have
    /// recorded, and throws the failure. Call it only once.
    void start(std::vector<std::shared_ptr<AudioSource>> sources);
    /// Stops the sources. Recognition of what they have recorded goes on in the background.
    void stop();
    /// Waits until every utterance is recognised and stored. Returns false if some can't be stored; the next
    /// call tries them again. Call it after stop().
    bool drain();

    /// Returns for how many seconds the user or the other people have been silent. If no sound arrives from
    /// them, that counts as silence. Returns 0 before start() and after stop(). Thread-safe.
    double silentSeconds(Speaker side);

private:
    struct QueuedUtterance {
        Speaker speaker;
        Utterance utterance;
    };

    /// The user's side of the meeting, or that of the other people.
    struct Side {
        SideSegmenter segmenter;
        double heardAt = 0; ///< when sound last arrived, in seconds from the meeting's start
    };

    double meetingSeconds() const;        ///< the current time, in seconds from the meeting's start
    double timeForEchoSuppressor() const; ///< `now` for the functions of `suppressor_`
    bool areOthersSpeaking() const;
    void ingest(const TimedSamples& sound, Speaker speaker);
    /// Puts the utterances into the queue of those to be recognised. `lock` holds `mutex_`, and is released
    /// before the callbacks are called.
    void enqueue(std::vector<QueuedUtterance> items, std::unique_lock<std::mutex> lock);
    bool storesWordTimes(Speaker speaker) const;
    void recognise(const QueuedUtterance& item);
    void accept(TranscribedUtterance utterance);
    void persist(std::vector<TranscribedUtterance> utterances);

    const std::shared_ptr<TranscriptStore> store_;
    const std::int64_t meetingId_;
    const double startTime_; ///< start of the meeting, by platform::clocks::steadySeconds()
    const std::shared_ptr<SpeechTranscriber> transcriber_;
    const HallucinationFilter filter_;
    const bool echoSuppression_;
    const std::shared_ptr<SpeakerAudioBuffer> speakerAudio_;

    std::vector<std::shared_ptr<AudioSource>> sources_;
    platform::Stream<QueuedUtterance> queue_;
    platform::Task<> worker_, ticker_;

    std::mutex mutex_; ///< protects the next three members, and keeps appends to `speakerAudio_` in order
    std::map<Speaker, Side> sides_;
    EchoSuppressor suppressor_;
    std::multiset<std::int64_t> backlogStarts_; ///< `startSample` of each utterance still to be recognised

    std::mutex storeMutex_; ///< held while storing, to keep the utterances in order
    /// Utterances waiting to be stored, oldest first.
    std::deque<TranscribedUtterance> unstored_;
};

} // namespace lavena
