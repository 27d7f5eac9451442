#include "lavena_cli/Session.h"

#include "LavenaCore/Settings/ModelLocator.h"
#include "LavenaCore/Settings/SettingsStore.h"
#include "LavenaCore/Storage/LavenaPaths.h"
#include "LavenaSpeakers/SpeakerDiarizer.h"
#include "LavenaTranscription/WhisperTranscriber.h"
#include "Platform/System/Files.h"
#include "Platform/System/StandardStreams.h"
#include "Platform/Tasks/Cancellation.h"

#include <fmt/format.h>

#include <atomic>
#include <utility>

namespace lavena::cli {

namespace {

/// Returns the report of a phase. A download's reports begin with a carriage return and have no line feed, so
/// that each one overwrites the last.
std::string description(WhisperTranscriber::Phase phase, const std::string& model) {
    using Kind = WhisperTranscriber::Phase::Kind;
    switch (phase.kind) {
    case Kind::downloading:
        return fmt::format("\rpobieranie modelu: {:3.0f}%", phase.fraction * 100);
    case Kind::loading:
        return "\nwczytywanie modelu (pierwszy raz może potrwać kilka minut)…\n";
    case Kind::ready:
        return "model gotowy: " + model + "\n";
    }
    return "";
}

} // namespace

Session Session::start(std::string_view command, std::vector<std::string> words) {
    Arguments arguments(std::move(words));
    // For "ask", this option names the AI program's model. It is removed here, because it would otherwise be
    // taken for a speech model below.
    auto askModel = command == "ask" ? arguments.option("--model") : std::nullopt;

    const platform::Path database = LavenaPaths::databasePath();
    LavenaSettings settings = SettingsStore(SettingsStore::defaultURL(database)).load();
    const std::pair<std::string_view, std::string&> overrides[] = {
        {"--model", settings.speechModel},
        {"--language", settings.language},
        {"--vocabulary", settings.vocabulary},
    };
    for (const auto& [name, setting] : overrides)
        if (auto value = arguments.option(name)) setting = std::move(*value);

    WhisperTranscriber::Settings speech(settings, ModelLocator::downloadBase(database));
    if (const auto folder = arguments.option("--download-base"))
        speech.downloadBase = platform::files::expandingTilde(*folder);
    if (const auto folder = arguments.option("--bundled-base"))
        speech.bundledBase = platform::files::expandingTilde(*folder);

    auto transcriber = std::make_shared<WhisperTranscriber>(speech);
    const auto prepare = [transcriber, model = speech.model] {
        std::atomic isDownloading = false;
        try {
            transcriber->prepare([&](WhisperTranscriber::Phase phase) {
                isDownloading = phase.kind == WhisperTranscriber::Phase::Kind::downloading;
                platform::streams::writeStandardError(description(phase, model));
            });
        } catch (...) {
            // End the line that shows the progress.
            if (isDownloading) platform::streams::writeStandardError("\n");
            throw;
        }
    };
    return {std::move(arguments), std::move(askModel), transcriber, prepare};
}

void prepare(SpeakerDiarizer& diarizer) {
    try {
        diarizer.prepare();
    } catch (const platform::CancellationError&) {
        throw;
    } catch (const platform::Error& error) {
        throw CommandError(std::string("modele rozpoznawania rozmówców: ") + error.what());
    }
}

} // namespace lavena::cli
