#include "Lavena/Texts/L.h"

#include "Auralex/Models/WhisperError.h"
#include "Lavena/Texts/Filled.h"
#include "LavenaAudio/AudioCaptureError.h"
#include "LavenaCore/Assistant/CLIRunError.h"
#include "LavenaCore/Assistant/ClaudeError.h"
#include "LavenaCore/Storage/TranscriptStore.h"
#include "Platform/Audio/AudioError.h"
#include "Platform/Desktop/DesktopError.h"
#include "Platform/Models/MLModelError.h"
#include "Platform/Net/Http.h"
#include "Platform/System/Files.h"
#include "Platform/Tasks/Cancellation.h"
#include "TensylCore/Hub/HubErrors.h"

#include <cstring>

namespace lavena::L {

namespace {

using platform::HttpError;

constexpr Text cancelled{"Przerwano.", "Cancelled."};
constexpr Text diskFull{"Na dysku brakuje miejsca.", "The disk is full."};

std::string sentence(const CLIRunError& error) {
    switch (error.kind) {
    case CLIRunError::Case::notFound:
        return filled(
            {"Nie znaleziono programu „{}” na tym komputerze. Zainstaluj go i zaloguj się w "
             "terminalu.",
             "Program “{}” was not found on this computer. Install it and sign in from a terminal."},
            error.message);
    case CLIRunError::Case::failed:
        return filled(
            {"Program zakończył się błędem ({}). Sprawdź w terminalu, czy jesteś zalogowany.\n{}",
             "The program ended with an error ({}). Check in a terminal that you are signed in.\n{}"},
            error.status, error.reason());
    case CLIRunError::Case::answer: // the program's answer is an error message
        return filled({"Program zgłosił błąd: {}", "The program reported an error: {}"}, error.message);
    case CLIRunError::Case::emptyAnswer:
        break;
    }
    return translated(
        {"Program nie zwrócił odpowiedzi. Spróbuj ponownie.", "The program returned no answer. Try again."});
}

std::string sentence(const ClaudeError& error) {
    constexpr Text overloaded{"Usługa Claude jest chwilowo przeciążona. Spróbuj ponownie za chwilę.",
                              "Claude is temporarily overloaded. Try again in a moment."};
    switch (error.kind) {
    case ClaudeError::Case::http:
        if (error.status == 401 || error.status == 403)
            return translated(
                {"Klucz API jest nieprawidłowy albo nie ma uprawnień. Sprawdź go w Konfiguracji.",
                 "The API key is invalid or lacks permission. Check it in Setup."});
        if (error.status == 429)
            return translated({"Przekroczono limit zapytań do Claude. Spróbuj ponownie za chwilę.",
                               "Claude rate limit reached. Try again in a moment."});
        if (error.status == 529) return overloaded();
        return filled({"Claude zwrócił błąd {}{}", "Claude returned error {}{}"}, error.status,
                      error.message.empty() ? "." : ": " + error.message);
    case ClaudeError::Case::stream:
        if (error.type == "overloaded_error") return overloaded();
        if (error.type == "interrupted")
            return translated(
                {"Odpowiedź została przerwana. Spróbuj ponownie.", "The answer was interrupted. Try again."});
        if (error.type == "max_tokens")
            return translated(
                {"Claude zużył limit tokenów, zanim zaczął odpowiadać. Zapytaj o mniej albo wybierz "
                 "niższy poziom analizy w Konfiguracji.",
                 "Claude reached the token limit before it began to answer. Ask for less, or choose "
                 "a lower response depth in Setup."});
        return filled({"Błąd podczas odpowiedzi: {}", "Error while answering: {}"}, error.message);
    case ClaudeError::Case::refusal:
        return refusal();
    case ClaudeError::Case::invalidResponse:
        return translated({"Nieoczekiwana odpowiedź usługi Claude. Spróbuj ponownie.",
                           "Unexpected response from Claude. Try again."});
    case ClaudeError::Case::missingAPIKey:
        break;
    }
    return missingKey();
}

std::string sentence(const AudioCaptureError& error) {
    switch (error.kind) {
    case AudioCaptureError::Case::deviceChangeFailed:
        return translated(
            {"Po zmianie urządzenia audio mikrofon przestał działać. Zakończ i rozpocznij "
             "transkrypcję ponownie.",
             "The microphone stopped after an audio device change. Stop and start the transcription "
             "again."});
    case AudioCaptureError::Case::engine: // any other failure of the sound system
        return filled({"Błąd audio: {}", "Audio error: {}"}, error.reason);
    case AudioCaptureError::Case::microphoneDenied:
        return translated({"Brak zgody na mikrofon. Nadaj ją w Konfiguracji.",
                           "Microphone permission is missing. Grant it in Setup."});
    case AudioCaptureError::Case::noInputDevice:
        return translated({"Nie znaleziono mikrofonu. Podłącz mikrofon albo wybierz urządzenie wejściowe w "
                           "Ustawieniach systemowych.",
                           "No microphone found. Connect one or choose an input device in System Settings."});
    case AudioCaptureError::Case::noDisplay: // stands for a missing source of the other programs' sound
        break;
    }
    return translated(
        {"Nie znaleziono dźwięku systemowego do przechwycenia.", "No system audio found to capture."});
}

std::string sentence(HttpError::Case kind) {
    switch (kind) {
    case HttpError::Case::offline:
    case HttpError::Case::connectionLost:
        return translated({"Brak połączenia z internetem.", "No internet connection."});
    case HttpError::Case::timedOut:
        return translated(
            {"Upłynął limit czasu połączenia. Spróbuj ponownie.", "The connection timed out. Try again."});
    case HttpError::Case::hostNotFound:
    case HttpError::Case::refused:
        return translated({"Nie udało się połączyć z serwerem. Spróbuj ponownie za chwilę.",
                           "Could not connect to the server. Try again in a moment."});
    case HttpError::Case::certificate:
        return translated(
            {"Nie udało się bezpiecznie połączyć z serwerem. Sprawdź datę i godzinę na tym komputerze, a "
             "w przeglądarce, czy sieć nie wymaga zalogowania. W sieci firmowej może tu brakować jej "
             "certyfikatu.",
             "Could not connect to the server securely. Check the date and time on this computer, and check "
             "in your browser whether the network requires you to sign in. On a company network, the "
             "company's certificate may be missing on this computer."});
    case HttpError::Case::tls: // often a network that cuts off forbidden connections
    case HttpError::Case::proxy:
        return translated(
            {"Sieć albo serwer odmówiły dostępu. Sprawdź w przeglądarce, czy sieć nie wymaga zalogowania, "
             "a na tym komputerze ustawienia proxy i token, jeśli serwer go wymaga, albo zapytaj "
             "administratora.",
             "The network or the server refused access. Check in your browser whether the network requires "
             "you to sign in, check this computer's proxy settings and your token, if the server needs one, "
             "or ask your administrator."});
    case HttpError::Case::proxyMissing:
        return translated({"Serwer proxy ustawiony na tym komputerze nie odpowiada. Sprawdź jego ustawienia.",
                           "The proxy that is set on this computer does not answer. Check its settings."});
    case HttpError::Case::stopped:
        return cancelled();
    case HttpError::Case::badAddress:
    case HttpError::Case::tooManyRedirects:
    case HttpError::Case::badAnswer:
    case HttpError::Case::other:
        break;
    }
    return translated({"Serwer odpowiedział w nieoczekiwany sposób. Spróbuj ponownie za chwilę.",
                       "Unexpected response from the server. Try again in a moment."});
}

std::string sentence(const platform::FileError& error) {
    const std::string path = error.path.string();
    switch (error.kind) {
    case platform::FileError::Case::notFound:
        return filled({"Nie znaleziono „{}”.", "“{}” was not found."}, path);
    case platform::FileError::Case::exists:
        return filled({"„{}” już istnieje.", "“{}” already exists."}, path);
    case platform::FileError::Case::denied:
        return filled({"Brak dostępu do „{}”.", "No permission to access “{}”."}, path);
    case platform::FileError::Case::noSpace:
        return diskFull();
    case platform::FileError::Case::notAFolder:
        return filled({"„{}” nie jest folderem.", "“{}” is not a folder."}, path);
    case platform::FileError::Case::isAFolder:
        return filled({"„{}” to folder, a nie plik.", "“{}” is a folder, not a file."}, path);
    case platform::FileError::Case::other:
        break;
    }
    const char* reason = strerrordesc_np(error.number);
    return filled({"Nie można użyć „{}” ({}).", "“{}” cannot be used ({})."}, path,
                  reason ? reason : std::to_string(error.number));
}

/// Describes an error of the sound server. Errors of a single source, such as the microphone, are usually of
/// the type AudioCaptureError.
std::string sentence(const platform::AudioError& error) {
    using Case = platform::AudioError::Case;
    if (error.kind == Case::serverUnavailable || error.kind == Case::serverLost)
        return translated({"Serwer dźwięku nie działa. Spróbuj ponownie za chwilę.",
                           "The sound server is not running. Try again in a moment."});
    return sentence(AudioCaptureError(AudioCaptureError::Case::engine, error.what()));
}

std::string sentence(const platform::DesktopError& error) {
    switch (error.kind) {
    case platform::DesktopError::Case::unavailable:
        return translated({"Usługa systemu nie odpowiada. Spróbuj ponownie za chwilę.",
                           "A system service does not respond. Try again in a moment."});
    case platform::DesktopError::Case::locked:
        return translated({"Baza kluczy jest zablokowana. Odblokuj ją i spróbuj ponownie.",
                           "The keyring is locked. Unlock it and try again."});
    case platform::DesktopError::Case::noProgram:
        return translated(
            {"Nie znaleziono programu, który może to otworzyć.", "No program was found that can open this."});
    case platform::DesktopError::Case::notInstalled:
        return translated(
            {"Lavena nie jest zainstalowana w systemie.", "Lavena is not installed on the system."});
    case platform::DesktopError::Case::refused:
        break;
    }
    return filled({"System odmówił: {}", "The system refused: {}"}, error.what());
}

std::string sentence(const StoreError& error) {
    switch (error.kind) {
    case StoreError::Case::open:
        return databaseFailedTitle() + ".";
    case StoreError::Case::readOnly:
        return translated(
            {"Na tym dysku nie można teraz zapisywać.", "This disk can't be written to at the moment."});
    case StoreError::Case::full:
        return diskFull();
    case StoreError::Case::sqlite:
        break;
    }
    return filled({"Błąd bazy transkrypcji: {}", "Error in the transcript database: {}"}, error.what());
}

std::string modelDownloadFailed(const char* reason) {
    return filled({"Nie udało się pobrać modelu: {}", "Could not download the model: {}"}, reason);
}

} // namespace

std::string describe(const std::exception& error) {
    if (const auto* known = dynamic_cast<const CLIRunError*>(&error)) return sentence(*known);
    if (const auto* known = dynamic_cast<const ClaudeError*>(&error)) return sentence(*known);
    if (const auto* known = dynamic_cast<const AudioCaptureError*>(&error)) return sentence(*known);
    if (const auto* known = dynamic_cast<const HttpError*>(&error)) return sentence(known->kind);
    if (const auto* known = dynamic_cast<const platform::FileError*>(&error)) return sentence(*known);
    if (const auto* known = dynamic_cast<const platform::AudioError*>(&error)) return sentence(*known);
    if (const auto* known = dynamic_cast<const platform::DesktopError*>(&error)) return sentence(*known);
    if (const auto* known = dynamic_cast<const StoreError*>(&error)) return sentence(*known);
    if (dynamic_cast<const platform::CancellationError*>(&error)) return cancelled();
    if (const auto* known = dynamic_cast<const tensyl::HubClientError*>(&error))
        return known->network ? sentence(*known->network) : modelDownloadFailed(known->what());
    if (const auto* known = dynamic_cast<const tensyl::EnvironmentError*>(&error)) {
        using Case = tensyl::EnvironmentError::Case;
        if (known->kind == Case::offlineModeError) return sentence(HttpError::Case::offline);
        if (known->kind == Case::invalidMetadataError) return sentence(HttpError::Case::badAnswer);
        return modelDownloadFailed(known->what());
    }
    if (dynamic_cast<const platform::MLModelError*>(&error))
        return filled({"Nie udało się wczytać modelu: {}", "Could not load the model: {}"}, error.what());
    if (const auto* known = dynamic_cast<const auralex::WhisperError*>(&error))
        return known->errorDescription();
    return filled({"Wystąpił nieoczekiwany błąd: {}", "An unexpected error occurred: {}"}, error.what());
}

std::string describe(const std::exception_ptr& error) {
    try {
        std::rethrow_exception(error);
    } catch (const std::exception& known) {
        return describe(known);
    } catch (...) {
        return describe(std::runtime_error("?"));
    }
}

} // namespace lavena::L
