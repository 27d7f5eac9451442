#include "VantorAudio/Multilingual/StreamingNemotronMultilingualAsrManager.h"

#include "Platform/Audio/AVAudioPCMBuffer.h"
#include "Platform/System/Environment.h"
#include "Platform/Tasks/Cancellation.h"
#include "Platform/Text/Characters.h"
#include "Platform/Text/Forms.h"
#include "Platform/Text/Numbers.h"
#include "Platform/Text/WhiteSpace.h"
#include "VantorAudio/Foundation/FloatText.h"
#include "VantorAudio/Recognition/ASRConstants.h"
#include "VantorAudio/Recognition/ASRError.h"

#include <algorithm>
#include <array>
#include <utility>

namespace vantor {

using Manager = StreamingNemotronMultilingualAsrManager;
using enum NemotronNetwork;

Manager::Tuning Manager::Tuning::fromEnvironment() {
    const auto get = [](const char* name) { return platform::environment::get(name); };
    constexpr bool allowPlus = true;
    Tuning tuning;
    if (const auto text = get("VANTORAUDIO_VAD_RMS_THRESHOLD"))
        if (const auto value = parseFloat(*text); value && *value > 0 && *value < 1)
            tuning.vadRmsThreshold = *value;
    if (const auto text = get("VANTORAUDIO_VAD_HANGOVER_CHUNKS"))
        if (const auto value = platform::numbers::parseInteger(*text, allowPlus); value && *value >= 1)
            tuning.vadHangoverChunks = *value;
    if (const auto text = get("VANTORAUDIO_RESCUE_RMS_THRESHOLD"))
        tuning.rescueRmsThreshold = parseFloat(*text).value_or(tuning.rescueRmsThreshold);
    // A rescue decodes speech again that yielded no words, but only "blanks".
    const char* const disableRescue = "VANTORAUDIO_DISABLE_BLANK_RESCUE";
    tuning.blankRescueEnabled = !get(disableRescue) || isVariableFalse(disableRescue);
    return tuning;
}

const Manager::Tuning& Manager::Tuning::processWide() {
    static const Tuning tuning = fromEnvironment();
    return tuning;
}

Manager::StreamingNemotronMultilingualAsrManager(
    const std::optional<platform::MLModelConfiguration>& configuration, const Tuning& tuning)
    : tuning_(tuning),
      mlConfiguration_(configuration.value_or(SharedNemotronMultilingualModels::defaultConfiguration())) {
    currentPromptId_ = std::int32_t(config_.defaultPromptId);
}

void Manager::cleanup() {
    loading_.cancelAll();
    const platform::OperationGate::UncancellableTurn turn(callGate_);
    resetStream();
    melExtractor_.reset();
    prefetchMelExtractor_.reset();
    stream_.networkState.reset();
    vocabularyBias_.reset();
    {
        std::lock_guard lock(mutex_);
        // Keep the fused networks, which can find tokens without `decoder` and `joint`. They are needed if
        // the next folder to load has only an encoder.
        for (const NemotronNetwork network : {encoder, decoder, joint}) networks_.erase(network);
        tokenizer_.reset();
    }
    logger_.info("StreamingNemotronMultilingualAsrManager resources cleaned up");
}

// Sound

bool Manager::isReady() const {
    std::lock_guard lock(mutex_);
    return tokenizer_ && networks_.contains(encoder) && NemotronNetworkFiles::canFindTokens(networks_);
}

void Manager::requireReady() const {
    if (!isReady()) throw ASRError::notInitialized();
}

void Manager::appendAudio(const platform::AVAudioPCMBuffer& buffer) { audio_.append(buffer); }

void Manager::process(const platform::AVAudioPCMBuffer& buffer) {
    std::optional<platform::OperationGate::Turn> turn;
    try {
        turn.emplace(callGate_);
    } catch (const platform::CancellationError&) {
        if (isReady()) audio_.append(buffer); // for the next call
        throw;
    }
    requireReady();
    audio_.append(buffer);
    decodeCompleteChunks();
}

void Manager::process(std::span<const float> samples) {
    platform::AVAudioPCMBuffer buffer({ASRConstants::sampleRate, 1}, samples.size());
    buffer.setFrameLength(samples.size());
    std::ranges::copy(samples, buffer.floatChannelData(0));
    process(buffer);
}

void Manager::decodeCompleteChunks() {
    const std::int64_t length = config_.chunkSamples();
    for (std::int64_t start = audio_.begin(); start + length <= audio_.end(); start += length) {
        platform::checkCancellation();
        std::vector<float> nextChunk = audio_.samples(start + length, start + 2 * length);
        if (std::ssize(nextChunk) < length) nextChunk.clear(); // can't be encoded before it is complete
        processChunkTracked(audio_.samples(start, start + length), nextChunk);
        audio_.release(start + length);
    }
}

void Manager::saveCheckpoint() {
    undoFailedChunk(); // it is decoded again, from the state before it
    checkpoint_ = Checkpoint{.stream = stream_,
                             .speechTracker = speechTracker_,
                             .detectedBlankSpanCount = detectedBlankSpanCount_,
                             .blankRescueCount = blankRescueCount_,
                             .idCount = accumulatedTokenIds_.size(),
                             .timingCount = accumulatedTokenTimings_.size(),
                             .firstDetectedLanguage = firstDetectedLanguage_,
                             .biasState = vocabularyBias_ ? std::optional(vocabularyBias_->matchState())
                                                          : std::nullopt};
    if (!stream_.networkState || !stream_.networkState->encoderState) return;
    // The encoder changes this state in place, so the checkpoint needs a copy.
    const platform::MLModel& model = networks_.at(encoder);
    const platform::MLState copy = model.makeState();
    for (const auto& [name, description] : model.modelDescription().stateDescriptionsByName)
        copy.multiArray(name).copyFrom(stream_.networkState->encoderState->multiArray(name));
    checkpoint_->stream.networkState->encoderState = copy;
}

void Manager::undoFailedChunk() {
    if (!checkpoint_) return;
    Checkpoint before = *std::exchange(checkpoint_, std::nullopt);
    stream_ = std::move(before.stream);
    speechTracker_ = std::move(before.speechTracker);
    detectedBlankSpanCount_ = before.detectedBlankSpanCount;
    blankRescueCount_ = before.blankRescueCount;
    if (vocabularyBias_) vocabularyBias_->setMatchState(before.biasState.value_or(std::u32string()));

    std::lock_guard lock(mutex_);
    const auto erase = [](auto& list, std::size_t from, std::size_t count) {
        list.erase(list.begin() + std::ptrdiff_t(from), list.begin() + std::ptrdiff_t(from + count));
    };
    // Undo the insertions in reverse order, so that the positions are right.
    for (auto inserted = before.insertions.rbegin(); inserted != before.insertions.rend(); ++inserted) {
        erase(accumulatedTokenIds_, inserted->idPosition, inserted->idCount);
        erase(accumulatedTokenTimings_, inserted->timingPosition, inserted->timingCount);
    }
    accumulatedTokenIds_.resize(before.idCount);
    accumulatedTokenTimings_.resize(before.timingCount);
    firstDetectedLanguage_ = std::move(before.firstDetectedLanguage);
}

// Results

std::string Manager::finish() { return finishWithTokenTimings().text; }

Manager::TimedText Manager::finishWithTokenTimings() {
    const platform::OperationGate::Turn turn(callGate_);
    requireReady();
    const std::int64_t end = audio_.flush();
    decodeCompleteChunks();
    const std::int64_t start = audio_.begin();
    // The last chunk is padded with silence.
    if (std::vector<float> rest = audio_.samples(start, end); !rest.empty()) {
        rest.resize(std::size_t(config_.chunkSamples()));
        processChunkTracked(rest, /*next=*/{});
        audio_.release(end);
    }
    if (rescuesMissedWords()) {
        saveCheckpoint(); // in case that the rescue fails
        if (speechTracker_.openSpan) closeSpanAndMaybeRescue();
        checkpoint_.reset();
        publishPartialTranscript(TextPart::all);
    }

    TimedText result{tokenizer_->decode(accumulatedTokenIds_).text, {}};
    lastDeliveredPartialText_.reset();
    if (vocabularyBias_) vocabularyBias_->resetMatchState();
    if (appendTerminalPunctuation) result.text = tidyTerminalPunctuation(result.text, firstDetectedLanguage_);
    std::lock_guard lock(mutex_);
    lastDecodeStats_ = {std::ssize(accumulatedTokenIds_), firstDetectedLanguage_, stream_.processedChunks};
    accumulatedTokenIds_.clear();
    result.timings = std::exchange(accumulatedTokenTimings_, {});
    return result;
}

void Manager::reset() {
    const platform::OperationGate::UncancellableTurn turn(callGate_);
    resetStream();
}

void Manager::resetStream() {
    checkpoint_.reset();
    stream_.frameBase = stream_.processedChunks = 0;
    audio_.clear();
    {
        std::lock_guard lock(mutex_);
        accumulatedTokenIds_.clear();
        accumulatedTokenTimings_.clear();
        firstDetectedLanguage_.reset();
    }
    if (vocabularyBias_) vocabularyBias_->resetMatchState();
    try {
        resetStates(initialNetworkState(config_, networks_));
    } catch (const platform::MLModelError& error) {
        logger_.error(std::string("Failed to reset states: ") + error.what());
    }
    applyForcedPrefixOrLogError();
}

std::string Manager::getPartialTranscript() const {
    std::unique_lock lock(mutex_);
    const auto tokenizer = tokenizer_;
    const std::vector<int> ids = accumulatedTokenIds_;
    lock.unlock();
    return tokenizer ? tokenizer->decode(ids).text : "";
}

std::vector<TokenTiming> Manager::getTokenTimings() const {
    std::lock_guard lock(mutex_);
    return accumulatedTokenTimings_;
}

std::optional<std::string> Manager::detectedLanguage() const {
    std::lock_guard lock(mutex_);
    return firstDetectedLanguage_;
}

void Manager::setPartialCallback(PartialCallback callback) {
    std::lock_guard lock(mutex_);
    partialCallback_ = std::move(callback);
}

NemotronMultilingualStreamingConfig Manager::config() const {
    std::lock_guard lock(mutex_);
    return config_;
}

platform::MLModelConfiguration Manager::mlConfiguration() const {
    std::lock_guard lock(mutex_);
    return mlConfiguration_;
}

Manager::DecodeStats Manager::lastDecodeStats() const {
    std::lock_guard lock(mutex_);
    return lastDecodeStats_;
}

std::string Manager::tidyTerminalPunctuation(const std::string& text,
                                             const std::optional<std::string>& language) {
    static constexpr std::array<std::string_view, 7> marks{".", "!", "?", "。", "！", "？", "…"};
    const std::string_view trimmed = platform::text::trimmed(text, platform::text::Space::blanksAndBreaks);
    if (trimmed.empty()) return text;
    // Despite the function's name, the beginning is tidied, too.
    const std::string_view first = platform::text::prefix(trimmed, 1);
    std::string tidy = platform::text::uppercased(first) + std::string(trimmed.substr(first.size()));
    if (!std::ranges::count(marks, platform::text::suffix(trimmed, 1))) {
        const bool isFullWidth = language && (language->starts_with("zh") || language->starts_with("ja"));
        tidy += isFullWidth ? "。" : ".";
    }
    return tidy;
}

} // namespace vantor
