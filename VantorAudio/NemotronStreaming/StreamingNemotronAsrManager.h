#pragma once

#include "Platform/Models/MLModel.h"
#include "Platform/System/Path.h"
#include "VantorAudio/ModelHub/DownloadProgress.h"
#include "VantorAudio/Recognition/ASRResult.h"
#include "VantorAudio/Recognition/LiveRecognizer.h"
#include "VantorAudio/Recognition/NemotronStreamingConfig.h"
#include "VantorAudio/Recognition/RnntDecoder.h"
#include "VantorAudio/Recognition/Tokenizer.h"

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace vantor {

/// The networks for one chunk length, and their sizes from "metadata.json".
struct StreamingNemotronModels {
    NemotronStreamingConfig config;
    platform::MLModel encoder;
    RnntDecoder::Networks decoder;
    TokenPieces vocabulary;

    /// Uses `config` if the folder has no metadata. Throws AsrModelsError if the networks have other sizes,
    /// ASRError, platform::MLModelError, platform::FileError and platform::JsonError.
    static StreamingNemotronModels load(const platform::Path& folder,
                                        const platform::MLModelConfiguration& configuration,
                                        const NemotronStreamingConfig& config = {});
};

/// A live recogniser for English. Its encoder keeps a state, so each chunk is processed only once. For the
/// calls, see StreamingAsrManager. `config` and `getTokenTimings` return at once.
class StreamingNemotronAsrManager : public LiveRecognizer {
public:
    explicit StreamingNemotronAsrManager(
        const std::optional<platform::MLModelConfiguration>& configuration = {},
        std::optional<NemotronChunkSize> requestedChunkSize = {});

    /// The name includes the chunk length of the loaded models.
    std::string displayName() const override;
    NemotronStreamingConfig config() const; ///< sizes of the loaded models

    /// Loads the models from a models root, by default the toolkit's own. Throws like ModelHub and
    /// StreamingNemotronModels, and ASRError `encoderInstantiationFailed` if the encoder returns only zeros.
    void loadModels() override { loadModels(std::nullopt); }
    void loadModels(const std::optional<platform::Path>& directory,
                    const std::optional<platform::MLModelConfiguration>& configuration = {},
                    const ProgressHandler& progressHandler = {});
    void loadModelsFrom(const platform::Path& folder);
    void loadModels(StreamingNemotronModels models);

    struct TimedText {
        std::string text;
        /// Times in seconds since the last reset. Each `finish` counts its last chunk as a whole one.
        std::vector<TokenTiming> timings;
    };
    TimedText finishWithTokenTimings();
    /// Returns the timings of the tokens since the last `finish`.
    std::vector<TokenTiming> getTokenTimings() const;

    using LiveRecognizer::setEncoderOutputCallback;

private:
    /// The state between two chunks.
    struct State {
        platform::MLMultiArray channel, time, length;   ///< the encoder's state
        std::optional<platform::MLMultiArray> mel = {}; ///< the last mel frames of the previous chunk
        RnntDecoder::State decoder;
        std::int64_t frames = 0; ///< frames decoded so far
    };
    struct Loaded {
        StreamingNemotronModels models;
        RnntDecoder decoder;
        NemotronMelExtractor melExtractor;
        State state;
    };

    void requireLoaded() const override;
    std::optional<Window> nextWindow(std::int64_t end, bool isFinal) override;
    Notification decode(const Window& window, std::vector<float> samples) override;
    std::string finalText() override;
    void resetStream() override;
    void unload() override;

    static std::unique_ptr<Loaded> prepare(StreamingNemotronModels models);
    void replaceModels(const std::function<std::unique_ptr<Loaded>()>& load);
    static State initialState(const NemotronStreamingConfig& config, const RnntDecoder& decoder);
    static platform::MLModel::Features encode(const StreamingNemotronModels& models, const State& state,
                                              const platform::MLMultiArray& mel);

    const std::optional<NemotronChunkSize> requestedChunkSize_;

    platform::MLModelConfiguration configuration_; ///< only used while models are loaded

    // Only for calls that hold `gate_`.
    std::unique_ptr<Loaded> loaded_;
    std::string text_;

    mutable std::mutex resultsMutex_; ///< guards everything below
    NemotronStreamingConfig config_;
    std::vector<TokenTiming> tokenTimings_, lastFinishTokenTimings_;
};

} // namespace vantor
