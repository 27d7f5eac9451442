#include "Lavena/Controls/Label.h"
#include "Lavena/Controls/Style.h"
#include "Lavena/Model/DesktopEntry.h"
#include "Lavena/Model/LoginItem.h"
#include "Lavena/Shell/AppDelegate.h"
#include "Lavena/Shell/LostDisplay.h"
#include "Lavena/Shell/QtMainLoop.h"
#include "Lavena/Shell/SetupSnapshots.h"
#include "Lavena/Texts/L.h"
#include "Platform/Desktop/Gnome.h"
#include "Platform/Desktop/SingleInstance.h"
#include "Platform/System/Environment.h"
#include "Platform/System/Files.h"
#include "Platform/System/Folders.h"
#include "Platform/Tasks/Interruption.h"
#include "Platform/Tasks/Task.h"

#include <QApplication>
#include <QFile>
#include <QIcon>
#include <QLibraryInfo>
#include <QMessageBox>
#include <QTranslator>

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>
#include <optional>

namespace {

using namespace lavena;
namespace environment = platform::environment;

constexpr const char* qtTheme = "QT_QPA_PLATFORMTHEME";

/// Null where there is no place for the lock; Lavena works without it.
std::unique_ptr<platform::SingleInstance> takePlace() {
    // Qt takes the token from the environment when it starts.
    auto token = environment::get("XDG_ACTIVATION_TOKEN");
    if (!token) token = environment::get("DESKTOP_STARTUP_ID");
    try {
        return std::make_unique<platform::SingleInstance>("lavena", token.value_or(""));
    } catch (const platform::FileError&) {
        return nullptr;
    }
}

void tellOf(const platform::SingleInstance::Other& other) {
    fmt::print(stderr, "Lavena is already running (pid {}, {}); showing it instead.\n", other.processId,
               other.program.empty() ? "?" : other.program.string());
}

/// Whether Qt is to show GNOME's own file dialog. By itself it takes an older one, white on a dark desktop.
/// For this one it asks the service behind it at its start, and would wait 25 seconds for one that hangs.
bool wantsGnomesDialog(bool isAtLogin) {
    // At login the service starts slower than the program, and nobody waits for a window.
    constexpr double loginSeconds = 10, otherSeconds = 2;
    return !environment::get(qtTheme) &&
           platform::gnome::hasFileDialog(isAtLogin ? loginSeconds : otherSeconds);
}

QtMessageHandler writeMessage;

/// Without a display Qt advises to install the program anew, and aborts.
void endWithoutDisplay(QtMsgType type, const QMessageLogContext& context, const QString& text) {
    if (type != QtFatalMsg) return writeMessage(type, context, text);
    fmt::print(stderr, "Lavena needs a display. lavena-cli does without one.\n");
    std::_Exit(EXIT_FAILURE);
}

/// What Qt itself says in dialogs and menus.
void translate(QTranslator& translator) {
    const Language language = preferredLanguage();
    if (language == Language::english) return; // as it was written
    if (translator.load("qtbase_" + plain(languageCode.in(language)),
                        QLibraryInfo::path(QLibraryInfo::TranslationsPath)))
        QCoreApplication::installTranslator(&translator);
}

/// The desktop takes it from the menu entry, where it finds that.
QIcon applicationIcon() {
    const auto file = platform::folders::executable().parent_path().parent_path() /
                      "share/icons/hicolor/scalable/apps" / (std::string(desktopEntry) + ".svg");
    return QIcon(QFile::decodeName(file.c_str()));
}

/// Null when the database can't be used, which the user has then read.
std::unique_ptr<AppDelegate> start(const AppServices& services) {
    try {
        return std::make_unique<AppDelegate>(services);
    } catch (const platform::Error& failure) {
        QMessageBox alert(QMessageBox::Critical, "Lavena", plain(L::databaseFailedTitle()));
        alert.setInformativeText(
            plainForToolTip(services.databasePath.string() + "\n\n" + L::describe(failure))
                .replace('\n', "<br>"));
        alert.exec();
        return nullptr;
    }
}

} // namespace

int main(int count, char** arguments) {
    platform::ignoreBrokenPipes();
    platform::keepMemoryOutOfCrashFiles(); // the sound of a whole call is there
    platform::keepHeapsSmall();            // it runs all day, and every call would leave some more behind
    const platform::Cancellation toldToEnd = platform::interruption::flag();
    const auto snapshots = environment::get("LAVENA_SNAPSHOT_DIR");
    auto place = snapshots ? nullptr : takePlace();
    if (place && place->other()) {
        tellOf(*place->other());
        // The other may be a build folder's, which was tried before this one was installed.
        LoginItem(ownAutostart()).configureOnFirstLaunch();
        return EXIT_SUCCESS;
    }

    const bool isAtLogin = std::find(arguments, arguments + count, LoginItem::argument) != arguments + count;
    const bool isTold = wantsGnomesDialog(isAtLogin);
    if (isTold) environment::set(qtTheme, "xdgdesktopportal");
    writeMessage = qInstallMessageHandler(endWithoutDisplay);
    QApplication application(count, arguments);
    qInstallMessageHandler(writeMessage);
    if (isTold) environment::set(qtTheme, std::nullopt); // not for the programs that are started from here
    QTranslator translator;
    translate(translator);
    QGuiApplication::setDesktopFileName(plain(desktopEntry));
    QGuiApplication::setWindowIcon(applicationIcon());
    Style::prepare(application);

    int status = EXIT_FAILURE;
    bool isRelaunching = false;
    const platform::Cancellation everything;
    {
        const platform::CancellationScope scope(everything);
        QtMainLoop loop;
        AppServices services(loop);
        services.isOnlyCopy = place != nullptr;
        std::unique_ptr<AppDelegate> delegate;
        const platform::CancellationHandler onSignal(
            [&] {
                loop.post(
                    [&] { delegate ? delegate->quit(Quitting::By::system) : QCoreApplication::exit(); });
            },
            toldToEnd);
        delegate = start(services);
        if (delegate) {
            if (place)
                place->setShowHandler([&](const auto& request) {
                    loop.post([&delegate, request] {
                        // Else that copy asks again, or takes the place.
                        if (delegate->reopen(request->activationToken)) request->shown();
                    });
                });
            std::optional<bool> wasQuitting; // when it was first told of the loss
            whenDisplayIsLost([&] {
                if (!wasQuitting) wasQuitting = delegate->isQuitting();
                delegate->quitWithoutDisplay(loop);
                // KDE brings a display back that has crashed. After a session's end it is the next one's.
                if (environment::get("QT_WAYLAND_RECONNECT") && !*wasQuitting && !toldToEnd.isCancelled())
                    platform::relaunch::now({std::string(LoginItem::argument)});
                std::_Exit(EXIT_FAILURE);
            });
            if (snapshots) takeSetupSnapshots(*delegate, loop, *snapshots);
            delegate->launch(isAtLogin);
            status = application.exec();
            isRelaunching = delegate->isRelaunching();
            whenDisplayIsLost(nullptr);
            if (place) place->stopAnswering();
        }
    }
    // A task that hears of no end must not keep an invisible program alive. What is written is whole at any
    // time.
    constexpr double limitSeconds = 10;
    everything.cancel();
    if (!platform::waitForAllTasks(limitSeconds)) {
        // The system may keep a dead program for as long as a disk that it has asked doesn't answer.
        place.reset();
        std::_Exit(status);
    }
    if (isRelaunching) platform::relaunch::now();
    return status;
}
