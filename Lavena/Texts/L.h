#pragma once

#include "Lavena/Model/AppState.h"
#include "Lavena/Model/MenuBarIcon.h"
#include "LavenaCore/Assistant/ChatEngine.h"
#include "LavenaCore/Texts/Text.h"
#include "Platform/System/Date.h"
#include "Platform/System/Path.h"

#include <cstdint>
#include <exception>
#include <string>
#include <string_view>
#include <vector>

/// The texts that the user reads, in Polish or English. Each is called like a function, which returns it in
/// the user's language:
///
///     button.setText(L::stopMeeting());
///
/// Thread-safe.
namespace lavena::L {

// Sentences with variable parts

/// Describes any failure for the user, if possible without the program's internal message.
std::string describe(const std::exception& error);
std::string describe(const std::exception_ptr& error);

std::string transcriptFileFailed(std::string_view folder, std::string_view reason);
/// Says that the latest utterances aren't saved, and that the user shouldn't quit yet.
std::string storingFailed(std::string_view reason);
/// Warns a user who is quitting all the same.
std::string quitWhileUnsaved(std::string_view reason);
/// Says that the transcripts can only be read.
std::string databaseReadOnly(const platform::Path& database, std::string_view transcriptFolder);
std::string loginItemFailed(std::string_view reason);
std::string exportFailed(std::string_view reason);
std::string settingsFailed(std::string_view reason);
std::string engineMissing(std::string_view program); ///< says that this AI program isn't installed

// The titles of new meetings: of a call that Lavena records automatically, and of a manual recording
std::string callTitle(std::string_view application, platform::Date startedAt);
std::string meetingTitle(platform::Date startedAt);

// Notifications. Those called "auto…" are about recordings that start and end with a call.
std::string autoStartedTitle(std::string_view application);
std::string autoFailedTitle(std::string_view application);
std::string autoEndedTitle(std::string_view application);
std::string interruptedBody(const std::vector<std::string>& titles); ///< the text below `interruptedTitle`
std::string updateAvailableTitle(std::string_view version);

std::string updateAvailable(std::string_view version);
std::string updateNeedsMacOS(std::string_view version, std::string_view system);

std::string menuBarLabel(bool recording); ///< the tooltip of the icon in the system tray
std::string callInProgress(std::string_view application);
std::string recordingBanner(std::string_view title);
std::string finishingBanner(std::string_view title);
std::string modelDownloading(double fraction);  ///< `fraction` is from 0 to 1; never shows 100% too early
std::string backlog(std::int64_t count);        ///< says how many utterances wait to be recognised
std::string echoSuppressed(std::int64_t count); ///< says how many utterances were left out as echoes
std::string blocked(StartBlocker blocker);      ///< says why a recording can't start
std::string autoBlocked(StartBlocker blocker);  ///< says why calls don't start a recording

// The title of the question before a meeting is deleted, and the sentence that is added to `deleteBody` if
// the meeting has a transcript file
std::string deleteTitle(std::string_view meetingTitle);
std::string transcriptFileKept(std::string_view file);
std::string segmentsCount(std::int64_t count);
std::string shortDate(platform::Date date); ///< such as "14 mar 2025, 10:15"
std::string duration(double seconds);       ///< such as "1 godz. 5 min" or "1 h 5 min"

std::string usage(std::int64_t input, std::int64_t cached, std::int64_t output); ///< in tokens
std::string chatPrivacyNote(ChatEngine engine);
std::string engineFound(std::string_view path);
std::string engineOK(std::string_view answer);
std::string updatesAutoHelp(); ///< names the server that is asked

// These return the name that the user sees for the value of a setting. For an unknown value, they return the
// value itself or the name of the default.
std::string engineName(ChatEngine engine);
std::string effortName(std::string_view effort);
std::string modelName(std::string_view id);
std::string quickAction(std::string_view rawValue);
std::string menuBarIconName(std::string_view style);
std::string indicatorName(MenuBarIcon::Indicator indicator, std::string_view style);
std::string languageName(std::string_view code);
/// Returns the codes of the languages that can be recognised, sorted by name. The first is "auto", which
/// stands for automatic detection.
std::vector<std::string> sortedLanguages();

// Errors, in the banner or an alert
inline constexpr Text databaseFailedTitle{"Nie można otworzyć danych Laveni", "Cannot open Lavena data"};
inline constexpr Text blockedPermissions{
    "Brakuje zgód systemu na mikrofon albo nagrywanie dźwięku systemowego. Uzupełnij je w Konfiguracji.",
    "System permission for the microphone or system audio recording is missing. Grant it in Setup.",
};
inline constexpr Text blockedModelMissing{
    "Najpierw pobierz model mowy w Konfiguracji.",
    "Download the speech model in Setup first.",
};
inline constexpr Text blockedModelNotPrepared{
    "Najpierw przygotuj model mowy w Konfiguracji.",
    "Prepare the speech model in Setup first.",
};
inline constexpr Text blockedModelPreparing{
    "Model mowy jeszcze się przygotowuje. Transkrypcję można rozpocząć, gdy będzie gotowy.",
    "The speech model is still being prepared. You can start transcribing when it is ready.",
};
inline constexpr Text blockedModelFailed{
    "Nie udało się przygotować modelu mowy. Spróbuj ponownie w Konfiguracji.",
    "The speech model could not be prepared. Retry in Setup.",
};
inline constexpr Text relaunchFailed{
    "Nie udało się uruchomić Laveni ponownie. Zamknij ją i otwórz ręcznie.",
    "Could not restart Lavena. Quit and open it manually.",
};
inline constexpr Text missingKey{
    "Aby zadawać pytania w aplikacji, dodaj klucz API w Konfiguracji.",
    "To ask questions in the app, add an API key in Setup.",
};
inline constexpr Text refusal{
    "Model nie odpowiedział na to pytanie. Spróbuj je sformułować inaczej.",
    "The model did not answer this question. Try rephrasing it.",
};
inline constexpr Text keychainFailed{
    "Nie udało się zapisać klucza w bazie kluczy.",
    "Could not save the key to the keyring.",
};
inline constexpr Text keyRemovalFailed{
    "Nie udało się usunąć klucza z bazy kluczy.",
    "Could not remove the key from the keyring.",
};
inline constexpr Text systemAudioStopped{
    "Przechwytywanie głosu rozmówców zostało przerwane przez system. Zakończ i rozpocznij transkrypcję "
    "ponownie.",
    "Capture of the other participants was stopped by the system. Stop and start the transcription again.",
};
inline constexpr Text answerStopped{"Odpowiedź przerwana.", "Answer stopped."};

// Questions before an action
inline constexpr Text quitWhileRecordingTitle{"Trwa transkrypcja", "Transcription in progress"};
inline constexpr Text quitWhileRecordingBody{
    "Zakończyć transkrypcję i zamknąć Lavenę? Wypowiedzi, które czekają na rozpoznanie, zostaną zapisane "
    "przed zamknięciem.",
    "Stop the transcription and quit Lavena? Utterances waiting for recognition will be saved before "
    "quitting.",
};
inline constexpr Text quitConfirm{"Zakończ i zamknij", "Stop and quit"};
inline constexpr Text unsavedTitle{"Nie wszystko jest zapisane", "Not everything is saved"};
inline constexpr Text quitAnyway{"Zamknij mimo to", "Quit anyway"};
inline constexpr Text consentTitle{"Poinformuj uczestników", "Inform participants"};
inline constexpr Text consentBody{
    "Przed rozpoczęciem poinformuj uczestników, że spotkanie jest transkrybowane. Dźwięk nie jest "
    "zapisywany, a transkrypcja zostaje na tym komputerze.",
    "Before you start, tell the participants that the meeting is being transcribed. Audio is not stored, and "
    "the transcript stays on this computer.",
};
inline constexpr Text dontShowAgain{"Nie pokazuj ponownie", "Don't show again"};
inline constexpr Text deleteBody{
    "Transkrypcja tego spotkania zostanie trwale usunięta z tego komputera.",
    "The transcript of this meeting will be permanently deleted from this computer.",
};
/// Is added to `deleteBody` if no transcript file was found. There may still be some, because Lavena doesn't
/// know files that the user has exported or moved.
inline constexpr Text unknownFilesKept{
    "Pliki transkrypcji, jeśli istnieją, pozostaną.",
    "Its transcript files, if any, are kept.",
};
inline constexpr Text removeKeyQuestion{"Usunąć klucz API?", "Remove the API key?"};
inline constexpr Text removeKeyMessage{
    "Klucz zostanie usunięty z bazy kluczy. Pytania w aplikacji przestaną działać, dopóki nie dodasz go "
    "ponownie.",
    "The key will be removed from the keyring. Questions in the app stop working until you add it again.",
};
inline constexpr Text localProgramsQuestion{
    "Używać programów AI z tego komputera?",
    "Use AI programs from this computer?",
};
inline constexpr Text localProgramsWarning{
    "Lavena uruchomi wybrany program (Claude Code, Codex, Gemini CLI) z Twoim kontem i przekaże mu pytanie "
    "oraz transkrypcję. Dostawcy mogą ograniczać korzystanie z subskrypcji przez inne aplikacje; na przykład "
    "Anthropic nie pozwala używać planów Claude Free, Pro i Max w aplikacjach innych firm. Sprawdź warunki "
    "swojego planu. Korzystasz z tej opcji na własną odpowiedzialność.",
    "Lavena will run the program you choose (Claude Code, Codex, Gemini CLI) with your account and pass it "
    "your question and the transcript. Providers may restrict using a subscription through other apps; for "
    "example, Anthropic does not allow Claude Free, Pro and Max plans to be used in third-party apps. Check "
    "the terms of your plan. You use this option at your own responsibility.",
};
inline constexpr Text localProgramsAccept{"Rozumiem, włącz", "I understand, turn on"};

// Notifications
inline constexpr Text autoStartedBody{
    "Poinformuj uczestników, że rozmowa jest transkrybowana. Zatrzymasz ją w menu Laveni w zasobniku "
    "systemowym.",
    "Tell the participants that the call is being transcribed. You can stop it from the Lavena menu in the "
    "system tray.",
};
inline constexpr Text autoEndedBody{
    "Transkrypcja jest zapisana w panelu Laveni.",
    "The transcript is saved in the Lavena panel.",
};
inline constexpr Text interruptedTitle{"Część wypowiedzi mogła przepaść", "Some utterances may be lost"};
inline constexpr Text consentNotificationBody{
    "Transkrypcja się rozpoczęła. Poinformuj uczestników, że spotkanie jest transkrybowane.",
    "Transcription has started. Tell the participants that the meeting is being transcribed.",
};
inline constexpr Text updateAvailableBody{
    "Pobierz nową wersję w Konfiguracji → Ogólne → Aktualizacje.",
    "Download the new version in Setup → General → Updates.",
};

// The tray's menu, and what it shares with the window
inline constexpr Text startMeeting{"Rozpocznij transkrypcję", "Start transcription"};
inline constexpr Text stopMeeting{"Zakończ transkrypcję", "Stop transcription"};
inline constexpr Text starting{"Uruchamianie transkrypcji…", "Starting transcription…"};
inline constexpr Text stopping{"Kończenie transkrypcji…", "Finishing transcription…"};
inline constexpr Text autoMenuToggle{"Automatyczna transkrypcja rozmów", "Automatic call transcription"};
inline constexpr Text openTranscriptFolder{"Otwórz folder transkrypcji", "Open transcripts folder"};

// States of recording and of the speech model
inline constexpr Text recording{"Transkrypcja trwa", "Transcribing"};
inline constexpr Text modelLoading{
    "Przygotowanie modelu. Za pierwszym razem może to potrwać kilka minut.",
    "Preparing the model. The first time this can take a few minutes.",
};
inline constexpr Text setupNeedsAttention{"Konfiguracja, wymaga uwagi", "Setup, needs attention"};
inline constexpr Text identifyingSpeakers{"Rozpoznawanie rozmówców…", "Identifying speakers…"};
inline constexpr Text modelMissing{
    "Do pobrania. Model pobiera się raz, potem działa bez internetu.",
    "Not downloaded. The model is downloaded once and then works offline.",
};
inline constexpr Text modelDownloaded{"Pobrany, jeszcze nieprzygotowany", "Downloaded, not prepared yet"};
inline constexpr Text modelFailed{"Nie udało się przygotować modelu.", "The model could not be prepared."};
inline constexpr Text allReady{"Lavena jest gotowa do pracy.", "Lavena is ready."};
/// The state of a permission for which Lavena hasn't asked yet.
inline constexpr Text notRequested{"Jeszcze nie przyznano", "Not granted yet"};

// Meetings and their transcripts
inline constexpr Text rename{"Zmień nazwę…", "Rename…"};
/// In the name, "Finder" stands for the desktop's file manager.
inline constexpr Text showFileInFinder{"Pokaż plik w menedżerze plików", "Show File in File Manager"};
inline constexpr Text exportMarkdown{"Eksportuj do Markdown…", "Export to Markdown…"};
inline constexpr Text copyTranscript{"Kopiuj transkrypcję", "Copy transcript"};
inline constexpr Text jumpToLatest{"Przejdź do najnowszych", "Jump to latest"};
inline constexpr Text noSegmentsLive{
    "Wypowiedzi pojawią się tutaj kilka sekund po ich zakończeniu.",
    "Utterances appear here a few seconds after they end.",
};
inline constexpr Text noSegmentsFinished{
    "W tym spotkaniu nie zapisano żadnych wypowiedzi.",
    "No utterances were recorded in this meeting.",
};

// Questions about a meeting
inline constexpr Text chat{"Rozmowa o spotkaniu", "Ask about the meeting"};
inline constexpr Text chatEmpty{
    "Zadaj pytanie albo wybierz szybką akcję. Claude odpowiada na podstawie transkrypcji tego spotkania.",
    "Ask a question or pick a quick action. Claude answers based on this meeting's transcript.",
};
inline constexpr Text askPlaceholder{"Zadaj pytanie o spotkanie", "Ask a question about the meeting"};
inline constexpr Text thinking{"Claude analizuje transkrypcję…", "Claude is reading the transcript…"};
inline constexpr Text copyAnswer{"Kopiuj odpowiedź", "Copy answer"};
inline constexpr Text noMeeting{
    "Rozpocznij transkrypcję albo wybierz spotkanie, aby zadawać pytania.",
    "Start a transcription or pick a meeting to ask questions.",
};

// The first run
inline constexpr Text welcomeTitle{"Witaj w Laveni", "Welcome to Lavena"};
inline constexpr Text welcomeIntro{
    "Lavena zamienia mowę na tekst na tym komputerze. Nie zapisuje ani nie wysyła dźwięku. Jeśli korzystasz "
    "z AI, tekst może trafić do dostawcy tej usługi.",
    "Lavena transcribes speech on this computer. It never saves or uploads audio. If you use AI, your "
    "provider may receive transcript text.",
};
inline constexpr Text welcomeWhen{"Kiedy transkrybować rozmowy?", "When should calls be transcribed?"};
inline constexpr Text welcomeAutoOn{
    "Automatycznie, gdy zaczyna się rozmowa w komunikatorze",
    "Automatically, when a call starts in a calling app",
};
inline constexpr Text welcomeAutoOff{
    "Tylko gdy sam rozpocznę transkrypcję",
    "Only when I start a transcription",
};
inline constexpr Text welcomeConsent{
    "W wielu krajach transkrypcja rozmowy wymaga zgody wszystkich uczestników. Za ich poinformowanie "
    "odpowiadasz Ty; Lavena przypomina o tym przy każdym spotkaniu.",
    "In many countries, transcribing a call requires the consent of all participants. You are responsible "
    "for informing them; Lavena reminds you at every meeting.",
};

// Setup: its panes
inline constexpr Text generalPane{"Ogólne", "General"};
inline constexpr Text recordingPane{"Transkrypcja", "Transcription"};
inline constexpr Text assistantPane{"Asystent AI", "AI Assistant"};
inline constexpr Text filesPane{"Pliki i integracje", "Files & Integrations"};

// Setup: general
inline constexpr Text onboardingTitle{"Przygotowanie do pierwszego spotkania", "Before your first meeting"};
inline constexpr Text stepPermissions{
    "1. Zgody systemu na mikrofon i dźwięk systemowy",
    "1. System permissions for microphone and system audio",
};
inline constexpr Text stepModel{"2. Model mowy na tym komputerze", "2. Speech model on this computer"};
inline constexpr Text stepAssistant{
    "3. Asystent AI do pytań w aplikacji (opcjonalnie)",
    "3. AI assistant for questions in the app (optional)",
};
inline constexpr Text grantPermissions{"Nadaj zgody", "Grant permissions"};
inline constexpr Text permissions{"Uprawnienia systemowe", "System permissions"};
inline constexpr Text microphone{"Mikrofon (Twój głos)", "Microphone (your voice)"};
/// The permission that the code calls "screen recording". It is for the sound that other programs play.
inline constexpr Text screenAudio{"Dźwięk systemowy (głos rozmówców)", "System audio (other participants)"};
inline constexpr Text requestAccess{"Poproś o dostęp", "Request access"};
inline constexpr Text restartHint{
    "Po nadaniu zgody uruchom Lavenę ponownie.",
    "After granting permission, restart Lavena.",
};
inline constexpr Text restartApp{"Uruchom ponownie", "Restart"};
inline constexpr Text stalePermissionQuestion{
    "Zgoda jest włączona w Ustawieniach, a tu jej brak?",
    "Permission is on in System Settings but missing here?",
};
inline constexpr Text stalePermissionHint{
    "Lavena ma już zgodę w Ustawieniach systemowych, a tu nadal widać jej brak? Odbierz ją tam, nadaj "
    "ponownie i uruchom Lavenę ponownie.",
    "Lavena already has permission in System Settings but it is still missing here? Revoke it there, "
    "grant it again and restart Lavena.",
};
inline constexpr Text backgroundSection{"Działanie w tle", "Background"};
inline constexpr Text launchAtLogin{"Otwieraj Lavenę po zalogowaniu", "Open Lavena at login"};
inline constexpr Text launchAtLoginHelp{
    "Lavena działa wtedy w zasobniku systemowym od początku dnia i może sama wykrywać rozmowy.",
    "Lavena then stays in the system tray from the start of the day and can detect calls on its own.",
};
inline constexpr Text launchAtLoginApproval{
    "System czeka na zatwierdzenie w ustawieniach programów uruchamianych po zalogowaniu.",
    "The system is waiting for approval in its settings for programs that start at login.",
};
/// In the name, "menu bar" stands for the system tray.
inline constexpr Text menuBarIcon{"Ikona w zasobniku systemowym", "System tray icon"};
inline constexpr Text recordingIndicator{"Podczas transkrypcji", "While transcribing"};
inline constexpr Text recordingIndicatorHelp{
    "Jak ikona w zasobniku systemowym pokazuje, że transkrypcja trwa.",
    "How the system tray icon shows that a transcription is running.",
};

// Setup: transcription
inline constexpr Text speechSection{"Rozpoznawanie mowy", "Speech recognition"};
inline constexpr Text speechModel{"Model mowy (działa lokalnie)", "Speech model (runs locally)"};
inline constexpr Text downloadAndPrepare{"Pobierz i przygotuj", "Download and prepare"};
inline constexpr Text retry{"Spróbuj ponownie", "Retry"};
inline constexpr Text language{"Język spotkań", "Meeting language"};
inline constexpr Text vocabulary{
    "Słownik nazw (firmy, osoby, produkty)",
    "Vocabulary (companies, people, products)",
};
inline constexpr Text vocabularyHelp{
    "Oddziel przecinkami. Pomaga poprawnie zapisać nazwy własne. Zapisuje się automatycznie.",
    "Separate with commas. Helps spell proper names correctly. Saved automatically.",
};
inline constexpr Text vocabularyPrompt{"np. Acme, Kowalski, Lavena", "e.g. Acme, Smith, Lavena"};
inline constexpr Text echoToggle{
    "Pomijaj echo rozmówców z głośników",
    "Skip the other side's echo from the speakers",
};
inline constexpr Text echoHelp{"Wyłącz, jeśli używasz słuchawek.", "Turn off if you use headphones."};
// Speakers are people here, not loudspeakers.
inline constexpr Text speakersToggle{"Rozpoznawaj rozmówców po głosie", "Identify speakers by voice"};
inline constexpr Text speakersHelp{
    "Działa na tym komputerze. Głosy nie są zapamiętywane między spotkaniami.",
    "Runs on this computer. Voices are not remembered between meetings.",
};
/// Shown if the system is too old to identify speakers. Despite the name, it needn't be macOS.
inline constexpr Text speakersNeedMacOS15{
    "Wymaga nowszej wersji systemu.",
    "Requires a newer version of the system.",
};
inline constexpr Text autoSection{"Automatyczna transkrypcja rozmów", "Automatic call transcription"};
inline constexpr Text autoToggle{
    "Rozpoczynaj transkrypcję, gdy zaczyna się rozmowa",
    "Start transcribing when a call begins",
};
inline constexpr Text autoHelp{
    "Rozmowa zaczyna się, gdy wybrany komunikator włącza mikrofon, i kończy się około 10 s po rozłączeniu. "
    "Przy starcie Lavena pokazuje powiadomienie; poinformuj uczestników, że rozmowa jest transkrybowana.",
    "A call begins when a selected app turns on the microphone and ends about 10 s after hanging up. Lavena "
    "shows a notification at the start; tell the participants that the call is being transcribed.",
};
inline constexpr Text autoApps{"Aplikacje uruchamiające transkrypcję", "Apps that start transcription"};
inline constexpr Text browserHelp{
    "Każda strona, która włączy mikrofon, rozpocznie transkrypcję.",
    "Any website that turns on the microphone starts a transcription.",
};
inline constexpr Text removeFromList{"Usuń z listy", "Remove from list"};
inline constexpr Text autoNewApps{
    "Automatycznie włączaj nowe aplikacje używające mikrofonu",
    "Automatically enable new apps that use the microphone",
};
inline constexpr Text autoNewAppsHelp{
    "Gdy inna aplikacja użyje mikrofonu, pojawi się na liście powyżej. Włącz tę opcję, aby od razu "
    "uruchamiała transkrypcję bez Twojego zatwierdzenia.",
    "When another app uses the microphone, it appears in the list above. Turn this on to start transcribing "
    "right away without approving it first.",
};
inline constexpr Text limitHours{"Tylko w wybranych godzinach", "Only during set hours"};
inline constexpr Text hoursHelp{
    "Poza tymi godzinami rozmowy nie są transkrybowane automatycznie. Ręcznie możesz rozpocząć transkrypcję "
    "zawsze.",
    "Outside these hours calls are not transcribed automatically. You can always start a transcription "
    "manually.",
};
inline constexpr Text manualStartSection{"Ręczne rozpoczęcie", "Manual start"};
/// Whether Lavena asks the user, before each recording, to inform the other people.
inline constexpr Text consentReminderToggle{
    "Pytaj o poinformowanie uczestników przed rozpoczęciem",
    "Ask to inform participants before starting",
};
inline constexpr Text consentReminderHelp{
    "Wyłączone: transkrypcja rusza od razu, a przypomnienie pojawia się jako powiadomienie.",
    "Off: transcription starts right away and the reminder appears as a notification.",
};

// Setup: assistant
inline constexpr Text programSection{"Program na tym komputerze", "Program on this computer"};
inline constexpr Text apiKey{"Klucz API Anthropic", "Anthropic API key"};
inline constexpr Text apiKeyHelp{
    "Klucz jest przechowywany w bazie kluczy. Zamiast niego można ustawić zmienną ANTHROPIC_API_KEY.",
    "The key is stored in the keyring. You can set the ANTHROPIC_API_KEY variable instead.",
};
inline constexpr Text apiKeyFromEnvironment{
    "Klucz pochodzi ze zmiennej środowiskowej ANTHROPIC_API_KEY.",
    "The key comes from the ANTHROPIC_API_KEY environment variable.",
};
/// Explains the API to users who could also choose an AI program on this computer. Despite its name, it isn't
/// shorter than `apiHelpOnly`.
inline constexpr Text apiHelpShort{
    "Odpowiada Claude przez API Anthropic, rozliczane za użycie z Twojego klucza (najszybsze odpowiedzi). "
    "Zamiast klucza możesz wybrać wyżej zainstalowany program działający w ramach Twojej subskrypcji.",
    "Claude answers via the Anthropic API, billed per use to your key (fastest responses). Instead of a key, "
    "you can choose an installed program above using your subscription.",
};
/// Explains the API while AI programs on this computer aren't allowed.
inline constexpr Text apiHelpOnly{
    "Odpowiada Claude przez API Anthropic, rozliczane za użycie z Twojego klucza. Lavena nie pobiera za to "
    "opłat.",
    "Claude answers via the Anthropic API, billed per use to your key. Lavena does not charge for it.",
};
inline constexpr Text showUsage{"Pokaż zużycie tokenów pod czatem", "Show token usage below the chat"};
inline constexpr Text engineHelp{
    "Program zainstalowany na komputerze odpowiada w ramach Twojej subskrypcji, bez klucza API. Nie ma "
    "dostępu do Twoich plików ani narzędzi systemowych. Odpowiedzi przychodzą wolniej niż przez API.",
    "An app installed on this computer answers using your subscription, with no API key. It has no access to "
    "your files or system tools. Responses are slower than via the API.",
};
/// The placeholder in the field where the user can type a model for the chosen AI program.
inline constexpr Text engineModelPrompt{"Domyślny programu", "Program default"};
inline constexpr Text engineSearching{"Szukam programu…", "Looking for the program…"};
inline constexpr Text checkEngine{"Sprawdź połączenie", "Test connection"};
inline constexpr Text checkAgain{"Sprawdź ponownie", "Check again"};
/// The question with which Lavena tests whether the AI program answers.
inline constexpr Text engineCheckPrompt{"Odpowiedz jednym słowem: działa", "Answer with one word: works"};
inline constexpr Text localProgramsToggle{
    "Pozwól odpowiadać programom AI zainstalowanym na tym komputerze",
    "Allow AI programs installed on this computer to answer",
};
inline constexpr Text localProgramsHelp{
    "Claude Code, Codex albo Gemini CLI, z Twoim kontem i na warunkach ich dostawców.",
    "Claude Code, Codex or Gemini CLI, with your own account and under their providers' terms.",
};

// Setup: files
inline constexpr Text filesSection{"Pliki transkrypcji", "Transcript files"};
inline constexpr Text saveFiles{"Zapisuj każdą transkrypcję jako plik", "Save each transcript as a file"};
inline constexpr Text saveFilesHelp{
    "Plik Markdown z datą i godziną w nazwie, np. „2026-11-25 14-03-05 Rozmowa Microsoft Teams.md”. "
    "Uzupełnia się w trakcie spotkania.",
    "A Markdown file with the date and time in its name, e.g. “2026-11-25 14-03-05 Call Microsoft Teams.md”. "
    "Updated during the meeting.",
};
inline constexpr Text chooseFolder{"Zmień folder…", "Change folder…"};
/// In the name, "Finder" stands for the desktop's file manager.
inline constexpr Text showInFinder{"Pokaż w menedżerze plików", "Show in File Manager"};
inline constexpr Text dataHelp{
    "Transkrypcje i ustawienia są w tym folderze. Aby przenieść je na inny komputer, skopiuj folder przy "
    "zamkniętej Laveni.",
    "Transcripts and settings are in this folder. To move them to another computer, copy the folder while "
    "Lavena is closed.",
};
/// The title of the section that gives AI programs, not only Claude Code, access to the transcripts.
inline constexpr Text claudeCode{
    "Dostęp do transkrypcji z innych programów (MCP)",
    "Transcript access from other programs (MCP)",
};
inline constexpr Text claudeCodeHelp{
    "Pozwala innym programom AI (np. Claude Desktop, Claude Code, Codex, Gemini CLI, Cursor) czytać Twoje "
    "transkrypcje bez prawa zapisu (przez lokalny serwer MCP). Polecenie wklej w terminalu, a konfigurację "
    "JSON w ustawieniach MCP wybranego programu.",
    "Lets other AI apps (such as Claude Desktop, Claude Code, Codex, Gemini CLI, Cursor) read your "
    "transcripts in read-only mode (via a local MCP server). Paste a command in a terminal, or the JSON "
    "config into the app's MCP settings.",
};
inline constexpr Text copyCommandShort{"Kopiuj polecenie", "Copy command"};
inline constexpr Text copyConfigShort{"Kopiuj konfigurację", "Copy config"};
inline constexpr Text otherPrograms{
    "Claude Desktop, Cursor, Antigravity i inne",
    "Claude Desktop, Cursor, Antigravity and others",
};

// Setup: updates, about the program
inline constexpr Text updatesAutoToggle{
    "Sprawdzaj raz w tygodniu, czy jest nowa wersja",
    "Check for a new version once a week",
};
inline constexpr Text checkForUpdates{"Sprawdź aktualizacje", "Check for updates"};
inline constexpr Text upToDate{"Masz najnowszą wersję.", "You have the latest version."};
inline constexpr Text updateCheckFailed{
    "Nie udało się sprawdzić aktualizacji. Sprawdź połączenie z internetem.",
    "Could not check for updates. Check your internet connection.",
};
inline constexpr Text aboutSection{"O programie i pomoc", "About and support"};
inline constexpr Text copyDiagnostics{"Kopiuj informacje diagnostyczne", "Copy diagnostic information"};
inline constexpr Text diagnosticsHelp{
    "Wklej je w e-mailu do pomocy technicznej. Zawierają wersje, zgody i ustawienia, bez transkrypcji, "
    "tytułów spotkań i kluczy.",
    "Paste them into an e-mail to support. They include versions, permissions and settings, without "
    "transcripts, meeting titles or keys.",
};
inline constexpr Text thirdPartyLicenses{"Licencje komponentów", "Third-party licenses"};
inline constexpr Text websiteAndHelp{"Strona Laveni i pomoc", "Lavena website and help"};
inline constexpr Text speakersCredit{
    "Rozpoznawanie rozmówców: modele pyannote (CC BY 4.0)",
    "Speaker identification: pyannote models (CC BY 4.0)",
};

// Short words on buttons, menus and rows
inline constexpr Text show{"Pokaż", "Show"};
inline constexpr Text dismiss{"Zamknij", "Dismiss"};
inline constexpr Text start{"Rozpocznij", "Start"};
inline constexpr Text cancel{"Anuluj", "Cancel"};
inline constexpr Text save{"Zapisz", "Save"};
inline constexpr Text choose{"Wybierz", "Choose"};
inline constexpr Text more{"Więcej", "More"};
inline constexpr Text copied{"Skopiowano", "Copied"};
inline constexpr Text fileMenu{"Plik", "File"};
inline constexpr Text closeWindow{"Zamknij okno", "Close Window"};
inline constexpr Text editMenu{"Edycja", "Edit"};
inline constexpr Text undo{"Cofnij", "Undo"};
inline constexpr Text redo{"Ponów", "Redo"};
inline constexpr Text cut{"Wytnij", "Cut"};
inline constexpr Text copy{"Kopiuj", "Copy"};
inline constexpr Text paste{"Wklej", "Paste"};
inline constexpr Text selectAll{"Zaznacz wszystko", "Select All"};
inline constexpr Text continueSetup{"Dalej", "Continue"};
inline constexpr Text openPanel{"Otwórz panel", "Open panel"};
inline constexpr Text setup{"Konfiguracja", "Setup"};
inline constexpr Text openSetup{"Konfiguracja…", "Setup…"};
inline constexpr Text quit{"Zamknij Lavenę", "Quit Lavena"};
inline constexpr Text meetings{"Spotkania", "Meetings"};
inline constexpr Text noMeetings{"Brak spotkań", "No meetings"};
inline constexpr Text meetingInProgress{"Trwa", "In progress"};
inline constexpr Text meetingName{"Nazwa spotkania", "Meeting name"};
inline constexpr Text askToDelete{"Usuń…", "Delete…"};
inline constexpr Text deleteMeeting{"Usuń", "Delete"};
inline constexpr Text transcript{"Transkrypcja", "Transcript"};
inline constexpr Text stopAnswer{"Przerwij", "Stop"};
inline constexpr Text send{"Wyślij", "Send"};
inline constexpr Text you{"Ty: ", "You: "};
inline constexpr Text notice{"Uwaga: ", "Notice: "};
inline constexpr Text stepDone{"Gotowe", "Done"};
inline constexpr Text stepToDo{"Do zrobienia", "To do"};
inline constexpr Text stepInProgress{"W toku", "In progress"};
inline constexpr Text stepOptional{"Opcjonalne", "Optional"};
inline constexpr Text stepFailed{"Błąd", "Failed"};
inline constexpr Text granted{"Przyznane", "Granted"};
inline constexpr Text notGranted{"Brak zgody", "Not granted"};
inline constexpr Text readiness{"Gotowość", "Readiness"};
inline constexpr Text prepareModel{"Przygotuj model", "Prepare model"};
inline constexpr Text modelReady{"Gotowy", "Ready"};
inline constexpr Text setUpButton{"Ustaw", "Set up"};
inline constexpr Text browser{"Przeglądarka (Meet i inne)", "Browser (Meet and others)"};
inline constexpr Text hours{"Godziny", "Hours"};
inline constexpr Text from{"Od", "From"};
inline constexpr Text to{"Do", "To"};
inline constexpr Text updates{"Aktualizacje", "Updates"};
inline constexpr Text checkingForUpdates{"Sprawdzanie…", "Checking…"};
inline constexpr Text download{"Pobierz", "Download"};
inline constexpr Text assistant{"Asystent AI", "AI assistant"};
inline constexpr Text provider{"Dostawca AI", "AI provider"};
inline constexpr Text keySection{"Klucz API", "API key"};
inline constexpr Text advanced{"Zaawansowane", "Advanced"};
inline constexpr Text effort{"Poziom analizy", "Response depth"};
inline constexpr Text keySaved{"Klucz zapisany", "Key saved"};
inline constexpr Text noKey{"Brak klucza", "No key"};
inline constexpr Text removeKey{"Usuń klucz", "Remove key"};
inline constexpr Text testingProgram{"Sprawdzam…", "Testing…"};
inline constexpr Text openFolder{"Otwórz folder", "Open folder"};
inline constexpr Text data{"Dane", "Data"};
inline constexpr Text version{"Wersja", "Version"};

} // namespace lavena::L
