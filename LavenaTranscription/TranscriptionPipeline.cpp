#include "LavenaTranscription/TranscriptionPipeline.h"

#include "LavenaAudio/AudioSource.h"
#include "LavenaAudio/SpeakerAudioBuffer.h"
#include "LavenaCore/Storage/TranscriptStore.h"
#include "LavenaTranscription/SpeechTranscriber.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace lavena {

using platform::clocks::steadySeconds;

namespace {

constexpr double sampleRate = 16'000;
/// Gaps of up to this many samples in a source's sound are ignored. Longer ones count as silence.
constexpr std::int64_t toleratedGap = 8000; // half a second
/// Seconds without sound after which a source counts as gone. A restarting sound server may take that long.
constexpr double sourceTimeout = 10;
/// An utterance usually ends with more silence than this, in seconds. If the other people begin to speak only
/// during this silence, the utterance can't contain an echo of their words.
constexpr double trailingSilence = 0.5;
static_assert(trailingSilence < SpeechSegmenter::Config().silenceToClose);

} // namespace

TranscriptionPipeline::TranscriptionPipeline(std::shared_ptr<TranscriptStore> store, std::int64_t meetingId,
                                             platform::Date meetingStart,
                                             std::shared_ptr<SpeechTranscriber> transcriber,
                                             HallucinationFilter filter, bool echoSuppression,
                                             std::shared_ptr<SpeakerAudioBuffer> speakerAudio)
    : store_(std::move(store)),
      meetingId_(meetingId),
      startTime_(steadySeconds() - std::max(0.0, platform::Date::now() - meetingStart)),
      transcriber_(std::move(transcriber)),
      filter_(std::move(filter)),
      echoSuppression_(echoSuppression),
      speakerAudio_(std::move(speakerAudio)) {}

TranscriptionPipeline::~TranscriptionPipeline() {
    stop();
    drain();
}

double TranscriptionPipeline::meetingSeconds() const { return steadySeconds() - startTime_; }

/// Returns what the clock of the echo suppressor shows now. The suppressor holds the user's words back for
/// some seconds of this clock, which stops while earlier speech isn't recognised yet: the words may be an
/// echo of that speech. Call this with the lock held.
double TranscriptionPipeline::timeForEchoSuppressor() const {
    const double now = meetingSeconds();
    // Find the time before which all speech has been recognised.
    double recognisedUntil = now;
    for (const auto& [speaker, side] : sides_)
        if (now - side.heardAt < sourceTimeout)
            recognisedUntil = std::min(recognisedUntil, double(side.segmenter.completedUntil()) / sampleRate);
    if (!backlogStarts_.empty())
        recognisedUntil = std::min(recognisedUntil, double(*backlogStarts_.begin()) / sampleRate);
    // The suppressor releases an utterance when this clock is `holdSeconds` past the utterance's end. All
    // utterances whose last word was spoken before `recognisedUntil` may be released.
    const double endOfReleasable = recognisedUntil + trailingSilence;
    return std::min(now, endOfReleasable + suppressor_.holdSeconds);
}

/// Returns whether an utterance of the others is going on. Call this with the lock held.
bool TranscriptionPipeline::areOthersSpeaking() const {
    const auto found = sides_.find(Speaker::others);
    if (found == sides_.end()) return false;
    const Side& others = found->second;
    const bool isLive = meetingSeconds() - others.heardAt < double(toleratedGap) / sampleRate;
    return isLive && others.segmenter.completedUntil() < others.segmenter.position();
}

void TranscriptionPipeline::start(std::vector<std::shared_ptr<AudioSource>> sources) {
    sources_ = std::move(sources);
    {
        std::lock_guard lock(mutex_);
        for (const auto& source : sources_)
            sides_.insert({source->speaker(), {SideSegmenter(source->speaker()), meetingSeconds()}});
    }
    for (const auto& source : sources_) {
        const Speaker speaker = source->speaker();
        source->onSamples = [this, speaker](const TimedSamples& sound) { ingest(sound, speaker); };
        source->onError = [this, speaker](const std::exception_ptr& error) {
            if (onSourceError) onSourceError(speaker, error);
        };
    }
    // The worker runs until the queue is finished and empty. It has a Cancellation of its own, which is never
    // set, because cancelling the caller must not lose speech.
    worker_ = platform::Task<>(
        [this] {
            while (const auto item = queue_.next()) {
                recognise(*item);
                std::unique_lock lock(mutex_);
                backlogStarts_.erase(backlogStarts_.find(item->utterance.startSample));
                const auto backlog = std::int64_t(backlogStarts_.size());
                lock.unlock();
                if (onBacklogChange) onBacklogChange(backlog);
            }
        },
        platform::Cancellation());
    if (echoSuppression_) {
        // Once a second, until drain() cancels this task, store the user's utterances that have been held
        // long enough.
        ticker_ = platform::Task<>(
            [this] {
                while (true) {
                    platform::sleepSeconds(1);
                    std::unique_lock lock(mutex_);
                    auto released = suppressor_.release(timeForEchoSuppressor());
                    lock.unlock();
                    if (!released.empty()) persist(std::move(released));
                }
            },
            platform::Cancellation());
    }
    try {
        for (const auto& source : sources_) source->start();
    } catch (...) {
        stop();
        drain();
        throw;
    }
}

void TranscriptionPipeline::stop() {
    for (const auto& source : std::exchange(sources_, {})) {
        source->onSamples = nullptr;
        source->onError = nullptr;
        source->stop();
    }
    std::unique_lock lock(mutex_);
    std::vector<QueuedUtterance> last;
    for (auto& [speaker, side] : std::exchange(sides_, {}))
        for (Utterance& utterance : side.segmenter.flush()) last.push_back({speaker, std::move(utterance)});
    enqueue(std::move(last), std::move(lock));
    queue_.finish();
}

