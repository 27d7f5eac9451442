#include "VantorAudio/SlidingWindow/SlidingWindowAsrManager.h"

#include "Platform/Text/Characters.h"
#include "Platform/Text/Numbers.h"
#include "Platform/Text/WhiteSpace.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/Recognition/ASRError.h"
#include "VantorAudio/Transducer/WindowSeam.h"
#include "VantorAudio/Vocabulary/ContextBiasingConstants.h"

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
    const auto text = [](double seconds) { return toText(seconds, /*keepsPointZero=*/true); };
    logger().info(fmt::format("Initialized SlidingWindowAsrManager with config: chunk={}s left={}s right={}s",
                              text(config.chunkSeconds), text(config.leftContextSeconds),
                              text(config.rightContextSeconds)));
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
    platform::checkCancellation(); // `cleanup` cancels running loads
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
                              vocabulary.terms.size(),
                              std::ssize(vocabulary.terms) > ContextBiasingConstants::largeVocabThreshold));
}

void SlidingWindowAsrManager::configureVocabularyBoosting(VocabularyBoosting boosting) {
    std::lock_guard lock(mutex_);
    vocabularyBoosting_ = std::move(boosting);
}

VocabularyBoosting SlidingWindowAsrManager::vocabularyBoosting() const {
    std::lock_guard lock(mutex_);
    return vocabularyBoosting_;
}

std::int64_t SlidingWindowAsrManager::samples(double seconds) const {
    return std::int64_t(seconds * ASRConstants::sampleRate);
}

/// Begins a stream with the sound from `firstSample` on. The text so far belongs to the previous one.
void SlidingWindowAsrManager::beginStream(std::int64_t firstSample) {
    stream_ = {.firstSample = firstSample};
    std::lock_guard lock(mutex_);
    stream_.textStart = transcript_.whole().size();
    stream_.recognizer = recognizer_;
    if (recognizer_) stream_.decoderState.emplace(recognizer_->decoderLayerCount());
}

void SlidingWindowAsrManager::startStreaming(AudioSource source) {
    decodingGate_.checkNotReentrant();
    const platform::OperationGate::Turn turn(startGate_);
    config_.validate();
    // Without new sound, the windows would never advance. With negative context, sound would be skipped.
    if (samples(config_.chunkSeconds) < 1 || config_.leftContextSeconds < 0 ||
        config_.rightContextSeconds < 0)
        throw SlidingWindowAsrError::invalidConfiguration(
            "chunkSeconds must cover at least one sample, and the context can't be negative");
    {
        std::lock_guard lock(mutex_);
        if (!recognizer_) throw ASRError::notInitialized();
    }
    logger().info(fmt::format("Starting sliding-window ASR engine for source: {}...", description(source)));

    // The token updates are only for the first stream.
    if (std::exchange(hasStarted_, true))
        tokenPublisher_.fail(streamError(SlidingWindowTokenStreamError::Case::unavailableJob));
    else
        tokenPublisher_.beginStream();
    endRecognition();
    const platform::OperationGate::Turn work(decodingGate_);
    beginStream(firstNewSample_);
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
    tokenPublisher_.rejectLateSubscribers();
    std::lock_guard lock(mutex_);
    queue_.push({buffer, resetCount_});
}

/// Decodes the whole stream, in its own task. Throws only CancellationError.
void SlidingWindowAsrManager::recognize(AudioQueue queue) {
    logger().info("Recognition task started, waiting for audio...");
    try {
        while (const auto sound = queue.next()) {
            appendAudio(*sound);
            processWindows(/*isFinal=*/false);
        }
        audio_.flush();
        processWindows(/*isFinal=*/true);
    } catch (const CancellationError&) {
        tokenPublisher_.fail(std::current_exception());
        throw;
    }
    logger().info("Recognition task completed");
}

