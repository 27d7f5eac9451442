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

/// The common part of live recognisers. Buffers sound while the networks work, and decodes one window after
/// the other. A window that fails changes nothing, so it can be retried.
///
/// A subclass chooses and decodes the windows. Its functions below are called one at a time, without a lock.
class LiveRecognizer : public StreamingAsrManager {
public:
    void appendAudio(const platform::AVAudioPCMBuffer& buffer) final { audio_.append(buffer); }
    void processBufferedAudio() override;
    /// Combines the two calls above. If cancelled, keeps the sound for the next call, provided that models
    /// are loaded.
    void process(const platform::AVAudioPCMBuffer& buffer);
    /// Sound that arrives in the meantime is left for the next processing.
    std::string finish() override;
    void reset() final;
    void cleanup() final;

    void setPartialTranscriptCallback(PartialTranscriptCallback callback) final;
    std::string getPartialTranscript() const final;

    /// The encoder's output for a window.
    struct EncoderOutput {
        std::map<std::string, platform::MLMultiArray> arrays;
        std::int64_t firstFrame = 0, endFrame = 0; ///< the range that was decoded
        std::int64_t frameOffset = 0;              ///< position of the arrays' first frame in the stream
    };
    using EncoderOutputCallback = std::function<void(const EncoderOutput&)>;

protected:
    /// Positions in the stream, as in LiveAudio.
    struct Window {
        std::int64_t start = 0, end = 0;
        std::int64_t keepFrom = 0; ///< later windows need no sound before it
    };
    using Notification = std::function<void()>;

    /// Throws ASRError `notInitialized` without models, if even a call without sound needs them.
    virtual void requireLoaded() const = 0;
    /// Returns the next window to decode, if any. `end` is the end of the buffered sound; `isFinal` means
    /// that no more will follow.
    virtual std::optional<Window> nextWindow(std::int64_t end, bool isFinal) = 0;
    /// Decodes the whole window, or throws and changes nothing. The returned function is called once the
    /// window's sound has been released; it notifies the listeners.
    virtual Notification decode(const Window& window, std::vector<float> samples) = 0;
    virtual void onWindowsDecoded(bool /*isFinal*/) {}
    /// The result of `finish`.
    virtual std::string finalText() { return getPartialTranscript(); }
    virtual void resetStream() = 0;
    virtual void unload() = 0;

    /// Returns the next of equally long windows. The last ones may be shorter.
    std::optional<Window> nextFixedLengthWindow(std::int64_t length, std::int64_t step, std::int64_t end,
                                                bool isFinal) const;
    /// Removes spaces and tabs at both ends.
    void setTranscript(std::string_view text);
    void publishTranscript() const;
    void setEncoderOutputCallback(EncoderOutputCallback callback);
    /// Leaves out the encoder's state: arrays named "cache_…".
    void publishEncoderOutput(const platform::MLFeatureProvider& output, EncoderOutput frames) const;

    /// Calls `load` and replaces `models` with the result. Until then, other calls use the old models; only
    /// other loads wait. `begin` gets the new models just before they are used. `cleanup` cancels all this,
    /// and the caller gets CancellationError.
    template<class Models, class Load, class Begin>
    void replace(std::unique_ptr<Models>& models, const Load& load, const Begin& begin) {
        const platform::RunningOperations::Scope scope(loading_);
        const platform::OperationGate::Turn loadingTurn(loadingGate_);
        std::unique_ptr<Models> next = load(); // after the swap the old ones, which are released last
        const platform::OperationGate::Turn turn(gate_);
        begin(*next);
        models.swap(next);
        hasModels_ = true;
    }

    platform::OperationGate gate_; ///< for all calls that may take long, except while they load models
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
