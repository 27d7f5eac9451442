#include "VantorAudio/Recognition/LiveRecognizer.h"

#include "Platform/Text/WhiteSpace.h"

#include <algorithm>
#include <exception>

namespace vantor {

void LiveRecognizer::processBufferedAudio() {
    const platform::OperationGate::Turn turn(gate_);
    requireLoaded();
    decodeWindows(false);
}

void LiveRecognizer::process(const platform::AVAudioPCMBuffer& buffer) {
    std::optional<platform::OperationGate::Turn> turn;
    try {
        turn.emplace(gate_);
    } catch (const platform::CancellationError&) {
        if (hasModels_) audio_.append(buffer);
        throw;
    }
    requireLoaded();
    audio_.append(buffer);
    decodeWindows(false);
}

std::string LiveRecognizer::finish() {
    const platform::OperationGate::Turn turn(gate_);
    requireLoaded();
    decodeWindows(true);
    return finalText();
}

void LiveRecognizer::decodeWindows(bool isFinal) {
    const std::int64_t lastEnd = isFinal ? audio_.flush() : 0;
    while (true) {
        platform::checkCancellation();
        const auto window = nextWindow(isFinal ? lastEnd : audio_.end(), isFinal);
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
                                          EncoderOutput frames) const {
    const EncoderOutputCallback callback = [&] {
        std::lock_guard lock(mutex_);
        return encoderOutputCallback_;
    }();
    if (!callback) return;
    for (const std::string& name : output.featureNames())
        if (const auto array = output.multiArray(name); array && !name.starts_with("cache_"))
            frames.arrays.emplace(name, *array);
    callback(frames);
}

std::optional<LiveRecognizer::Window> LiveRecognizer::nextFixedLengthWindow(std::int64_t length,
                                                                            std::int64_t step,
                                                                            std::int64_t end,
                                                                            bool isFinal) const {
    const std::int64_t start = audio_.begin();
    if (end - start < length && (!isFinal || start >= end)) return std::nullopt;
    return Window{start, std::min(start + length, end), std::min(start + step, end)};
}

} // namespace vantor
