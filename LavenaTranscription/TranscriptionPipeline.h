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

/// Transcribes one meeting into the database while it goes on: cuts the sound of its sources into utterances,
/// recognises them one at a time and stores them. Times are seconds from the meeting's start. Utterances that
/// can't be stored, say on a full disk, are kept and retried with the next one and at the end.
///
/// Set the callbacks, then call start(), and at the end stop() and drain(), all from one thread and not from
/// a callback. The callbacks run on various threads, several at once, with no lock held, and must not throw.
class TranscriptionPipeline {
public:
    /// With `speakerAudio`, the others' sound is also kept there, and their words are stored with times.
    TranscriptionPipeline(std::shared_ptr<TranscriptStore> store, std::int64_t meetingId,
                          platform::Date meetingStart, std::shared_ptr<SpeechTranscriber> transcriber,
                          HallucinationFilter filter, bool echoSuppression,
                          std::shared_ptr<SpeakerAudioBuffer> speakerAudio = nullptr);
    ~TranscriptionPipeline(); ///< stops and drains
    TranscriptionPipeline(const TranscriptionPipeline&) = delete;
    TranscriptionPipeline& operator=(const TranscriptionPipeline&) = delete;

    std::function<void(const Segment&)> onSegment;      ///< a segment was stored
    std::function<void(std::exception_ptr)> onError;    ///< an utterance couldn't be recognised or stored
    std::function<void(std::int64_t)> onBacklogChange;  ///< utterances still to be recognised
    std::function<void(std::int64_t)> onEchoSuppressed; ///< microphone utterances dropped so far
    std::function<void(Speaker, std::exception_ptr)> onSourceError;

    /// Starts the sources in order. If one fails, processes what the others have recorded and throws the
    /// failure. Call it once.
    void start(std::vector<std::shared_ptr<AudioSource>> sources);
    /// Stops the sources. What they recorded is still being recognised.
    void stop();
    /// Call it after stop(). Returns once every utterance is recognised and stored, or false if some can't be
    /// stored; the next call retries them.
    bool drain();

    /// How long nobody has spoken on that side, even if its source has stopped delivering. Thread-safe.
    double silentSeconds(Speaker speaker);

private:
    struct Item {
        Speaker speaker;
        Utterance utterance;
    };

    struct Side {
        SideSegmenter segmenter;
        double heardAt = 0; ///< when sound last arrived
    };

    double meetingSeconds() const; ///< now
    double suppressorSeconds() const;
    bool areOthersSpeaking() const;
    void ingest(const TimedSamples& sound, Speaker speaker);
    void enqueue(std::vector<Item> items, std::unique_lock<std::mutex> lock);
    bool keepsWords(Speaker speaker) const;
    void recognise(const Item& item);
    void accept(TranscribedUtterance utterance);
    void persist(std::vector<TranscribedUtterance> utterances);

    const std::shared_ptr<TranscriptStore> store_;
    const std::int64_t meetingId_;
    const double startTime_; ///< of the meeting, by the clock that stops while the computer sleeps
    const std::shared_ptr<SpeechTranscriber> transcriber_;
    const HallucinationFilter filter_;
    const bool echoSuppression_;
    const std::shared_ptr<SpeakerAudioBuffer> speakerAudio_;

    std::vector<std::shared_ptr<AudioSource>> sources_;
    platform::Stream<Item> queue_;
    platform::Task<> worker_, ticker_;

    std::mutex mutex_; ///< for the members below, and the order of appends to `speakerAudio_`
    std::map<Speaker, Side> sides_;
    EchoSuppressor suppressor_;
    std::multiset<std::int64_t> backlog_; ///< first samples of the utterances still to be recognised

    std::mutex storeMutex_; ///< held while storing, to keep the utterances in order
    std::deque<TranscribedUtterance> unstored_;
};

} // namespace lavena
