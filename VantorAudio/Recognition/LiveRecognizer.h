#pragma once

#include "Platform/Models/MLFeatureProvider.h"
#include "Platform/Tasks/OperationGate.h"
#include "Platform/Tasks/RunningOperations.h"
#include "VantorAudio/Recognition/LiveAudio.h"
#include "VantorAudio/Recognition/StreamingAsrManager.h"

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace vantor {

/// The base class of live recognisers. Buffers sound while the networks work, and decodes one window after
/// the other. A window that fails changes nothing, so it can be retried.
///
/// A subclass chooses and decodes windows, in functions that are called one at a time, with no mutex locked.
class LiveRecognizer : public StreamingAsrManager {
public:
    void appendAudio(const platform::AVAudioPCMBuffer& buffer) final { audio_.append(buffer); }
    void processBufferedAudio() override;
    /// Calls `appendAudio` and `processBufferedAudio`. If no models are loaded, the sound may be dropped.
    /// Otherwise, it is kept even if this call throws CancellationError.
    void process(const platform::AVAudioPCMBuffer& buffer);
    /// Decodes the rest of the sound and returns the text. Sound that arrives in the meantime is left for the
    /// next call.
    std::string finish() override;
    void reset() final;
    void cleanup() final;

    void setPartialTranscriptCallback(PartialTranscriptCallback callback) final;
    std::string getPartialTranscript() const final;

    /// The encoder's output for a window.
    struct EncoderOutput {
        std::map<std::string, platform::MLMultiArray> arrays;
        std::int64_t firstFrame = 0, endFrame = 0; ///< the decoded frames, as indices into the arrays
        std::int64_t frameOffset = 0;              ///< position of the arrays' first frame in the stream
    };
    using EncoderOutputCallback = std::function<void(const EncoderOutput&)>;

protected:
    /// A stretch of sound to decode. Positions count samples from the start of the stream, as in LiveAudio.
    struct Window {
        std::int64_t start = 0, end = 0;
        std::int64_t keepFrom = 0; ///< position of the first sample that later windows need
    };
    using Notification = std::function<void()>;

    /// Throws ASRError `notInitialized` if no models are loaded. A recogniser that can collect sound without
    /// models does nothing here.
    virtual void requireLoaded() const = 0;
    /// Returns the next window to decode, if it is complete. `end` is the end of the buffered sound.
    /// `isFinal` means that no more sound will follow, so the last window may be shorter.
    virtual std::optional<Window> nextWindow(std::int64_t end, bool isFinal) = 0;
    /// Decodes the whole window, or throws and changes nothing. Returns a function that notifies the
    /// listeners, or an empty one. Before it is called, the window's sound is released, so that the window
    /// isn't decoded again if a listener throws.
    virtual Notification decode(const Window& window, std::vector<float> samples) = 0;
    /// Called when no complete window is left.
    virtual void onWindowsDecoded(bool /*isFinal*/) {}
    /// Returns what `finish` returns.
    virtual std::string finalText() { return getPartialTranscript(); }
    virtual void resetStream() = 0;
    virtual void unload() = 0;

    /// Implements `nextWindow` for windows of the same length. Each one begins `step` samples after the
    /// previous one. The last ones may be shorter.
    std::optional<Window> nextFixedLengthWindow(std::int64_t length, std::int64_t step, std::int64_t end,
                                                bool isFinal) const;
    /// Sets the text so far, without spaces and tabs at both ends.
    void setTranscript(std::string_view text);
    void publishTranscript() const;
    void setEncoderOutputCallback(EncoderOutputCallback callback);
    /// Adds the arrays of the encoder's `output` to `published`, and passes that to the callback. Leaves out
    /// the encoder's state, whose arrays are named "cache_…".
    void publishEncoderOutput(const platform::MLFeatureProvider& output, EncoderOutput published) const;

    /// Replaces `models` with the result of `load`. Other calls use the old models until `load` returns. Only
    /// other loads have to wait.
    ///
    /// `begin` gets the new models just before they are used. If `cleanup` is called in the meantime, throws
    /// CancellationError.
    template<class Models, class Load, class Begin>
    void loadAndReplace(std::unique_ptr<Models>& models, const Load& load, const Begin& begin) {
        const platform::RunningOperations::Scope scope(loading_);
        const platform::OperationGate::Turn loadingTurn(loadingGate_);
        std::unique_ptr<Models> next = load();
        const platform::OperationGate::Turn turn(gate_);
        begin(*next);
        models.swap(next); // `next` releases the old models after `turn` has ended, so decoding can go on
        hasModels_ = true;
    }

    /// Held by each call that uses the models or replaces them. It isn't held while new models are being
    /// loaded, so that decoding with the old ones can go on.
    platform::OperationGate gate_;
    LiveAudio audio_;

private:
    void decodeWindows(bool isFinal);

    platform::OperationGate loadingGate_; ///< for one load at a time
    platform::RunningOperations loading_;
    std::atomic<bool> hasModels_ = false;

    mutable std::mutex mutex_; ///< guards everything below
    std::string transcript_;
    PartialTranscriptCallback partialCallback_;
    EncoderOutputCallback encoderOutputCallback_;
};

} // namespace vantor
