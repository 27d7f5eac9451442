#include "LavenaTranscription/TranscriptionPipeline.h"

#include "LavenaAudio/AudioSource.h"
#include "LavenaAudio/SpeakerAudioBuffer.h"
#include "LavenaCore/Storage/TranscriptStore.h"
#include "LavenaTranscription/SpeechTranscriber.h"

#include <algorithm>
#include <iterator>
#include <optional>
#include <utility>

namespace lavena {

using platform::clocks::steadySeconds;

namespace {

constexpr double sampleRate = 16'000;
/// A source may be late by so much before the meeting's clock counts the difference as silence.
constexpr std::int64_t toleratedGap = 8000;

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

void TranscriptionPipeline::start(std::vector<std::shared_ptr<AudioSource>> sources) {
    sources_ = std::move(sources);
    {
        std::lock_guard lock(mutex_);
        for (const auto& source : sources_) segmenters_[source->speaker()] = SpeechSegmenter();
    }
    for (const auto& source : sources_) {
        const Speaker speaker = source->speaker();
        source->onSamples = [this, speaker](const TimedSamples& sound) { ingest(sound, speaker); };
        source->onError = [this, speaker](const std::exception_ptr& error) {
            if (onSourceError) onSourceError(speaker, error);
        };
    }
    // Cancelling whoever starts the meeting must not lose what was said: the worker ends with the queue.
    worker_ = platform::Task<>(
        [this] {
            while (const auto item = queue_.next()) {
                recognise(*item);
                changeBacklog(-1);
            }
        },
        platform::Cancellation());
    if (echoSuppression_) {
        ticker_ = platform::Task<>(
            [this] {
                while (true) {
                    platform::sleepSeconds(1);
                    std::unique_lock lock(mutex_);
                    const auto released = suppressor_.release(meetingSeconds());
                    lock.unlock();
                    persist(released);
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
    auto segmenters = std::exchange(segmenters_, {});
    lock.unlock();
    for (auto& [speaker, segmenter] : segmenters)
        if (auto utterance = segmenter.flush()) enqueue({std::move(*utterance)}, speaker);
    queue_.finish();
}

void TranscriptionPipeline::drain() {
    if (worker_) worker_.wait();
    if (ticker_) {
        ticker_.cancel();
        ticker_.wait(); // it may be storing an utterance
    }
    std::unique_lock lock(mutex_);
    const auto held = suppressor_.flush();
    lock.unlock();
    persist(held);
}

void TranscriptionPipeline::ingest(const TimedSamples& sound, Speaker speaker) {
    std::vector<Utterance> completed;
    {
        std::lock_guard lock(mutex_);
        const auto found = segmenters_.find(speaker);
        if (found == segmenters_.end()) return;
        SpeechSegmenter& segmenter = found->second;
        const double duration = double(sound.samples.size()) / sampleRate;
        const double begin = sound.time ? *sound.time - startTime_ : meetingSeconds() - duration;
        const std::int64_t gap = std::int64_t(begin * sampleRate) - segmenter.position();
        if (gap > toleratedGap) completed = segmenter.advanceSilence(gap);
        if (speaker == Speaker::others && speakerAudio_)
            speakerAudio_->append(sound.samples, segmenter.position());
        std::ranges::move(segmenter.feed(sound.samples), std::back_inserter(completed));
    }
    enqueue(std::move(completed), speaker);
}

void TranscriptionPipeline::enqueue(std::vector<Utterance> utterances, Speaker speaker) {
    for (Utterance& utterance : utterances) {
        changeBacklog(1);
        queue_.push({speaker, std::move(utterance)});
    }
}

void TranscriptionPipeline::changeBacklog(std::int64_t difference) {
    std::unique_lock lock(mutex_);
    const std::int64_t backlog = backlog_ += difference;
    lock.unlock();
    if (onBacklogChange) onBacklogChange(backlog);
}

void TranscriptionPipeline::recognise(const Item& item) {
    const std::vector<float>& samples = item.utterance.samples;
    const double start = double(item.utterance.startSample) / sampleRate;
    RecognisedSpeech speech;
    try {
        if (item.speaker == Speaker::others && speakerAudio_) speech = transcriber_->transcribeWords(samples);
        if (speech.words.empty()) speech.text = transcriber_->transcribe(samples);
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
    const auto ready = suppressor_.submit(std::move(utterance), meetingSeconds());
    const std::int64_t suppressed = suppressor_.suppressedCount();
    lock.unlock();
    if (suppressed > before && onEchoSuppressed) onEchoSuppressed(suppressed);
    persist(ready);
}

void TranscriptionPipeline::persist(const std::vector<TranscribedUtterance>& utterances) {
    for (const TranscribedUtterance& utterance : utterances) {
        std::optional<Segment> segment;
        try {
            segment = store_->append({meetingId_, utterance.start, utterance.end, utterance.speaker,
                                      utterance.text, utterance.words});
        } catch (...) {
            if (onError) onError(std::current_exception());
        }
        if (segment && onSegment) onSegment(*segment);
    }
}

} // namespace lavena
