#include "VantorAudio/Recognition/LiveRecognizer.h"

#include "Platform/Text/WhiteSpace.h"

#include <algorithm>
#include <exception>

namespace vantor {

void LiveRecognizer::processBufferedAudio() {
    const platform::OperationGate::Turn turn(gate_);
    requireLoaded();
    decodeWindows(/*isFinal=*/false);
}

void LiveRecognizer::process(const platform::AVAudioPCMBuffer& buffer) {
    std::optional<platform::OperationGate::Turn> turn;
    try {
        turn.emplace(gate_);
    } catch (const platform::CancellationError&) {
        if (hasModels_) audio_.append(buffer); // needs no turn; a later call can decode the sound
        throw;
    }
    requireLoaded();
    audio_.append(buffer);
    decodeWindows(/*isFinal=*/false);
}

std::string LiveRecognizer::finish() {
    const platform::OperationGate::Turn turn(gate_);
    requireLoaded();
    decodeWindows(/*isFinal=*/true);
    return finalText();
}

void LiveRecognizer::decodeWindows(bool isFinal) {
    std::optional<std::int64_t> finalEnd;
    if (isFinal) finalEnd = audio_.flush(); // sound that arrives from now on is left for the next call
    while (true) {
        platform::checkCancellation();
        const auto window = nextWindow(finalEnd ? *finalEnd : audio_.end(), isFinal);
        if (!window) break;
        const Notification notify = decode(*window, audio_.samples(window->start, window->end));
        audio_.release(window->keepFrom);
        if (notify) notify();
    }
    onWindowsDecoded(isFinal);
}

void LiveRecognizer::reset() {
    const platform::OperationGate::UncancellableTurn turn(gate_);
    resetStream();
    audio_.clear();
    setTranscript("");
}

void LiveRecognizer::cleanup() {
    loading_.cancelAll();
    const platform::OperationGate::UncancellableTurn turn(gate_);
    try {
        resetStream();
    } catch (const std::exception&) {
        // Whatever couldn't be reset is released now.
    }
    unload();
    hasModels_ = false;
    audio_.clear();
    setTranscript("");
}

void LiveRecognizer::setPartialTranscriptCallback(PartialTranscriptCallback callback) {
    std::lock_guard lock(mutex_);
    partialCallback_ = std::move(callback);
}

std::string LiveRecognizer::getPartialTranscript() const {
    std::lock_guard lock(mutex_);
    return transcript_;
}

void LiveRecognizer::setTranscript(std::string_view text) {
    const std::string_view trimmed = platform::text::trimmed(text, platform::text::Space::blanks);
    std::lock_guard lock(mutex_);
    transcript_ = trimmed;
}

void LiveRecognizer::publishTranscript() const {
    PartialTranscriptCallback callback;
    std::string text;
    {
        std::lock_guard lock(mutex_);
        callback = partialCallback_;
        text = transcript_;
    }
    if (callback) callback(text);
}

void LiveRecognizer::setEncoderOutputCallback(EncoderOutputCallback callback) {
    std::lock_guard lock(mutex_);
    encoderOutputCallback_ = std::move(callback);
}

void LiveRecognizer::publishEncoderOutput(const platform::MLFeatureProvider& output,
                                          EncoderOutput published) const {
    const EncoderOutputCallback callback = [&] {
        std::lock_guard lock(mutex_);
        return encoderOutputCallback_;
    }();
    if (!callback) return;
    for (const std::string& name : output.featureNames())
        if (const auto array = output.multiArray(name); array && !name.starts_with("cache_"))
            published.arrays.emplace(name, *array);
    callback(published);
}

std::optional<LiveRecognizer::Window> LiveRecognizer::nextFixedLengthWindow(std::int64_t length,
                                                                            std::int64_t step,
                                                                            std::int64_t end,
                                                                            bool isFinal) const {
    const std::int64_t start = audio_.begin();
    const bool isComplete = end - start >= length, isRest = isFinal && start < end;
    if (!isComplete && !isRest) return std::nullopt;
    return Window{
        .start = start, .end = std::min(start + length, end), .keepFrom = std::min(start + step, end)};
}

} // namespace vantor