bool TranscriptionPipeline::drain() {
    if (worker_) worker_.wait();
    if (ticker_) {
        ticker_.cancel();
        ticker_.wait(); // it may be storing an utterance
    }
    std::unique_lock lock(mutex_);
    auto held = suppressor_.flush();
    lock.unlock();
    persist(std::move(held));
    std::lock_guard storing(storeMutex_);
    return unstored_.empty();
}

double TranscriptionPipeline::silentSeconds(Speaker side) {
    std::lock_guard lock(mutex_);
    const auto found = sides_.find(side);
    if (found == sides_.end()) return 0;
    const auto& [segmenter, heardAt] = found->second;
    // Add up the silence at the end of the sound and the time since the last sound arrived.
    const std::int64_t silent = segmenter.completedUntil() - segmenter.lastUtteranceEnd();
    return double(silent) / sampleRate + meetingSeconds() - heardAt;
}

void TranscriptionPipeline::ingest(const TimedSamples& sound, Speaker speaker) {
    std::unique_lock lock(mutex_);
    const auto found = sides_.find(speaker);
    if (found == sides_.end()) return;
    auto& [segmenter, heardAt] = found->second;
    heardAt = meetingSeconds();
    const double duration = double(sound.samples.size()) / sampleRate;
    const double begin = sound.time ? *sound.time - startTime_ : heardAt - duration;
    const std::int64_t gap = std::int64_t(begin * sampleRate) - segmenter.position();
    const std::int64_t at = segmenter.position() + (gap > toleratedGap ? gap : 0);
    if (speaker == Speaker::others && speakerAudio_) speakerAudio_->append(sound.samples, at);
    std::vector<QueuedUtterance> items;
    for (Utterance& utterance :
         segmenter.feed(sound.samples, at, areOthersSpeaking(), sound.isFirstFromDevice))
        items.push_back({speaker, std::move(utterance)});
    enqueue(std::move(items), std::move(lock));
}

void TranscriptionPipeline::enqueue(std::vector<QueuedUtterance> items, std::unique_lock<std::mutex> lock) {
    auto backlog = std::int64_t(backlogStarts_.size());
    for (const QueuedUtterance& item : items) backlogStarts_.insert(item.utterance.startSample);
    lock.unlock();
    for (QueuedUtterance& item : items) {
        if (onBacklogChange) onBacklogChange(++backlog);
        queue_.push(std::move(item));
    }
}

/// Returns whether this side's words are stored with their times. The other people's words are, if their
/// voices are to be told apart. The times of the user's words only help to detect echoes.
bool TranscriptionPipeline::storesWordTimes(Speaker speaker) const {
    const bool tellsVoicesApart = speakerAudio_ != nullptr;
    return speaker == Speaker::others && tellsVoicesApart;
}

void TranscriptionPipeline::recognise(const QueuedUtterance& item) {
    const std::vector<float>& samples = item.utterance.samples;
    const double start = double(item.utterance.startSample) / sampleRate;
    RecognisedSpeech speech;
    try {
        if (storesWordTimes(item.speaker)) {
            speech = transcriber_->transcribeWords(samples);
            // transcribeWords() may change the text a little, which is only worth it for the word times.
            if (speech.words.empty()) speech.text = transcriber_->transcribe(samples);
        } else if (echoSuppression_) {
            speech = transcriber_->transcribeWithRoughTimes(samples);
        } else {
            speech.text = transcriber_->transcribe(samples);
        }
    } catch (...) {
        if (onError) onError(std::current_exception());
        return;
    }
    if (!filter_.accepts(speech.text)) return;
    for (TimedWord& word : speech.words) {
        word.start += start;
        word.end += start;
    }
    accept({item.speaker, start, start + double(samples.size()) / sampleRate, std::move(speech.text),
            std::move(speech.words)});
}

void TranscriptionPipeline::accept(TranscribedUtterance utterance) {
    if (!echoSuppression_) return persist({std::move(utterance)});
    std::unique_lock lock(mutex_);
    const std::int64_t before = suppressor_.suppressedCount();
    auto ready = suppressor_.submit(std::move(utterance), timeForEchoSuppressor());
    const std::int64_t suppressed = suppressor_.suppressedCount();
    lock.unlock();
    if (suppressed > before && onEchoSuppressed) onEchoSuppressed(suppressed);
    if (!ready.empty()) persist(std::move(ready));
}

/// Stores the utterances, after those that couldn't be stored before. An empty list only retries the latter.
void TranscriptionPipeline::persist(std::vector<TranscribedUtterance> utterances) {
    const bool isRetry = utterances.empty();
    std::vector<Segment> stored;
    std::exception_ptr failure;
    {
        std::lock_guard lock(storeMutex_);
        std::ranges::move(utterances, std::back_inserter(unstored_));
        try {
            for (; !unstored_.empty(); unstored_.pop_front()) {
                const TranscribedUtterance& next = unstored_.front();
                NewSegment segment{meetingId_, next.start, next.end, next.speaker, next.text, {}};
                if (storesWordTimes(next.speaker)) segment.words = next.words;
                stored.push_back(store_->append(segment));
            }
        } catch (...) {
            failure = std::current_exception();
        }
    }
    if (onSegment) std::ranges::for_each(stored, onSegment);
    // The failure that led to a retry has been reported before. Report it again only if some utterances were
    // stored, because the user may have taken that for the end of the problem.
    if (failure && (!isRetry || !stored.empty()) && onError) onError(failure);
}

} // namespace lavena