/// Buffers sound. Does so even if the stream's task is being cancelled, because the next stream may continue
/// with this sound; see `startStreaming`.
void SlidingWindowAsrManager::appendAudio(const Sound& sound) {
    const platform::OperationGate::UncancellableTurn turn(decodingGate_);
    {
        std::lock_guard lock(mutex_);
        if (sound.resetCount != resetCount_) return; // from before a reset
    }
    try {
        audio_.append(sound.buffer);
    } catch (const std::exception& error) {
        const auto wrapped = SlidingWindowAsrError::audioBufferProcessingFailed(error);
        tokenPublisher_.fail(std::current_exception());
        logger().error(fmt::format("Audio buffer processing error: {}", wrapped.what()));
        recoverFrom(wrapped);
    }
}

/// Decodes all windows that are ready. Other calls can take their turn between two windows.
void SlidingWindowAsrManager::processWindows(bool isFinal) {
    while (true) {
        const platform::OperationGate::Turn turn(decodingGate_);
        const auto window = nextWindow(isFinal);
        if (!window) return;
        decodeOrSkip(*window);
    }
}

std::optional<SlidingWindowAsrManager::Window> SlidingWindowAsrManager::nextWindow(bool isFinal) const {
    const std::int64_t chunk = samples(config_.chunkSeconds), available = audio_.end();
    SampleRange center{firstNewSample_, firstNewSample_ + chunk};
    std::int64_t end = center.end + samples(config_.rightContextSeconds);
    bool isLast = false;
    if (end > available) {
        if (!isFinal || center.begin >= available) return std::nullopt;
        // No more sound will follow. If there isn't enough for the whole right context, the window gets none,
        // and the sound after its centre is the new sound of the next window.
        center.end = std::min(center.end, available);
        end = center.end;
        isLast = end == available;
    }
    // If the last window has less new sound than the others, it gets more of the earlier sound instead.
    const std::int64_t start = center.end - chunk - samples(config_.leftContextSeconds);
    return Window{.range = {std::max(stream_.firstSample, start), end}, .center = center, .isLast = isLast};
}

/// Decodes a window. If that fails, its text is missing and the token updates end, but the stream goes on
/// with the next window.
void SlidingWindowAsrManager::decodeOrSkip(const Window& window) {
    platform::checkCancellation();
    try {
        decode(window);
    } catch (const CancellationError&) {
        throw;
    } catch (const std::exception& error) {
        tokenPublisher_.fail(std::current_exception());
        const auto wrapped = SlidingWindowAsrError::modelProcessingFailed(error);
        logger().error(fmt::format("Model processing error (window failure #{}): {}", ++stream_.failedWindows,
                                   wrapped.what()));
        recoverFrom(wrapped);
    }
    firstNewSample_ = window.center.end;
    // The next window needs its left context. If it is the last one and short, it gets more earlier sound, up
    // to the length of a chunk.
    audio_.release(firstNewSample_ - samples(config_.leftContextSeconds) - samples(config_.chunkSeconds));
}

/// Remembers the error and prepares to continue the stream.
void SlidingWindowAsrManager::recoverFrom(const SlidingWindowAsrError& error) {
    stream_.lastError = error;
    logger().warning(fmt::format("Attempting error recovery for: {}", error.what()));
    if (error.kind == SlidingWindowAsrError::Case::audioBufferProcessingFailed) {
        logger().info("Recovering from audio buffer error");
        return; // only this sound is missing
    }
    logger().info("Recovering from model processing error - resetting decoder state");
    if (stream_.recognizer) {
        stream_.decoderState.emplace(stream_.recognizer->decoderLayerCount());
        logger().info("Successfully reset decoder state during error recovery");
    }
}

