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

/// Recognises speech with the Whisper model that the user has chosen. The model is downloaded and loaded on
/// first use, and then stays in memory. Thread-safe. `settings`, `update` and `isReady` return at once, even
/// while a model is loading. Tests override the virtual functions.
class WhisperTranscriber : public SpeechTranscriber {
public:
    struct Settings {
        std::string model{SpeechModelOption::defaultId};
        std::optional<std::string> language = "pl"; ///< if empty, the recogniser detects it
        /// Names and terms that the recogniser should expect, separated by commas.
        std::optional<std::string> vocabularyPrompt;
        platform::Path downloadBase; ///< models are downloaded into this folder, and searched for here first
        std::optional<platform::Path> bundledBase; ///< holds the models shipped with the program

        Settings(); ///< keeps models beside the transcript database
        Settings(const LavenaSettings& settings, platform::Path downloadBase);
        bool operator==(const Settings&) const = default;

        struct LocalModel {
            platform::Path folder;
            platform::Path base; ///< the folder in which it was found: `downloadBase` or `bundledBase`
        };
        /// Returns where the model is on this computer, or nothing if it must be downloaded.
        std::optional<LocalModel> localModel() const;
    };

    /// How far prepare() has come.
    struct Phase {
        enum class Kind { downloading, loading, ready } kind;
        double fraction = 0; ///< how much has been downloaded, from 0 to 1

        bool operator==(const Phase&) const = default;
    };
    using PhaseCallback = std::function<void(Phase)>;

    explicit WhisperTranscriber(Settings settings) : settings_(std::move(settings)) {}

    Settings settings() const;
    /// Changes the settings for later calls. The loaded model stays unless another one was chosen.
    virtual void update(const Settings& settings);
    bool isReady() const; ///< whether the chosen model is loaded
    static bool isDownloaded(const Settings& settings) { return settings.localModel().has_value(); }

    /// Makes sure that the chosen model is downloaded and loaded. `onPhase` may be called on any thread.
    /// Throws the exceptions of the download and of Auralex.
    virtual void prepare(const PhaseCallback& onPhase = {});

    /// The next three functions load the model first if necessary.
    std::string transcribe(std::span<const float> samples) override;
    RecognisedSpeech transcribeWithRoughTimes(std::span<const float> samples) override;
    RecognisedSpeech transcribeWords(std::span<const float> samples) override;

private:
    std::shared_ptr<auralex::Auralex> loadedEngine(const PhaseCallback& onPhase = {});
    RecognisedSpeech recognise(std::span<const float> samples, auralex::DecodingOptions options);

    mutable std::mutex mutex_;
    std::condition_variable loaded_;
    Settings settings_;
    /// Settings whose models are being downloaded or loaded. There may be several, because the user can
    /// choose another model meanwhile.
    std::vector<Settings> loading_;
    std::shared_ptr<auralex::Auralex> engine_;
    /// The vocabulary as tokens, the model's numbers for pieces of text. Computed on first use.
    std::optional<std::vector<int>> promptTokens_;
};

} // namespace lavena
