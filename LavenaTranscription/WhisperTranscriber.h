#pragma once

#include "LavenaCore/Settings/LavenaSettings.h"
#include "LavenaTranscription/SpeechTranscriber.h"

#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

namespace auralex {
class Auralex;
struct DecodingOptions;
} // namespace auralex

namespace lavena {

/// The speech recogniser of the user's choice. It fetches and loads the model when it is first needed and
/// keeps it. Any thread; `settings`, `update` and `isReady` never wait for the others. What is virtual lets a
/// test recognise by a script.
class WhisperTranscriber : public SpeechTranscriber {
public:
    struct Settings {
        std::string model{SpeechModelOption::defaultId};
        std::optional<std::string> language = "pl"; ///< nothing: the recogniser finds out
        std::optional<std::string> vocabularyPrompt;
        platform::Path downloadBase;               ///< where models are put, and looked for first
        std::optional<platform::Path> bundledBase; ///< holds models that came with the program

        Settings(); ///< models lie beside the transcript database
        Settings(const LavenaSettings& settings, platform::Path downloadBase);
        bool operator==(const Settings&) const = default;

        struct LocalModel {
            platform::Path folder;
            platform::Path base; ///< under which it was found
        };
        std::optional<LocalModel> localModel() const;
    };

    struct Phase {
        enum class Kind { downloading, loading, ready } kind;
        double fraction = 0; ///< 0 to 1, of the download

        bool operator==(const Phase&) const = default;
    };
    using PhaseCallback = std::function<void(Phase)>;

    explicit WhisperTranscriber(Settings settings) : settings_(std::move(settings)) {}

    Settings settings() const;
    /// Takes effect with the next request. The loaded model stays unless another one was chosen.
    virtual void update(const Settings& settings);
    bool isReady() const; ///< the chosen model is loaded
    static bool isDownloaded(const Settings& settings) { return settings.localModel().has_value(); }

    /// Fetches and loads the chosen model as far as needed. `onPhase` may be called on any thread. Throws
    /// what the hub client and the engine throw.
    virtual void prepare(const PhaseCallback& onPhase = {});

    /// All prepare first, if need be.
    std::string transcribe(std::span<const float> samples) override;
    RecognisedSpeech transcribeTimed(std::span<const float> samples) override;
    RecognisedSpeech transcribeWords(std::span<const float> samples) override;

private:
    std::shared_ptr<auralex::Auralex> engine(const PhaseCallback& onPhase);
    RecognisedSpeech recognise(std::span<const float> samples, auralex::DecodingOptions options);

    mutable std::mutex mutex_;
    std::condition_variable loaded_;
    Settings settings_;
    std::vector<Settings> loading_; ///< what is being fetched or loaded, each model once
    std::shared_ptr<auralex::Auralex> engine_;
    std::optional<std::vector<int>> promptTokens_; ///< once needed
};

} // namespace lavena
