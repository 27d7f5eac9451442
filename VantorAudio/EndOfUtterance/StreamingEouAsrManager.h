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

/// The networks of one model set with their vocabulary.
struct StreamingEouModels {
    platform::MLModel encoder;
    RnntDecoder::Networks decoder;
    TokenPieces vocabulary;

    /// The decoder consists of two networks. If the environment variable VANTOR_EOU_FUSED is 1 and the folder
    /// has one that does the work of both ("fused"), uses that. Throws AsrModelsError for networks made for
    /// another chunk size, platform::MLModelError, platform::FileError and platform::JsonError.
    static StreamingEouModels load(const platform::Path& folder,
                                   const platform::MLModelConfiguration& configuration,
                                   StreamingChunkSize chunkSize);
};

/// A small live recogniser that also detects the end of an utterance:
///
///     StreamingEouAsrManager recognizer({.chunkSize = StreamingChunkSize::ms320});
///     recognizer.loadModels();
///     recognizer.setEouCallback([](const std::string& text) { … });
///     recognizer.appendAudio(buffer);
///     recognizer.processBufferedAudio();
///
/// It reports only the first end; call `reset` to detect the next one. StreamingAsrManager explains what all
/// live recognisers do. Functions that only this class has don't wait while sound is being decoded, except
/// for those that load models.
class StreamingEouAsrManager : public LiveRecognizer,
                               public StreamingAsrTokenTimestampProvider,
                               public StreamingAsrRawTokenProvider,
                               public StreamingAsrEouProvider {
public:
    struct Settings {
        platform::MLModelConfiguration configuration = {};
        StreamingChunkSize chunkSize = StreamingChunkSize::ms160;
        int eouDebounceMs = 1280;   ///< silence after an utterance before its end is reported
        bool debugFeatures = false; ///< keeps the encoder's input for `saveDebugFeatures`
    };
    explicit StreamingEouAsrManager(const Settings& settings);

    std::string displayName() const override;
    StreamingChunkSize chunkSize() const { return chunkSize_; }

    /// Loads the models, and downloads them if necessary. `directory` is for the models of all chunk sizes,
    /// by default "parakeet-eou-streaming" in VantorAudio's own folder. Throws like ModelHub and
    /// StreamingEouModels.
    void loadModels() override { loadModels(std::nullopt); }
    void loadModels(const std::optional<platform::Path>& directory,
                    const std::optional<platform::MLModelConfiguration>& configuration = {},
                    const ProgressHandler& progressHandler = {});
    /// Loads the models from the folder that directly contains them.
    void loadModelsFrom(const platform::Path& folder);
    /// Like every load, discards the sound that is still buffered.
    void loadModels(StreamingEouModels models);

    /// Adds silence. Does nothing unless the duration is positive and at most an hour.
    void injectSilence(double seconds);

    /// Sets the function that is called at the end of an utterance, with the text so far.
    void setEouCallback(std::function<void(const std::string& text)> callback);
    bool eouDetected() const;
    int eouDebounceMs() const { return eouDebounceMs_; }
    void setEouDebounceMs(int milliseconds) { eouDebounceMs_ = milliseconds; }

    /// Returns when the frames of tokens begin, in milliseconds. `baseFrame` is added to each frame's number.
    static std::vector<int> computeTokenTimestampsMs(std::int64_t baseFrame,
                                                     std::span<const std::int64_t> tokenFrames,
                                                     int frameDurationMs);
    std::vector<int> getTokenTimestampsMs() const override;
    std::vector<std::string> getRawTokenStrings() const override;
    std::vector<int> getEouTimestampsMs() const override;

    /// Writes the encoder's input since the last reset as JSON; empty without `Settings::debugFeatures`.
    void saveDebugFeatures(const platform::Path& file) const;

private:
    void requireLoaded() const override {} // models are only needed once there is enough sound
    std::optional<Window> nextWindow(std::int64_t end, bool isFinal) override;
    Notification decode(const Window& window, std::vector<float> samples) override;
    std::string finalText() override;
    void resetStream() override;
    void unload() override;

    /// Returns whether the utterance has just ended. `isEndReported` is true if the decoder has found an end.
    bool updateEndOfUtterance(bool hasTokens, bool isEndReported);

    /// What the encoder remembers of earlier windows: its arrays "pre_cache" and "cache_last_…".
    struct EncoderState {
        platform::MLMultiArray pre;           ///< the last mel frames of the previous window
        platform::MLMultiArray channel, time; ///< caches of its attention and of its convolutions
        platform::MLMultiArray length;        ///< how much of `channel` is filled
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

    platform::MLModelConfiguration configuration_; ///< only for functions that load models

    // Only for calls that hold `gate_`.
    std::unique_ptr<Loaded> loaded_;
    AudioMelSpectrogram melProcessor_;
    std::string text_;
    std::int64_t processedChunks_ = 0;
    /// Position, in samples, at which the decoder first reported the end of the utterance ("EOU"). The end
    /// counts only if silence follows.
    std::optional<std::int64_t> eouFirstReportedAt_;

    mutable std::mutex resultsMutex_; ///< guards everything below
    struct Results {
        std::vector<int> tokenTimestampsMs;
        std::vector<std::string> rawTokenStrings;
        std::vector<int> eouTimestampsMs;
    } results_;
    bool isEouConfirmed_ = false; ///< the reported end was followed by silence
    std::vector<float> debugFeatureBuffer_;
    std::function<void(const std::string&)> eouCallback_;
};

} // namespace vantor