/// Applies the user's vocabulary to a window's text. The frames of `windowTokens` count from the window's
/// start, as `samples` do.
ASRResult SlidingWindowAsrManager::applyVocabulary(const ASRResult& recognized,
                                                   const DecodedTokens& windowTokens,
                                                   std::span<const float> samples) const {
    const VocabularyBoosting boosting = vocabularyBoosting();
    if (!boosting) return recognized;
    ASRResult windowResult = recognized;
    const auto pieces = stream_.recognizer->vocabulary();
    windowResult.tokenTimings = createTokenTimings(droppingUnknownTokens(windowTokens, *pieces), *pieces);
    if (const auto boosted = boosting(windowResult, samples))
        return recognized.withRescoring(boosted->text, boosted->ctcDetectedTerms, boosted->ctcAppliedTerms,
                                        boosted->ctcReplacements);
    const std::vector<std::string> detected; // empty instead of unset: no term was found
    return recognized.withRescoring(recognized.text, detected, /*applied=*/std::nullopt,
                                    /*replacements=*/std::nullopt);
}

void SlidingWindowAsrManager::decode(const Window& window) {
    const double startedAt = platform::clocks::steadySeconds();
    const auto recognizer = stream_.recognizer;
    if (!recognizer) { // released by `cleanup`
        tokenPublisher_.fail(streamError(SlidingWindowTokenStreamError::Case::invalidNativeUpdate));
        logger().error("Decoder state not initialized");
        return;
    }
    const std::vector<float> sound = audio_.samples(window.range.begin, window.range.end);
    const int frameOffset = int(window.range.begin / ASRConstants::samplesPerEncoderFrame);
    const AsrManager::TokenChange change =
        recognizer->transcribeChunk({.samples = sound,
                                     .previousTokens = stream_.tokens,
                                     .previousTokenTimestamps = stream_.timestamps,
                                     .globalFrameOffset = frameOffset,
                                     .isLastChunk = window.isLast,
                                     .language = config_.language,
                                     .stableTokenFloor = tokenPublisher_.stableTokenCount(),
                                     .previousWindowTokenStart = stream_.lastWindowTokenStart},
                                    *stream_.decoderState);

    const std::size_t previousCount = stream_.tokens.size();
    LiveTranscript transcript = [&] {
        std::lock_guard lock(mutex_);
        return transcript_;
    }();
    const auto models = recognizer->asrModels();
    const auto version = models ? std::optional(models->version) : std::nullopt;
    transcript.separator = std::string(version == AsrModelVersion::tdtJa ? "" : " ");
    // Remove the previous tokens that this window corrects, from the list and from the text.
    if (const auto dropped = std::size_t(change.droppedPreviousTokens); dropped > 0) {
        const std::string text = recognizer->convertTokensToText(std::span(stream_.tokens).last(dropped));
        stream_.tokens.resize(previousCount - dropped);
        stream_.timestamps.resize(previousCount - dropped);
        if (!text.empty()) transcript.retract(text, stream_.lastCorrections);
    }
    const std::size_t retainedCount = stream_.tokens.size();

    const DecodedTokens windowTokens{
        .ids = change.tokens, .timestamps = change.timestamps, .confidences = change.confidences};
    DecodedTokens tokens = windowTokens;
    // The frames of `tokens` count from the last reset. Two windows may time their words differently, but
    // the list must stay sorted by time.
    const int earliest = stream_.timestamps.empty() ? 0 : stream_.timestamps.back();
    for (int& frame : tokens.timestamps) frame = std::max(frame + frameOffset, earliest);
    const ASRResult recognized = recognizer->makeResult(tokens, std::int64_t(sound.size()), startedAt);
    stream_.tokens.insert(stream_.tokens.end(), tokens.ids.begin(), tokens.ids.end());
    stream_.timestamps.insert(stream_.timestamps.end(), tokens.timestamps.begin(), tokens.timestamps.end());
    if (!tokens.ids.empty()) stream_.lastWindowTokenStart = int(retainedCount);
    ++stream_.processedWindows;
    logger().debug(fmt::format("Chunk {}: '{}', time: {}s)", stream_.processedWindows, recognized.text,
                               platform::numbers::fixed(recognized.processingTime, 3)));

    const double receivedSeconds = double(audio_.end()) / ASRConstants::sampleRate;
    const bool hasContext = receivedSeconds >= config_.minContextForConfirmation;
    // A reliable window confirms the text before it. Its own text may still change.
    const bool confirmsEarlierText =
        hasContext && recognized.confidence >= float(config_.confirmationThreshold);
    const ASRResult corrected = applyVocabulary(recognized, windowTokens, sound);

    // If the window begins within a word, complete the transcript's last word, and then append only the rest.
    std::string addition = corrected.text;
    const auto vocabulary = recognizer->vocabulary();
    if (retainedCount > 0 &&
        WindowSeam::opensMidWord(WindowSeam::piecesOf(tokens.ids, *vocabulary), version)) {
        const auto retained = std::span(std::as_const(stream_.tokens)).first(retainedCount);
        const int lastWordStart =
            WindowSeam::trailingWordStartIndex(WindowSeam::piecesOf(retained, *vocabulary)).value_or(0);
        const std::string lastWord =
            recognizer->convertTokensToText(retained.subspan(std::size_t(lastWordStart)));
        addition = transcript.completeLastWord(corrected.text, /*rawText=*/recognized.text, lastWord);
    }
    const std::string confidence = toText(recognized.confidence),
                      received = platform::numbers::fixed(receivedSeconds, 1);
    if (confirmsEarlierText) {
        transcript.confirm();
        logger().debug(fmt::format("CONFIRMED ({}, {}s context): promoted to confirmed; new volatile '{}'",
                                   confidence, received, addition));
    } else {
        logger().debug(fmt::format(
            "VOLATILE ({}): {} - updated volatile '{}'", confidence,
            hasContext ? "low confidence" : fmt::format("insufficient context ({}s)", received), addition));
    }
    transcript.append(addition);
    const auto replacements = corrected.ctcReplacements.value_or(std::vector<RescoringResult>{});
    stream_.lastCorrections = {.lastWord = renderedLastWord(recognized.text, corrected.text, replacements),
                               .replacements = replacements};
    {
        std::lock_guard lock(mutex_);
        transcript_ = transcript;
    }

    if (tokenPublisher_.hasSubscriber())
        publishTokens(*recognizer, tokens,
                      {.previousTokenCount = int(previousCount),
                       .retainedTokenCount = int(retainedCount),
                       .window = window.range,
                       .center = window.center},
                      confirmsEarlierText);
    publishUpdate({.text = corrected.text,
                   .isConfirmed = confirmsEarlierText, // not about this window's text
                   .confidence = recognized.confidence,
                   .timestamp = platform::Date::now(),
                   .tokenIds = tokens.ids,
                   .tokenTimings = recognized.tokenTimings.value_or(std::vector<TokenTiming>{}),
                   .ctcDetectedTerms = corrected.ctcDetectedTerms,
                   .ctcAppliedTerms = corrected.ctcAppliedTerms,
                   .ctcReplacements = corrected.ctcReplacements,
                   .confirmedTranscript = transcript.confirmed,
                   .volatileTranscript = transcript.unconfirmed});
}

