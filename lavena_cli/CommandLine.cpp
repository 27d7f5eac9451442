#include "lavena_cli/CommandLine.h"

#include "LavenaCore/Settings/SpeechModelOption.h"
#include "Platform/System/StandardStreams.h"
#include "Platform/Tasks/Cancellation.h"
#include "Platform/Text/WhiteSpace.h"
#include "lavena_cli/Commands.h"
#include "lavena_cli/Session.h"

#include <exception>
#include <map>
#include <new>
#include <utility>

namespace lavena::cli {

namespace {

const std::map<std::string_view, void (*)(Session&)> commands{
    {"ask", ask},
    {"audio-apps", audioApps},
    {"compare-words", compareWords},
    {"diarize", diarize},
    {"download-model", downloadModel},
    {"meeting", meeting},
    {"transcribe", transcribe},
};

int showUsage(int status) {
    platform::streams::writeOutput(usage() + "\n");
    return status;
}

int runCommand(std::vector<std::string> words) {
    if (words.empty()) return showUsage(0);
    const std::string word = words.front();
    words.erase(words.begin());
    const auto command = commands.find(word);
    if (command == commands.end()) return showUsage(word == "help" || word == "--help" ? 0 : 1);
    Session session = Session::start(word, std::move(words));
    command->second(session);
    return 0;
}

} // namespace

int run(std::vector<std::string> words) {
    std::string message;
    try {
        return runCommand(std::move(words));
    } catch (const std::bad_alloc&) {
        message = "za mało pamięci";
    } catch (const std::exception& error) {
        message = error.what();
    }
    // If the user has stopped the command, they know why it failed.
    if (!platform::isCancelled()) platform::streams::writeStandardError("lavena-cli: " + message + "\n");
    return 1;
}

std::string usage() {
    std::vector<std::string> models;
    for (const SpeechModelOption& option : SpeechModelOption::all()) models.push_back(option.id);
    return R"(Użycie:
  lavena-cli download-model [--model <wariant>]
  lavena-cli transcribe <plik audio> [--model <wariant>] [--language pl|en|auto] [--vocabulary "Nazwa1, Nazwa2"]
  lavena-cli ask "<pytanie>" [--engine claude-code|codex|gemini] [--model M] [--meeting ID]
                                    pytanie o spotkanie (domyślnie ostatnie) przez program AI zainstalowany na tym komputerze
  lavena-cli audio-apps [--watch]   aplikacje używające mikrofonu i dźwięku (sprawdzenie wykrywania rozmów)
  lavena-cli diarize <plik audio> [--reference ref.txt] [--speakers N] [--threshold T] [--transcribe]
                                    kto mówił kiedy; z --reference ocena trafności, z --transcribe tekst z etykietami
  lavena-cli meeting <plik audio> [--reference ref.txt] [--no-speakers]
                                    całe spotkanie drogą aplikacji (plik jako dźwięk rozmówców): plik Markdown z rozmówcami
  lavena-cli compare-words <plik audio>
                                    wypowiedzi, które Whisper zapisuje inaczej ze znacznikami słów i bez nich

Modele: )" +
           platform::text::joined(models, ", ");
}

} // namespace lavena::cli
