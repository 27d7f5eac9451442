#pragma once

#include "Platform/Models/MLModel.h"
#include "Platform/System/Path.h"
#include "VantorAudio/ModelHub/DownloadProgress.h"
#include "VantorAudio/Recognition/ASRResult.h"
#include "VantorAudio/Recognition/EncoderCacheManager.h"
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

    /// Uses `defaultConfig` if the folder has no metadata. Throws AsrModelsError if the networks have other
    /// sizes. Also throws ASRError, platform::MLModelError, platform::FileError and platform::JsonError.
    static StreamingNemotronModels load(const platform::Path& folder,
                                        const platform::MLModelConfiguration& configuration,
                                        const NemotronStreamingConfig& defaultConfig = {});
};

/// A live recogniser for English. Its encoder keeps a state, so each chunk is processed only once.
/// StreamingAsrManager explains what all live recognisers do. `config` and `getTokenTimings` never wait.
class StreamingNemotronAsrManager : public LiveRecognizer {
public:
    explicit StreamingNemotronAsrManager(
        const std::optional<platform::MLModelConfiguration>& configuration = {},
        std::optional<NemotronChunkSize> requestedChunkSize = {});

    /// The name includes the chunk length of the loaded models.
    std::string displayName() const override;
    NemotronStreamingConfig config() const; ///< sizes of the loaded models

    /// Loads the models, downloading them first if necessary. Their folder is in `directory`, by default
    /// VantorAudio's own folder for models. Throws like ModelHub and StreamingNemotronModels, and ASRError
    /// `encoderInstantiationFailed` if a test shows that the encoder doesn't work: it returns only zeros.
    void loadModels() override { loadModels(std::nullopt); }
    void loadModels(const std::optional<platform::Path>& directory,
                    const std::optional<platform::MLModelConfiguration>& configuration = {},
                    const ProgressHandler& progressHandler = {});
    /// Loads the models from exactly this folder, without using the network.
    void loadModelsFrom(const platform::Path& folder);
    void loadModels(StreamingNemotronModels models);

    struct TimedText {
        std::string text;
        /// Times in seconds since the last reset. They include the silence with which each `finish` fills up
        /// its last chunk.
        std::vector<TokenTiming> timings;
    };
    TimedText finishWithTokenTimings();
    /// Returns the timings of the tokens since the last `finish`.
    std::vector<TokenTiming> getTokenTimings() const;

    using LiveRecognizer::setEncoderOutputCallback;

private:
    /// The state between two chunks.
    struct State {
        EncoderCacheManager::Caches encoderCaches;
        std::optional<platform::MLMultiArray> mel = {}; ///< the last mel frames of the previous chunk
        RnntDecoder::State decoder;
        std::int64_t frameCount = 0; ///< frames decoded so far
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

    platform::MLModelConfiguration loadingConfiguration_; ///< how to run the models that are loaded next

    // Only for calls that hold `gate_`.
    std::unique_ptr<Loaded> loaded_;
    std::string text_;

    mutable std::mutex resultsMutex_; ///< guards everything below
    NemotronStreamingConfig modelConfig_;
    std::vector<TokenTiming> tokenTimings_;         ///< since the last `finish`
    std::vector<TokenTiming> finishedTokenTimings_; ///< those of the last `finish`
};

} // namespace vantor