/// Fills in the `revision`'s number of stable tokens, and publishes it with the window's new tokens.
void SlidingWindowAsrManager::publishTokens(const AsrManager& recognizer, const DecodedTokens& newTokens,
                                            SlidingWindowTokenRevision revision, bool isConfirmed) {
    std::vector<TokenTiming> timings = createTokenTimings(newTokens, *recognizer.vocabulary());
    // The timings must be those of exactly these tokens, in the same order.
    if (!std::ranges::equal(timings, newTokens.ids, {}, &TokenTiming::tokenId))
        throw SlidingWindowTokenStreamError(SlidingWindowTokenStreamError::Case::invalidNativeUpdate);
    revision.stableTokenCount =
        std::max(tokenPublisher_.stableTokenCount(),
                 recognizer.stableStreamingTokenCount(stream_.tokens, stream_.timestamps));
    tokenPublisher_.publish(std::move(timings), revision, isConfirmed);
}

void SlidingWindowAsrManager::publishUpdate(const SlidingWindowTranscriptionUpdate& update) {
    std::lock_guard lock(mutex_);
    if (auto updates = weakUpdates_.lock()) updates->push(update);
}

std::string SlidingWindowAsrManager::finish() {
    decodingGate_.checkNotReentrant();
    const platform::OperationGate::Turn turn(startGate_);
    logger().info("Finishing sliding-window ASR...");
    const platform::Task<> task = [&] {
        std::lock_guard lock(mutex_);
        // Sound that arrives from now on gets a new queue, in which it waits for the next start.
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
    const platform::OperationGate::Turn work(decodingGate_);
    if (stream_.processedWindows == 0 && stream_.lastError) {
        logger().error(fmt::format("All {} window(s) failed to process; throwing last error instead of "
                                   "returning an empty transcript",
                                   stream_.failedWindows));
        tokenPublisher_.fail(std::make_exception_ptr(*stream_.lastError));
        throw *stream_.lastError;
    }
    if (stream_.failedWindows > 0)
        logger().warning(
            fmt::format("{} window(s) failed during streaming; transcript may be missing segments",
                        stream_.failedWindows));
    const std::string text = finalText();
    tokenPublisher_.finish();
    logger().info(fmt::format("Final transcription: {} characters", platform::text::characterCount(text)));
    return text;
}

std::string SlidingWindowAsrManager::finalText() {
    std::lock_guard lock(mutex_);
    // The tokens give the exact text, but only the transcript has the corrections by the user's vocabulary.
    if (!vocabularyBoosting_ && stream_.recognizer && !stream_.tokens.empty())
        return stream_.recognizer->convertTokensToText(stream_.tokens);
    const std::string text = transcript_.whole().erase(0, stream_.textStart);
    return std::string(platform::text::trimmedStart(text, platform::text::Space::blanks));
}

void SlidingWindowAsrManager::reset() {
    const platform::OperationGate::UncancellableTurn turn(decodingGate_);
    tokenPublisher_.fail(cancellationError());
    audio_.clear();
    firstNewSample_ = 0;
    {
        std::lock_guard lock(mutex_);
        ++resetCount_; // sound that waits in the queue has the old number and is ignored
        transcript_.confirmed.clear();
        transcript_.unconfirmed.clear();
    }
    beginStream(0);
    logger().info(fmt::format("SlidingWindowAsrManager reset for source: {}", description(source())));
}

void SlidingWindowAsrManager::cancel() {
    decodingGate_.checkNotReentrant();
    tokenPublisher_.fail(cancellationError());
    {
        std::lock_guard lock(mutex_);
        recognitionTask_.cancel(); // now, because a running `finish` holds `startGate_` until the task ends
        if (auto updates = weakUpdates_.lock()) updates->finish();
        weakUpdates_ = {};
    }
    const platform::OperationGate::UncancellableTurn turn(startGate_);
    endRecognition();
    const platform::OperationGate::UncancellableTurn work(decodingGate_);
    const std::int64_t soundEnd = audio_.flush();
    audio_.release(soundEnd);
    firstNewSample_ = soundEnd;
    std::lock_guard lock(mutex_);
    queue_ = {};
    logger().info("SlidingWindowAsrManager cancelled");
}

void SlidingWindowAsrManager::cleanup() {
    loading_.cancelAll();
    cancel();
    const platform::OperationGate::UncancellableTurn work(decodingGate_);
    stream_.recognizer.reset();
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
    if (auto last = weakUpdates_.lock()) last->finish();
    Updates updates;
    weakUpdates_ = updates;
    return updates;
}

} // namespace vantor
