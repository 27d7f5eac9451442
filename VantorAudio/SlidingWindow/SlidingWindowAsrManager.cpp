#include "VantorAudio/SlidingWindow/SlidingWindowAsrManager.h"

#include "Platform/Text/Characters.h"
#include "Platform/Text/Numbers.h"
#include "Platform/Text/WhiteSpace.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/Recognition/ASRError.h"
#include "VantorAudio/Transducer/WindowSeam.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

namespace vantor {

using platform::CancellationError;
using platform::numbers::toText;

namespace {

const AppLogger& logger() {
    static const AppLogger instance("SlidingWindowASR");
    return instance;
}

std::exception_ptr streamError(SlidingWindowTokenStreamError::Case kind) {
    return std::make_exception_ptr(SlidingWindowTokenStreamError(kind));
}

std::exception_ptr cancellationError() { return std::make_exception_ptr(CancellationError()); }

} // namespace

SlidingWindowAsrManager::SlidingWindowAsrManager(const SlidingWindowAsrConfig& config) : config_(config) {
    logger().info(fmt::format("Initialized SlidingWindowAsrManager with config: chunk={}s left={}s right={}s",
                              toText(config.chunkSeconds, true), toText(config.leftContextSeconds, true),
                              toText(config.rightContextSeconds, true)));
}

SlidingWindowAsrManager::~SlidingWindowAsrManager() { cancel(); }

void SlidingWindowAsrManager::loadModels(const std::optional<platform::Path>& folder,
                                         const ProgressHandler& progressHandler) {
    const platform::RunningOperations::Scope scope(loading_);
    logger().info("Loading ASR models...");
    loadModels(AsrModels::load({.progressHandler = progressHandler}, folder));
}

void SlidingWindowAsrManager::loadModels(AsrModels models) {
    logger().info("Loading SlidingWindowAsrManager with provided models");
    auto recognizer = std::make_shared<AsrManager>(config_.asrConfig(), std::move(models));
    std::lock_guard lock(mutex_);
    platform::checkCancellation(); // no new models after a cleanup
    recognizer_.swap(recognizer);
    logger().info("SlidingWindowAsrManager loaded successfully");
}

void SlidingWindowAsrManager::configureVocabularyBoosting(
    const CustomVocabularyContext& vocabulary, const CtcModels& models,
    const std::optional<VocabularyRescorer::Config>& config,
    const VocabularyBoostingSession::Thresholds& thresholds) {
    configureVocabularyBoosting(makeVocabularyBoosting(
        vocabulary, models, config.value_or(VocabularyRescorer::Config::standard()), thresholds));
    logger().info(fmt::format("Vocabulary boosting configured with {} terms (isLargeVocab: {})",
                              vocabulary.terms.size(), vocabulary.terms.size() > 10));
}

void SlidingWindowAsrManager::configureVocabularyBoosting(VocabularyBoosting boosting) {
    std::lock_guard lock(mutex_);
    boosting_ = std::move(boosting);
}

VocabularyBoosting SlidingWindowAsrManager::vocabularyBoosting() const {
    std::lock_guard lock(mutex_);
    return boosting_;
}

std::int64_t SlidingWindowAsrManager::samples(double seconds) const {
    return std::int64_t(seconds * ASRConstants::sampleRate);
}

/// Begins a stream. Sound before `firstSample` and the text so far belong to the previous one.
void SlidingWindowAsrManager::beginJob(std::int64_t firstSample) {
    job_ = {.firstSample = firstSample};
    std::lock_guard lock(mutex_);
    job_.firstCharacter = transcript_.whole().size();
    job_.recognizer = recognizer_;
    if (recognizer_) job_.decoderState.emplace(recognizer_->decoderLayerCount());
}

void SlidingWindowAsrManager::startStreaming(AudioSource source) {
    work_.checkNotReentrant();
    const platform::OperationGate::Turn turn(lifecycle_);
    config_.validate();
    // Other settings would produce empty windows without end, or skip sound.
    if (samples(config_.chunkSeconds) < 1 || config_.leftContextSeconds < 0 ||
        config_.rightContextSeconds < 0)
        throw SlidingWindowAsrError::invalidConfiguration(
            "a window needs at least one sample of new sound, and no negative context");
    {
        std::lock_guard lock(mutex_);
        if (!recognizer_) throw ASRError::notInitialized();
    }
    logger().info(fmt::format("Starting sliding-window ASR engine for source: {}...", description(source)));

    if (std::exchange(hasStarted_, true))
        revisions_.fail(streamError(SlidingWindowTokenStreamError::Case::unavailableJob));
    endRecognition();
    const platform::OperationGate::Turn work(work_);
    beginJob(nextCenter_);
    revisions_.beginJob();
    std::lock_guard lock(mutex_);
    source_ = source;
    // Cancelling the task that starts the stream doesn't cancel the stream.
    recognitionTask_ =
        platform::Task<>([this, queue = queue_] { recognize(queue); }, platform::Cancellation());
    logger().info("Sliding-window ASR engine started successfully");
}

/// Ends the stream's task. Sound that it hasn't taken yet stays in the queue.
void SlidingWindowAsrManager::endRecognition() {
    const platform::Task<> task = [&] {
        std::lock_guard lock(mutex_);
        return std::exchange(recognitionTask_, {});
    }();
    if (!task) return;
    task.cancel();
    task.wait();
}

void SlidingWindowAsrManager::streamAudio(const platform::AVAudioPCMBuffer& buffer) {
    revisions_.rejectLateSubscribers();
    std::lock_guard lock(mutex_);
    queue_.push({buffer, resets_});
}

/// Decodes the whole stream, in its own task. Throws only CancellationError.
void SlidingWindowAsrManager::recognize(AudioQueue queue) {
    logger().info("Recognition task started, waiting for audio...");
    try {
        while (const auto sound = queue.next()) {
            appendAudio(*sound);
            processWindows(false);
        }
        audio_.flush();
        processWindows(true);
    } catch (const CancellationError&) {
        revisions_.fail(std::current_exception());
        throw;
    }
    logger().info("Recognition task completed");
}

/// Buffers sound, even while the stream is being cancelled, because the next one continues with it.
void SlidingWindowAsrManager::appendAudio(const Sound& sound) {
    const platform::OperationGate::UncancellableTurn turn(work_);
    {
        std::lock_guard lock(mutex_);
        if (sound.resets != resets_) return;
    }
    try {
        audio_.append(sound.buffer);
    } catch (const std::exception& error) {
        const auto wrapped = SlidingWindowAsrError::audioBufferProcessingFailed(error);
        revisions_.fail(std::current_exception());
        logger().error(fmt::format("Audio buffer processing error: {}", wrapped.what()));
        recoverFrom(wrapped);
    }
}

/// Decodes all windows that are ready. Other calls can take their turn between two windows.
void SlidingWindowAsrManager::processWindows(bool isFinal) {
    while (true) {
        const platform::OperationGate::Turn turn(work_);
        const auto window = nextWindow(isFinal);
        if (!window) return;
        process(*window);
    }
}

std::optional<SlidingWindowAsrManager::Window> SlidingWindowAsrManager::nextWindow(bool isFinal) const {
    const std::int64_t chunk = samples(config_.chunkSeconds), total = audio_.end();
    SampleRange center{nextCenter_, nextCenter_ + chunk};
    std::int64_t end = center.end + samples(config_.rightContextSeconds);
    const bool isComplete = end <= total;
    if (!isComplete) {
        if (!isFinal || center.begin >= total) return std::nullopt;
        end = center.end = std::min(center.end, total); // no right context
    }
    // If the last window has less new sound than the others, it gets more of the earlier sound instead.
    const std::int64_t start = center.end - chunk - samples(config_.leftContextSeconds);
    return Window{{std::max(job_.firstSample, start), end}, center, !isComplete && end == total};
}

/// Decodes a window and moves on, even if that fails, but not if the stream is cancelled.
void SlidingWindowAsrManager::process(const Window& window) {
    platform::checkCancellation();
    try {
        decode(window);
    } catch (const CancellationError&) {
        throw;
    } catch (const std::exception& error) {
        revisions_.fail(std::current_exception());
        const auto wrapped = SlidingWindowAsrError::modelProcessingFailed(error);
        logger().error(fmt::format("Model processing error (window failure #{}): {}", ++job_.failedWindows,
                                   wrapped.what()));
        recoverFrom(wrapped);
    }
    nextCenter_ = window.center.end;
    audio_.release(nextCenter_ - samples(config_.leftContextSeconds) - samples(config_.chunkSeconds));
}

/// Remembers the error and prepares to continue the stream.
void SlidingWindowAsrManager::recoverFrom(const SlidingWindowAsrError& error) {
    job_.lastError = error;
    logger().warning(fmt::format("Attempting error recovery for: {}", error.what()));
    if (error.kind == SlidingWindowAsrError::Case::audioBufferProcessingFailed) {
        logger().info("Recovering from audio buffer error");
        return;
    }
    logger().info("Recovering from model processing error - resetting decoder state");
    if (job_.recognizer) {
        job_.decoderState.emplace(job_.recognizer->decoderLayerCount());
        logger().info("Successfully reset decoder state during error recovery");
    }
}

struct SlidingWindowAsrManager::Rendered {
    ASRResult result;
    std::vector<RescoringResult> replacements;
};

/// Applies the user's vocabulary to a window's text.
SlidingWindowAsrManager::Rendered SlidingWindowAsrManager::render(const ASRResult& recognized,
                                                                  const DecodedTokens& tokens,
                                                                  std::span<const float> samples) {
    const VocabularyBoosting boosting = vocabularyBoosting();
    if (!boosting) return {recognized, {}};
    // The vocabulary needs times from the window's start.
    ASRResult local = recognized;
    const auto vocabulary = job_.recognizer->vocabulary();
    local.tokenTimings = createTokenTimings(droppingUnknownTokens(tokens, *vocabulary), *vocabulary);
    const auto boosted = boosting(local, samples);
    if (!boosted) return {recognized.withRescoring(recognized.text, std::vector<std::string>{}, {}, {}), {}};
    return {recognized.withRescoring(boosted->text, boosted->ctcDetectedTerms, boosted->ctcAppliedTerms,
                                     boosted->ctcReplacements),
            boosted->ctcReplacements.value_or(std::vector<RescoringResult>{})};
}

void SlidingWindowAsrManager::decode(const Window& window) {
    const double startSeconds = platform::clocks::steadySeconds();
    const auto recognizer = job_.recognizer;
    if (!recognizer) {
        revisions_.fail(streamError(SlidingWindowTokenStreamError::Case::invalidNativeUpdate));
        logger().error("Decoder state not initialized");
        return;
    }
    const std::vector<float> sound = audio_.samples(window.range.begin, window.range.end);
    const int frameOffset = int(window.range.begin / ASRConstants::samplesPerEncoderFrame);
    const AsrManager::StreamChunk chunk =
        recognizer->transcribeChunk({.samples = sound,
                                     .previousTokens = job_.tokens,
                                     .previousTokenTimestamps = job_.timestamps,
                                     .globalFrameOffset = frameOffset,
                                     .isLastChunk = window.isLast,
                                     .language = config_.language,
                                     .stableTokenFloor = revisions_.stableTokenCount(),
                                     .previousWindowTokenStart = job_.lastWindowStart},
                                    *job_.decoderState);

    const std::size_t previousCount = job_.tokens.size();
    LiveTranscript transcript = [&] {
        std::lock_guard lock(mutex_);
        return transcript_;
    }();
    const auto models = recognizer->asrModels();
    const auto version = models ? std::optional(models->version) : std::nullopt;
    transcript.separator = std::string(version == AsrModelVersion::tdtJa ? 0 : 1, ' ');
    // Remove the previous tokens that this window corrects, from the list and from the text.
    if (const auto dropped = std::size_t(std::max(chunk.droppedPreviousTokens, 0));
        dropped > 0 && dropped < previousCount) {
        const std::string text = recognizer->convertTokensToText(std::span(job_.tokens).last(dropped));
        job_.tokens.resize(previousCount - dropped);
        job_.timestamps.resize(previousCount - dropped);
        if (!text.empty()) transcript.retract(text, job_.lastRendering);
    }
    const std::size_t retainedCount = job_.tokens.size();

    DecodedTokens tokens{chunk.tokens, chunk.timestamps, chunk.confidences, {}};
    const DecodedTokens localTokens = tokens;
    // Two windows may time their words differently. No token may begin before the previous one.
    const int earliest = job_.timestamps.empty() ? 0 : job_.timestamps.back();
    for (int& frame : tokens.timestamps) frame = std::max(frame + frameOffset, earliest);
    const ASRResult recognized = recognizer->makeResult(tokens, std::int64_t(sound.size()), startSeconds);
    job_.tokens.insert(job_.tokens.end(), tokens.ids.begin(), tokens.ids.end());
    job_.timestamps.insert(job_.timestamps.end(), tokens.timestamps.begin(), tokens.timestamps.end());
    job_.timestamps.resize(job_.tokens.size(), -1);
    if (!tokens.ids.empty()) job_.lastWindowStart = int(retainedCount);
    ++job_.processedWindows;
    logger().debug(fmt::format("Chunk {}: '{}', time: {}s)", job_.processedWindows, recognized.text,
                               platform::numbers::fixed(recognized.processingTime, 3)));

    const double receivedSeconds = double(audio_.end()) / ASRConstants::sampleRate;
    const bool hasContext = receivedSeconds >= config_.minContextForConfirmation;
    const bool isConfirmed = hasContext && recognized.confidence >= float(config_.confirmationThreshold);
    // Apply the user's vocabulary, and add the text to the transcript.
    const Rendered rendered = render(recognized, localTokens, sound);

    std::string addition = rendered.result.text;
    if (retainedCount > 0 &&
        WindowSeam::opensMidWord(WindowSeam::piecesOf(tokens.ids, *recognizer->vocabulary()), version)) {
        const auto retained = std::span(std::as_const(job_.tokens)).first(retainedCount);
        const int lastWord = recognizer->stableStreamingTokenCount(retained, {});
        addition =
            transcript.joinMidWord(addition, recognized.text,
                                   recognizer->convertTokensToText(retained.subspan(std::size_t(lastWord))));
    }
    const std::string confidence = toText(recognized.confidence),
                      context = platform::numbers::fixed(receivedSeconds, 1);
    if (isConfirmed) {
        transcript.confirm(addition);
        logger().debug(fmt::format("CONFIRMED ({}, {}s context): promoted to confirmed; new volatile '{}'",
                                   confidence, context, addition));
    } else {
        transcript.append(addition);
        logger().debug(fmt::format(
            "VOLATILE ({}): {} - updated volatile '{}'", confidence,
            hasContext ? "low confidence" : fmt::format("insufficient context ({}s)", context), addition));
    }
    job_.lastRendering = {renderedLastWord(recognized.text, rendered.result.text, rendered.replacements),
                          rendered.replacements};
    {
        std::lock_guard lock(mutex_);
        transcript_ = transcript;
    }

    if (revisions_.hasSubscriber())
        publishTokens(*recognizer, tokens,
                      {.jobID = {},
                       .previousTokenCount = int(previousCount),
                       .retainedTokenCount = int(retainedCount),
                       .window = window.range,
                       .center = window.center},
                      isConfirmed);
    publishUpdate({.text = rendered.result.text,
                   .isConfirmed = isConfirmed,
                   .confidence = recognized.confidence,
                   .timestamp = platform::Date::now(),
                   .tokenIds = tokens.ids,
                   .tokenTimings = recognized.tokenTimings.value_or(std::vector<TokenTiming>{}),
                   .ctcDetectedTerms = rendered.result.ctcDetectedTerms,
                   .ctcAppliedTerms = rendered.result.ctcAppliedTerms,
                   .ctcReplacements = rendered.result.ctcReplacements,
                   .confirmedTranscript = transcript.confirmed,
                   .volatileTranscript = transcript.unconfirmed});
}

/// Fills in the `revision`'s number of stable tokens and publishes it.
void SlidingWindowAsrManager::publishTokens(const AsrManager& recognizer, const DecodedTokens& tokens,
                                            SlidingWindowTokenRevision revision, bool isConfirmed) {
    std::vector<TokenTiming> timings = createTokenTimings(tokens, *recognizer.vocabulary());
    if (!std::ranges::equal(timings, tokens.ids, {}, &TokenTiming::tokenId))
        throw SlidingWindowTokenStreamError(SlidingWindowTokenStreamError::Case::invalidNativeUpdate);
    revision.stableTokenCount = std::max(revisions_.stableTokenCount(),
                                         recognizer.stableStreamingTokenCount(job_.tokens, job_.timestamps));
    revisions_.publish(std::move(timings), revision, isConfirmed);
}

void SlidingWindowAsrManager::publishUpdate(const SlidingWindowTranscriptionUpdate& update) {
    std::lock_guard lock(mutex_);
    if (auto updates = updates_.lock()) updates->push(update);
}

std::string SlidingWindowAsrManager::finish() {
    work_.checkNotReentrant();
    const platform::OperationGate::Turn turn(lifecycle_);
    logger().info("Finishing sliding-window ASR...");
    const platform::Task<> task = [&] {
        std::lock_guard lock(mutex_);
        // Sound that arrives from now on waits for the next start.
        if (recognitionTask_) std::exchange(queue_, {}).finish();
        return recognitionTask_;
    }();
    if (task) {
        task.wait();
        {
            std::lock_guard lock(mutex_);
            recognitionTask_ = {};
        }
        task.value(); // throws if the stream was cancelled in the meantime
    }
    const platform::OperationGate::Turn work(work_);
    if (job_.processedWindows == 0 && job_.lastError) {
        logger().error(fmt::format("All {} window(s) failed to process; throwing last error instead of "
                                   "returning an empty transcript",
                                   job_.failedWindows));
        revisions_.fail(std::make_exception_ptr(*job_.lastError));
        throw *job_.lastError;
    }
    if (job_.failedWindows > 0)
        logger().warning(fmt::format(
            "{} window(s) failed during streaming; transcript may be missing segments", job_.failedWindows));
    const std::string text = finalText();
    revisions_.finish();
    logger().info(fmt::format("Final transcription: {} characters", platform::text::characterCount(text)));
    return text;
}

std::string SlidingWindowAsrManager::finalText() {
    std::lock_guard lock(mutex_);
    if (!boosting_ && job_.recognizer && !job_.tokens.empty())
        return job_.recognizer->convertTokensToText(job_.tokens);
    const std::string text = transcript_.whole().erase(0, job_.firstCharacter);
    return std::string(platform::text::trimmedStart(text, platform::text::Space::blanks));
}

void SlidingWindowAsrManager::reset() {
    const platform::OperationGate::UncancellableTurn turn(work_);
    revisions_.fail(cancellationError());
    audio_.clear();
    nextCenter_ = 0;
    {
        std::lock_guard lock(mutex_);
        ++resets_; // discards what waits in the queue, too
        transcript_.confirmed.clear();
        transcript_.unconfirmed.clear();
    }
    beginJob(0);
    logger().info(fmt::format("SlidingWindowAsrManager reset for source: {}", description(source())));
}

void SlidingWindowAsrManager::cancel() {
    work_.checkNotReentrant();
    revisions_.fail(cancellationError());
    {
        // Also cancels what a `finish` may be waiting for.
        std::lock_guard lock(mutex_);
        recognitionTask_.cancel();
        if (auto updates = updates_.lock()) updates->finish();
        updates_ = {};
    }
    const platform::OperationGate::UncancellableTurn turn(lifecycle_);
    endRecognition();
    const platform::OperationGate::UncancellableTurn work(work_);
    nextCenter_ = audio_.flush();
    audio_.release(nextCenter_);
    std::lock_guard lock(mutex_);
    queue_ = {};
    logger().info("SlidingWindowAsrManager cancelled");
}

void SlidingWindowAsrManager::cleanup() {
    loading_.cancelAll();
    cancel();
    const platform::OperationGate::UncancellableTurn work(work_);
    job_.recognizer.reset();
    std::lock_guard lock(mutex_);
    recognizer_.reset();
    logger().info("SlidingWindowAsrManager resources cleaned up");
}

std::string SlidingWindowAsrManager::volatileTranscript() const {
    std::lock_guard lock(mutex_);
    return transcript_.unconfirmed;
}

std::string SlidingWindowAsrManager::confirmedTranscript() const {
    std::lock_guard lock(mutex_);
    return transcript_.confirmed;
}

AudioSource SlidingWindowAsrManager::source() const {
    std::lock_guard lock(mutex_);
    return source_;
}

SlidingWindowAsrManager::Updates SlidingWindowAsrManager::transcriptionUpdates() {
    std::lock_guard lock(mutex_);
    if (auto last = updates_.lock()) last->finish();
    Updates updates;
    updates_ = updates;
    return updates;
}

} // namespace vantor
