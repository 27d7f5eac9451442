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

/// What live recognisers have in common: sound waits here while the networks work, window after window is
/// decoded, and a window that fails changes nothing, so that it can be tried again.
///
/// A subclass says where the windows lie and decodes one. Its functions below are called one at a time,
/// without a lock.
class LiveRecognizer : public StreamingAsrManager {
public:
    void appendAudio(const platform::AVAudioPCMBuffer& buffer) final { audio_.append(buffer); }
    void processBufferedAudio() override;
    /// Both in one. A cancelled one keeps the sound for the next, if there are models.
    void process(const platform::AVAudioPCMBuffer& buffer);
    /// What arrives meanwhile belongs to the next processing.
    std::string finish() override;
    void reset() final;
    void cleanup() final;

    void setPartialTranscriptCallback(PartialTranscriptCallback callback) final;
    std::string getPartialTranscript() const final;

    /// What the encoder gave for a window.
    struct EncoderOutput {
        std::map<std::string, platform::MLMultiArray> arrays;
        std::int64_t firstFrame = 0, endFrame = 0; ///< those that were read
        std::int64_t frameOffset = 0;              ///< of the arrays' first frame in the stream
    };
    using EncoderOutputCallback = std::function<void(const EncoderOutput&)>;

protected:
    /// Positions in the stream, as in LiveAudio.
    struct Window {
        std::int64_t start = 0, end = 0;
        std::int64_t keepFrom = 0; ///< later windows need no sound before it
    };
    using Announcement = std::function<void()>;

    /// Throws ASRError `notInitialized`, if decoding needs models even where there is nothing to decode.
    virtual void requireLoaded() const = 0;
    /// `end`: of the sound that there is. `isFinal`: there won't be more.
    virtual std::optional<Window> nextWindow(std::int64_t end, bool isFinal) = 0;
    /// Throws, or takes the window in as a whole. What it returns is called when the sound has moved on: it
    /// tells those who listen.
    virtual Announcement decode(const Window& window, std::vector<float> samples) = 0;
    virtual void windowsDecoded(bool /*isFinal*/) {}
    /// The result of `finish`.
    virtual std::string finishedText() { return getPartialTranscript(); }
    virtual void resetStream() = 0;
    virtual void unload() = 0;

    /// For windows of one length. The last ones may hold less sound.
    std::optional<Window> evenWindow(std::int64_t length, std::int64_t step, std::int64_t end,
                                     bool isFinal) const;
    /// Blanks at its ends don't count.
    void setTranscript(std::string_view text);
    void announceTranscript() const;
    void setEncoderOutputCallback(EncoderOutputCallback callback);
    /// Leaves out what the encoder remembers: arrays called "cache_…".
    void announceEncoderOutput(const platform::MLFeatureProvider& output, EncoderOutput frames) const;

    /// Calls `load`, which nobody but other loads waits for, and puts what it returns in the place of
    /// `models` when their turn comes; until then those serve. `begin` gets the new ones first. `cleanup`
    /// ends all of it: its caller gets CancellationError.
    template<class Models, class Load, class Begin>
    void replace(std::unique_ptr<Models>& models, const Load& load, const Begin& begin) {
        const platform::RunningOperations::Scope scope(loading_);
        const platform::OperationGate::Turn loadingTurn(loadingGate_);
        std::unique_ptr<Models> next = load(); // then the old ones, which go last
        const platform::OperationGate::Turn turn(gate_);
        begin(*next);
        models.swap(next);
        hasModels_ = true;
    }

    platform::OperationGate gate_; ///< for all calls that don't return at once, but not while they load
    LiveAudio audio_;

private:
    void decodeWindows(bool isFinal);

    platform::OperationGate loadingGate_; ///< for one load at a time
    platform::RunningOperations loading_;
    std::atomic<bool> hasModels_ = false;

    mutable std::mutex mutex_; ///< for all below
    std::string transcript_;
    PartialTranscriptCallback partialCallback_;
    EncoderOutputCallback encoderOutputCallback_;
};

} // namespace vantor
