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

/// The networks for one length of chunk, and what their "metadata.json" says.
struct StreamingNemotronModels {
    NemotronStreamingConfig config;
    platform::MLModel encoder;
    RnntDecoder::Networks decoder;
    TokenPieces vocabulary;

    /// `config` counts where the folder has no metadata. Throws AsrModelsError for networks of other sizes
    /// than that says, ASRError, platform::MLModelError, platform::FileError and platform::JsonError.
    static StreamingNemotronModels load(const platform::Path& folder,
                                        const platform::MLModelConfiguration& configuration,
                                        const NemotronStreamingConfig& config = {});
};

/// The live recogniser for English. Its encoder remembers what it heard, so each chunk is heard once only.
/// Calls are those of StreamingAsrManager; those that only this class has return at once.
class StreamingNemotronAsrManager : public LiveRecognizer {
public:
    explicit StreamingNemotronAsrManager(
        const std::optional<platform::MLModelConfiguration>& configuration = {},
        std::optional<NemotronChunkSize> requestedChunkSize = {});

    /// Names the chunks of the models that are loaded.
    std::string displayName() const override;
    NemotronStreamingConfig config() const; ///< theirs, too

    /// Throws as ModelHub and StreamingNemotronModels do, and ASRError `encoderInstantiationFailed` for an
    /// encoder that computes nothing. A models root in place of the toolkit's own may be given.
    void loadModels() override { loadModels(std::nullopt); }
    void loadModels(const std::optional<platform::Path>& directory,
                    const std::optional<platform::MLModelConfiguration>& configuration = {},
                    const ProgressHandler& progressHandler = {});
    void loadModelsFrom(const platform::Path& folder);
    void loadModels(StreamingNemotronModels models);

    struct TimedText {
        std::string text;
        std::vector<TokenTiming> timings; ///< seconds since the last reset
    };
    TimedText finishWithTokenTimings();
    /// Of the tokens since the last `finish`.
    std::vector<TokenTiming> getTokenTimings() const;

    using LiveRecognizer::setEncoderOutputCallback;

private:
    /// What goes from chunk to chunk.
    struct State {
        platform::MLMultiArray channel, time, length;   ///< the encoder's
        std::optional<platform::MLMultiArray> mel = {}; ///< the last frames of the chunk before
        RnntDecoder::State decoder;
        std::int64_t frames = 0; ///< decoded so far
    };
    struct Loaded {
        StreamingNemotronModels models;
        RnntDecoder decoder;
        NemotronMelExtractor melExtractor;
        State state;
    };

    void requireLoaded() const override;
    std::optional<Window> nextWindow(std::int64_t end, bool isFinal) override;
    Announcement decode(const Window& window, std::vector<float> samples) override;
    std::string finishedText() override;
    void resetStream() override;
    void unload() override;

    static std::unique_ptr<Loaded> prepare(StreamingNemotronModels models);
    void replaceModels(const std::function<std::unique_ptr<Loaded>()>& load);
    static State initialState(const NemotronStreamingConfig& config, const RnntDecoder& decoder);
    static platform::MLModel::Features encode(const StreamingNemotronModels& models, const State& state,
                                              const platform::MLMultiArray& mel);

    const std::optional<NemotronChunkSize> requestedChunkSize_;

    platform::MLModelConfiguration configuration_; ///< for one load at a time

    // Under the gate.
    std::unique_ptr<Loaded> loaded_;
    std::string text_;

    mutable std::mutex heardMutex_; ///< for all below
    NemotronStreamingConfig config_;
    std::vector<TokenTiming> tokenTimings_, lastFinishTokenTimings_;
};

} // namespace vantor
