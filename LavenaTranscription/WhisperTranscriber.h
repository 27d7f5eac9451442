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

/// Recognises speech with the model that the user has chosen, which it downloads and loads on first use and
/// then keeps. Thread-safe; `settings`, `update` and `isReady` never wait for the other functions. The
/// virtual functions let a test script the recogniser.
class WhisperTranscriber : public SpeechTranscriber {
public:
    struct Settings {
        std::string model{SpeechModelOption::defaultId};
        std::optional<std::string> language = "pl"; ///< if empty, the recogniser detects it
        std::optional<std::string> vocabularyPrompt;
        platform::Path downloadBase;               ///< where models are downloaded to, and searched for first
        std::optional<platform::Path> bundledBase; ///< holds the models shipped with the program

        Settings(); ///< keeps models beside the transcript database
        Settings(const LavenaSettings& settings, platform::Path downloadBase);
        bool operator==(const Settings&) const = default;

        struct LocalModel {
            platform::Path folder;
            platform::Path base; ///< the base folder that contains it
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

    /// Downloads and loads the chosen model as far as needed. `onPhase` may be called on any thread. Throws
    /// what the hub client and the engine throw.
    virtual void prepare(const PhaseCallback& onPhase = {});

    /// These call prepare() first if needed.
    std::string transcribe(std::span<const float> samples) override;
    RecognisedSpeech transcribeTimed(std::span<const float> samples) override;
    RecognisedSpeech transcribeWords(std::span<const float> samples) override;

private:
    std::shared_ptr<auralex::Auralex> engine(const PhaseCallback& onPhase);
    RecognisedSpeech recognise(std::span<const float> samples, auralex::DecodingOptions options);

    mutable std::mutex mutex_;
    std::condition_variable loaded_;
    Settings settings_;
    std::vector<Settings> loading_; ///< models being downloaded or loaded, each once
    std::shared_ptr<auralex::Auralex> engine_;
    std::optional<std::vector<int>> promptTokens_; ///< of the vocabulary, computed on first use
};

} // namespace lavena
