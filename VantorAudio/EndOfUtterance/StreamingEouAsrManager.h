#pragma once

#include "VantorAudio/EndOfUtterance/StreamingChunkSize.h"
#include "VantorAudio/Foundation/AudioMelSpectrogram.h"
#include "VantorAudio/ModelHub/DownloadProgress.h"
#include "VantorAudio/Recognition/LiveRecognizer.h"
#include "VantorAudio/Recognition/RnntDecoder.h"
#include "VantorAudio/Recognition/Tokenizer.h"

#include "Platform/Models/MLModel.h"
#include "Platform/System/Path.h"

#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace vantor {

/// The networks of one build.
struct StreamingEouModels {
    platform::MLModel encoder;
    RnntDecoder::Networks decoder;
    TokenPieces vocabulary;

    /// The environment variable VANTOR_EOU_FUSED=1 asks for the fused decoder, if the folder has one. Throws
    /// AsrModelsError for those of another build, platform::MLModelError, platform::FileError and
    /// platform::JsonError.
    static StreamingEouModels load(const platform::Path& folder,
                                   const platform::MLModelConfiguration& configuration,
                                   StreamingChunkSize chunkSize);
};

/// A small live recogniser that also tells when the speaker has finished an utterance:
///
///     StreamingEouAsrManager recognizer({.chunkSize = StreamingChunkSize::ms320});
///     recognizer.loadModels();
///     recognizer.setEouCallback([](const std::string& text) { … });
///     recognizer.appendAudio(buffer);
///     recognizer.processBufferedAudio();
///
/// It tells so once; `reset` makes it listen for the next end. Calls are those of StreamingAsrManager; those
/// that only this class has return at once.
class StreamingEouAsrManager : public LiveRecognizer,
                               public StreamingAsrTokenTimestampProvider,
                               public StreamingAsrRawTokenProvider,
                               public StreamingAsrEouProvider {
public:
    struct Settings {
        platform::MLModelConfiguration configuration = {};
        StreamingChunkSize chunkSize = StreamingChunkSize::ms160;
        int eouDebounceMs = 1280; ///< so long nobody may speak after the end of an utterance
        bool debugFeatures = false;
    };
    explicit StreamingEouAsrManager(const Settings& settings);

    std::string displayName() const override;
    StreamingChunkSize chunkSize() const { return chunkSize_; }

    /// Throws as ModelHub and StreamingEouModels do. A models root in place of the toolkit's own may be
    /// given.
    void loadModels() override { loadModels(std::nullopt); }
    void loadModels(const std::optional<platform::Path>& directory,
                    const std::optional<platform::MLModelConfiguration>& configuration = {},
                    const ProgressHandler& progressHandler = {});
    void loadModelsFrom(const platform::Path& folder);
    /// All that load begin with the sound that comes after.
    void loadModels(StreamingEouModels models);

    /// Other durations than silence can have are ignored; an hour is the longest.
    void injectSilence(double seconds);

    /// Gets the text so far.
    void setEouCallback(std::function<void(const std::string& text)> callback);
    bool eouDetected() const;
    int eouDebounceMs() const { return eouDebounceMs_; }
    void setEouDebounceMs(int milliseconds) { eouDebounceMs_ = milliseconds; }

    /// Frames count from `baseFrame`.
    static std::vector<int> computeTokenTimestampsMs(std::int64_t baseFrame,
                                                     std::span<const std::int64_t> tokenFrames,
                                                     int frameDurationMs);
    std::vector<int> getTokenTimestampsMs() const override;
    std::vector<std::string> getRawTokenStrings() const override;
    std::vector<int> getEouTimestampsMs() const override;

    /// Writes what the encoder was given since the last reset, as JSON, if the settings asked to keep it.
    void saveDebugFeatures(const platform::Path& file) const;

private:
    void requireLoaded() const override {} // too little sound is fine without models
    std::optional<Window> nextWindow(std::int64_t end, bool isFinal) override;
    Announcement decode(const Window& window, std::vector<float> samples) override;
    std::string finishedText() override;
    void resetStream() override;
    void unload() override;

    bool confirmsEndOfUtterance(bool hasTokens, bool reported);

    /// What the encoder hands on to the next window.
    struct EncoderState {
        platform::MLMultiArray pre, channel, time, length;
    };
    struct Loaded {
        platform::MLModel encoder;
        RnntDecoder decoder;
        TokenPieces vocabulary;
        EncoderState encoderState;
        RnntDecoder::State decoderState;
    };
    EncoderState initialEncoderState() const;
    void replaceModels(const std::function<StreamingEouModels()>& load);

    const StreamingChunkSize chunkSize_;
    const StreamingChunkGeometry geometry_ = geometry(chunkSize_);
    const bool debugFeatures_;
    std::atomic<int> eouDebounceMs_;

    platform::MLModelConfiguration configuration_; ///< for one load at a time

    // Under the gate.
    std::unique_ptr<Loaded> loaded_;
    AudioMelSpectrogram melProcessor_;
    std::string text_;
    std::int64_t processedChunks_ = 0;
    std::optional<std::int64_t> eouFirstDetectedAt_; ///< sample

    mutable std::mutex heardMutex_; ///< for all below
    struct Heard {
        std::vector<int> tokenTimestampsMs;
        std::vector<std::string> rawTokenStrings;
        std::vector<int> eouTimestampsMs;
    } heard_;
    bool eouDetected_ = false;
    std::vector<float> debugFeatureBuffer_;
    std::function<void(const std::string&)> eouCallback_;
};

} // namespace vantor
