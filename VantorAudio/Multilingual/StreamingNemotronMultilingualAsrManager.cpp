#include "VantorAudio/Multilingual/StreamingNemotronMultilingualAsrManager.h"

#include "Platform/System/Environment.h"
#include "Platform/Tasks/Cancellation.h"
#include "Platform/Text/Characters.h"
#include "Platform/Text/Forms.h"
#include "Platform/Text/Numbers.h"
#include "Platform/Text/WhiteSpace.h"
#include "VantorAudio/Recognition/ASRError.h"
#include "VantorAudio/Vocabulary/FloatText.h"

#include <algorithm>
#include <array>
#include <utility>

namespace vantor {

using Manager = StreamingNemotronMultilingualAsrManager;
using enum NemotronNetwork;

Manager::Tuning Manager::Tuning::fromEnvironment() {
    const auto get = [](const char* name) { return platform::environment::get(name); };
    Tuning tuning;
    if (const auto text = get("VANTORAUDIO_VAD_RMS_THRESHOLD"))
        if (const auto value = parseFloat(*text); value && *value > 0 && *value < 1)
            tuning.vadRmsThreshold = *value;
    if (const auto text = get("VANTORAUDIO_VAD_HANGOVER_CHUNKS"))
        if (const auto value = platform::numbers::parseInteger(*text, true); value && *value >= 1)
            tuning.vadHangoverChunks = *value;
    if (const auto text = get("VANTORAUDIO_RESCUE_RMS_THRESHOLD"))
        tuning.rescueRmsThreshold = parseFloat(*text).value_or(tuning.rescueRmsThreshold);
    if (const auto text = get("VANTORAUDIO_DISABLE_BLANK_RESCUE")) {
        const std::string value = platform::text::lowercased(*text);
        tuning.blankRescueEnabled = value == "0" || value == "false" || value == "no";
    }
    return tuning;
}

const Manager::Tuning& Manager::Tuning::ofProcess() {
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
    const OperationGate::Turn turn(gate_);
    resetStream();
    for (const NemotronNetwork network : {encoder, decoder, joint}) networks_.erase(network);
    melExtractor_.reset();
    prefetchMelExtractor_.reset();
    stream_.networks.reset();
    setTokenizer(nullptr);
    logger_.info("StreamingNemotronMultilingualAsrManager resources cleaned up");
}

// Sound

void Manager::requireReady() const {
    if (!stream_.networks || !melExtractor_ || !tokenizer_ || !networks_.contains(encoder) ||
        !NemotronNetworkFiles::hasDecodePath(networks_))
        throw ASRError::notInitialized();
}

void Manager::appendAudio(const platform::AVAudioPCMBuffer& buffer) {
    const std::vector<float> samples = audioConverter_.resampleBuffer(buffer);
    std::lock_guard lock(mutex_);
    audio_.insert(audio_.end(), samples.begin(), samples.end());
}

void Manager::process(const platform::AVAudioPCMBuffer& buffer) {
    process(audioConverter_.resampleBuffer(buffer));
}

void Manager::process(std::span<const float> samples) {
    const OperationGate::Turn turn(gate_);
    requireReady();
    {
        std::lock_guard lock(mutex_);
        audio_.insert(audio_.end(), samples.begin(), samples.end());
    }
    decodeWholeChunks();
}

/// Up to `count` samples, `from` behind the first that isn't decoded.
std::vector<float> Manager::waitingAudio(std::size_t from, std::size_t count) const {
    std::lock_guard lock(mutex_);
    const std::span waiting = std::span(audio_).subspan(audioOffset_);
    const auto wanted = waiting.subspan(std::min(from, waiting.size()));
    return {wanted.begin(), wanted.begin() + std::ptrdiff_t(std::min(count, wanted.size()))};
}

void Manager::dropAudio(std::size_t count) {
    std::lock_guard lock(mutex_);
    audioOffset_ += count;
    // The rest is moved now and then only.
    if (audioOffset_ < audio_.size() && audioOffset_ <= 16 * std::size_t(config_.chunkSamples())) return;
    audio_.erase(audio_.begin(), audio_.begin() + std::ptrdiff_t(audioOffset_));
    audioOffset_ = 0;
}

void Manager::decodeWholeChunks() {
    const auto length = std::size_t(config_.chunkSamples());
    for (;;) {
        const std::vector<float> chunk = waitingAudio(0, length);
        if (chunk.size() < length) return;
        platform::checkCancellation();
        std::vector<float> next = waitingAudio(length, length);
        if (next.size() < length) next.clear();
        processChunkTracked(chunk, next);
        dropAudio(length);
    }
}

void Manager::takeCheckpoint() {
    checkpoint_ = Checkpoint{.stream = stream_,
                             .rescue = rescue_,
                             .detectedBlankSpanCount = detectedBlankSpanCount_,
                             .blankRescueCount = blankRescueCount_,
                             .idCount = accumulatedTokenIds_.size(),
                             .timingCount = accumulatedTokenTimings_.size(),
                             .firstDetectedLanguage = firstDetectedLanguage_,
                             .biasState = vocabularyBias_ ? std::optional(vocabularyBias_->matchState())
                                                          : std::nullopt};
    if (!stream_.networks || !stream_.networks->encoderState) return;
    // The encoder changes this one in place.
    const platform::MLModel& model = networks_.at(encoder);
    const platform::MLState copy = model.makeState();
    for (const auto& [name, description] : model.modelDescription().stateDescriptionsByName)
        copy.multiArray(name).copyFrom(stream_.networks->encoderState->multiArray(name));
    checkpoint_->stream.networks->encoderState = copy;
}

void Manager::returnToCheckpoint() {
    if (!checkpoint_) return;
    Checkpoint before = *std::exchange(checkpoint_, std::nullopt);
    stream_ = std::move(before.stream);
    rescue_ = std::move(before.rescue);
    detectedBlankSpanCount_ = before.detectedBlankSpanCount;
    blankRescueCount_ = before.blankRescueCount;
    if (vocabularyBias_) vocabularyBias_->setMatchState(before.biasState.value_or(std::u32string()));

    std::lock_guard lock(mutex_);
    const auto erase = [](auto& list, std::size_t from, std::size_t count) {
        list.erase(list.begin() + std::ptrdiff_t(from), list.begin() + std::ptrdiff_t(from + count));
    };
    for (auto inserted = before.insertions.rbegin(); inserted != before.insertions.rend(); ++inserted) {
        erase(accumulatedTokenIds_, inserted->id, inserted->idCount);
        erase(accumulatedTokenTimings_, inserted->timing, inserted->timingCount);
    }
    accumulatedTokenIds_.resize(before.idCount);
    accumulatedTokenTimings_.resize(before.timingCount);
    firstDetectedLanguage_ = std::move(before.firstDetectedLanguage);
}

// Results

std::string Manager::finish() { return finishWithTokenTimings().text; }

Manager::TimedText Manager::finishWithTokenTimings() {
    const OperationGate::Turn turn(gate_);
    requireReady();
    decodeWholeChunks();
    const auto length = std::size_t(config_.chunkSamples());
    if (std::vector<float> rest = waitingAudio(0, length); !rest.empty()) {
        const std::size_t count = rest.size();
        rest.resize(length);
        processChunkTracked(rest, {});
        dropAudio(count);
    }
    if (rescueActive()) {
        if (rescue_.open) closeSpanAndMaybeRescue();
        publishPartialTranscript(true);
    }

    TimedText result{tokenizer_->decode(accumulatedTokenIds_).text, {}};
    lastDeliveredPartialText_.reset();
    if (vocabularyBias_) vocabularyBias_->resetMatchState();
    if (appendTerminalPunctuation) result.text = tidyTerminalPunctuation(result.text, firstDetectedLanguage_);
    std::lock_guard lock(mutex_);
    lastFinish_ = {std::ssize(accumulatedTokenIds_), firstDetectedLanguage_, stream_.processedChunks};
    accumulatedTokenIds_.clear();
    result.timings = std::exchange(accumulatedTokenTimings_, {});
    return result;
}

void Manager::reset() {
    const OperationGate::Turn turn(gate_);
    resetStream();
}

void Manager::resetStream() {
    checkpoint_.reset();
    stream_.frameBase = stream_.processedChunks = 0;
    {
        std::lock_guard lock(mutex_);
        audio_.clear();
        audioOffset_ = 0;
        accumulatedTokenIds_.clear();
        accumulatedTokenTimings_.clear();
        firstDetectedLanguage_.reset();
    }
    if (vocabularyBias_) vocabularyBias_->resetMatchState();
    try {
        resetStates();
    } catch (const platform::MLModelError& error) {
        logger_.error(std::string("Failed to reset states: ") + error.what());
    }
    seedForcedPrefix();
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
    return lastFinish_;
}

std::string Manager::tidyTerminalPunctuation(const std::string& text,
                                             const std::optional<std::string>& language) {
    static constexpr std::array<std::string_view, 7> marks{".", "!", "?", "。", "！", "？", "…"};
    const std::string_view trimmed = platform::text::trimmed(text, platform::text::Space::blanksAndBreaks);
    if (trimmed.empty()) return text;
    const std::string_view first = platform::text::prefix(trimmed, 1);
    std::string tidy = platform::text::uppercased(first) + std::string(trimmed.substr(first.size()));
    if (!std::ranges::count(marks, platform::text::suffix(trimmed, 1))) {
        const bool isWide = language && (language->starts_with("zh") || language->starts_with("ja"));
        tidy += isWide ? "。" : ".";
    }
    return tidy;
}

} // namespace vantor
