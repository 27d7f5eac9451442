#include "Lavena/Texts/L.h"

#include "Lavena/Texts/Filled.h"
#include "LavenaCore/Settings/LavenaSettings.h"
#include "LavenaCore/Support/WebPages.h"
#include "Platform/Net/Url.h"
#include "Platform/System/Files.h"
#include "Platform/Text/Languages.h"
#include "Platform/Text/Numbers.h"

#include <fmt/format.h>

#include <algorithm>
#include <cerrno>
#include <cmath>

namespace lavena::L {

namespace {

constexpr std::string_view titleDateFormat = "yyyy-MM-dd HH:mm";

} // namespace

std::string transcriptFileFailed(std::string_view folder, std::string_view reason) {
    return filled(
        {"Nie udało się zapisać pliku transkrypcji w {}: {}", "Could not save the transcript file in {}: {}"},
        folder, reason);
}
std::string storingFailed(std::string_view reason) {
    return filled({"Nie zamykaj jeszcze Laveni: najnowsze wypowiedzi nie są zapisane. {}",
                   "Don't quit Lavena yet: the latest utterances aren't saved. {}"},
                  reason);
}
std::string quitWhileUnsaved(std::string_view reason) {
    return filled({"Jeśli teraz zamkniesz Lavenę, najnowsze wypowiedzi przepadną. {}",
                   "If you quit now, the latest utterances will be lost. {}"},
                  reason);
}
std::string databaseReadOnly(const platform::Path& database, std::string_view transcriptFolder) {
    const platform::FileError reason("open", database, EROFS); // EROFS: the disk is read-only
    return filled({"{} Transkrypcje można tylko czytać, tutaj i jako pliki w „{}”.",
                   "{} The transcripts can only be read, here and as files in “{}”."},
                  describe(reason), transcriptFolder);
}
std::string loginItemFailed(std::string_view reason) {
    return filled(
        {"Nie udało się zmienić otwierania po zalogowaniu: {}", "Could not change opening at login: {}"},
        reason);
}
std::string exportFailed(std::string_view reason) {
    return filled({"Nie udało się zapisać pliku: {}", "Could not save the file: {}"}, reason);
}
std::string settingsFailed(std::string_view reason) {
    return filled({"Nie udało się zapisać ustawień: {}", "Could not save the settings: {}"}, reason);
}
std::string engineMissing(std::string_view program) {
    return filled({"Nie znaleziono programu „{}”. Zainstaluj go i zaloguj się w terminalu.",
                   "“{}” not found. Install it and sign in from a terminal."},
                  program);
}

std::string callTitle(std::string_view application, platform::Date startedAt) {
    return filled({"Rozmowa {} {}", "Call {} {}"}, application,
                  platform::calendar::format(startedAt, titleDateFormat));
}
std::string meetingTitle(platform::Date startedAt) {
    return filled({"Spotkanie {}", "Meeting {}"}, platform::calendar::format(startedAt, titleDateFormat));
}
std::string autoStartedTitle(std::string_view application) {
    return filled({"Transkrypcja rozmowy: {}", "Transcribing call: {}"}, application);
}
std::string autoFailedTitle(std::string_view application) {
    return filled({"Rozmowa nie jest transkrybowana: {}", "Call not being transcribed: {}"}, application);
}
std::string autoEndedTitle(std::string_view application) {
    return filled({"Rozmowa zakończona: {}", "Call ended: {}"}, application);
}
std::string interruptedBody(const std::vector<std::string>& titles) {
    return filled(
        {"Lavena przestała działać podczas transkrypcji: {}", "Lavena stopped while it was transcribing: {}"},
        fmt::join(titles, ", "));
}
std::string updateAvailableTitle(std::string_view version) {
    return filled({"Dostępna jest Lavena {}", "Lavena {} is available"}, version);
}
std::string updateAvailable(std::string_view version) {
    return filled({"Dostępna jest wersja {}.", "Version {} is available."}, version);
}
std::string updateNeedsMacOS(std::string_view version, std::string_view system) {
    return filled({"Wersja {} wymaga systemu {} lub nowszego.", "Version {} requires system {} or later."},
                  version, system);
}

std::string menuBarLabel(bool isRecording) {
    return isRecording ? translated({"Lavena, transkrypcja trwa", "Lavena, transcribing"}) : "Lavena";
}
std::string callInProgress(std::string_view application) {
    return filled({"Rozmowa: {}", "Call: {}"}, application);
}
std::string recordingBanner(std::string_view title) {
    return filled({"Trwa transkrypcja: {}", "Transcribing: {}"}, title);
}
std::string finishingBanner(std::string_view title) {
    return filled({"Kończenie transkrypcji: {}", "Finishing transcription: {}"}, title);
}
std::string modelDownloading(double fraction) {
    return filled({"Pobieranie: {}%", "Downloading: {}%"},
                  platform::numbers::truncated(fraction * 100).value_or(0));
}
std::string backlog(std::int64_t count) {
    return filled({"W kolejce do rozpoznania: {}", "Waiting for recognition: {}"}, count);
}
std::string echoSuppressed(std::int64_t count) {
    return filled({"Odfiltrowane echo: {}", "Echo filtered: {}"}, count);
}
std::string blocked(StartBlocker blocker) {
    switch (blocker) {
    case StartBlocker::permissions:
        return blockedPermissions();
    case StartBlocker::modelMissing:
        return blockedModelMissing();
    case StartBlocker::modelNotPrepared:
        return blockedModelNotPrepared();
    case StartBlocker::modelPreparing:
        return blockedModelPreparing();
    case StartBlocker::modelFailed:
        break;
    }
    return blockedModelFailed();
}
std::string autoBlocked(StartBlocker blocker) {
    switch (blocker) {
    case StartBlocker::permissions:
        return translated({"Automatyczna transkrypcja ruszy po przyznaniu zgód systemu.",
                           "Automatic transcription starts once system permissions are granted."});
    case StartBlocker::modelPreparing:
        return translated(
            {"Model mowy się przygotowuje. Automatyczna transkrypcja ruszy, gdy będzie gotowy.",
             "The speech model is being prepared. Automatic transcription starts when it is ready."});
    case StartBlocker::modelMissing:
    case StartBlocker::modelNotPrepared:
    case StartBlocker::modelFailed:
        break;
    }
    return translated({"Automatyczna transkrypcja ruszy, gdy model mowy będzie gotowy.",
                       "Automatic transcription starts once the speech model is ready."});
}

std::string deleteTitle(std::string_view meetingTitle) {
    return filled({"Usunąć spotkanie „{}”?", "Delete “{}”?"}, meetingTitle);
}
std::string transcriptFileKept(std::string_view file) {
    return filled({"Plik transkrypcji pozostanie: {}", "Its transcript file is kept: {}"}, file);
}
std::string segmentsCount(std::int64_t count) {
    // In Polish, many nouns have one form for two to four and another for five or more. This one has the same
    // for both.
    return count == 1 ? translated({"1 wypowiedź", "1 utterance"})
                      : filled({"{} wypowiedzi", "{} utterances"}, count);
}
std::string shortDate(platform::Date date) { return platform::languages::dateAndTime(date, languageCode()); }
std::string duration(double seconds) {
    const auto minutes = platform::numbers::truncated(std::round(seconds / 60)).value_or(0);
    return minutes < 60 ? fmt::format("{} min", minutes)
                        : filled({"{} godz. {} min", "{} h {} min"}, minutes / 60, minutes % 60);
}

std::string usage(std::int64_t input, std::int64_t cached, std::int64_t output) {
    return filled({"Tokeny: wejście {} · z pamięci podręcznej {} · wyjście {}",
                   "Tokens: input {} · cached {} · output {}"},
                  input, cached, output);
}
std::string chatPrivacyNote(ChatEngine engine) {
    if (engine == ChatEngine::api)
        return translated(
            {"Pytanie i nowe fragmenty transkrypcji są wysyłane do Claude (Anthropic) dopiero po "
             "wysłaniu wiadomości lub użyciu szybkiej akcji.",
             "Your question and new transcript fragments are sent to Claude (Anthropic) only when you "
             "send a message or use a quick action."});
    return filled({"Pytanie i transkrypcja trafiają do programu {}, a przez niego do jego dostawcy, dopiero "
                   "po wysłaniu wiadomości lub użyciu szybkiej akcji.",
                   "Your question and the transcript go to {}, and through it to its provider, only when you "
                   "send a message or use a quick action."},
                  engineName(engine));
}
std::string engineFound(std::string_view path) { return filled({"Znaleziono: {}", "Found: {}"}, path); }
std::string engineOK(std::string_view answer) {
    return filled({"Działa. Odpowiedź: {}", "Works. Answer: {}"}, answer);
}
std::string updatesAutoHelp() {
    const auto feed = platform::Url::parse(WebPages::updateFeed());
    return filled({"Lavena pobiera wtedy z {} numer najnowszej wersji. Serwer widzi tylko adres IP; nic o "
                   "spotkaniach nie jest wysyłane.",
                   "Lavena then fetches the latest version number from {}. The server sees only your IP "
                   "address; nothing about your meetings is sent."},
                  feed ? feed->host : "");
}

std::string engineName(ChatEngine engine) {
    switch (engine) {
    case ChatEngine::api:
        return translated({"Claude API (własny klucz)", "Claude API (own key)"});
    case ChatEngine::claudeCode:
        return translated({"Claude Code (subskrypcja Claude)", "Claude Code (Claude subscription)"});
    case ChatEngine::codex:
        return translated({"Codex (subskrypcja ChatGPT)", "Codex (ChatGPT subscription)"});
    case ChatEngine::gemini:
        return translated({"Gemini CLI (konto Google)", "Gemini CLI (Google account)"});
    }
    return "";
}
std::string effortName(std::string_view effort) {
    if (effort == "low") return translated({"szybki", "Fast"});
    if (effort == "high") return translated({"dokładny", "Thorough"});
    return translated({"standardowy", "Standard"});
}

namespace {

struct Named {
    std::string_view id;
    Text name;
};

constexpr Named quickActions[] = {
    {"summarizeRecent", {"Ostatnie 5 minut", "Last 5 minutes"}},
    {"openQuestions", {"Otwarte pytania", "Open questions"}},
    {"decisionsAndTasks", {"Ustalenia i zadania", "Decisions and tasks"}},
    {"suggestReply", {"Podpowiedz odpowiedź", "Suggest a reply"}},
};

constexpr Named icons[] = {
    {"note", {"Notatka", "Note"}},
    {"bubble", {"Dymek", "Bubble"}},
    {"noteGrey", {"Notatka szara", "Grey note"}},
    {"line", {"Kreska", "Line"}},
    {"dots", {"Kropki", "Dots"}},
    {"ring", {"Pierścień", "Ring"}},
    {"moon", {"Księżyc", "Moon"}},
    {"diamond", {"Romb", "Diamond"}},
    {"plus", {"Plus", "Plus"}},
};

template<std::size_t size>
std::string nameIn(const Named (&table)[size], std::string_view id, std::string_view fallback) {
    const auto found =
        std::find_if(std::begin(table), std::end(table), [&](const Named& entry) { return entry.id == id; });
    return found == std::end(table) ? std::string(fallback) : found->name();
}

} // namespace

std::string modelName(std::string_view id) {
    const SpeechModelOption* model = SpeechModelOption::option(id);
    if (!model) return std::string(id);
    // The size is only approximate, so it is rounded to ten megabytes.
    return filled({"{} · ok. {} MB · {}", "{} · ~{} MB · {}"}, model->name,
                  (model->approxSizeMB + 5) / 10 * 10, model->note());
}
std::string quickAction(std::string_view rawValue) { return nameIn(quickActions, rawValue, rawValue); }
std::string menuBarIconName(std::string_view style) {
    return nameIn(icons, style, translated({"Fala", "Wave"}));
}

std::string indicatorName(MenuBarIcon::Indicator indicator, std::string_view style) {
    using Indicator = MenuBarIcon::Indicator;
    switch (indicator) {
    case Indicator::tint: // the icons in shapeIcons() also change their shape during a recording
        return LavenaSettings::shapeIcons().contains(style)
                   ? translated({"Kształt i kolor", "Shape and colour"})
                   : translated({"Kolor", "Colour"});
    case Indicator::triangle:
        return translated({"Trójkąt", "Triangle"});
    case Indicator::dot:
        return translated({"Kropka", "Dot"});
    case Indicator::shape:
        break;
    }
    return translated({"Kształt", "Shape"});
}

std::string languageName(std::string_view code) {
    if (code == "auto") return translated({"wykrywaj automatycznie", "detect automatically"});
    return platform::languages::name(code, languageCode());
}

std::vector<std::string> sortedLanguages() {
    std::vector<std::pair<std::string, std::string>> named;
    for (const auto& code : LavenaSettings::whisperLanguages()) named.emplace_back(languageName(code), code);
    const std::string userLanguage = languageCode(); // decides the alphabetical order
    std::stable_sort(named.begin(), named.end(), [&](const auto& a, const auto& b) {
        return platform::languages::compare(a.first, b.first, userLanguage) < 0;
    });
    std::vector<std::string> codes{"auto"};
    for (auto& [name, code] : named) codes.push_back(std::move(code));
    return codes;
}

} // namespace lavena::L
