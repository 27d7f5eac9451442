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

/// Null if the lock file can't be created; Lavena works without it.
std::unique_ptr<platform::SingleInstance> claimInstance() {
    // Read now, because Qt removes the token from the environment when it starts.
    auto token = environment::get("XDG_ACTIVATION_TOKEN");
    if (!token) token = environment::get("DESKTOP_STARTUP_ID");
    try {
        return std::make_unique<platform::SingleInstance>("lavena", token.value_or(""));
    } catch (const platform::FileError&) {
        return nullptr;
    }
}

void reportRunningInstance(const platform::SingleInstance::Other& other) {
    fmt::print(stderr, "Lavena is already running (pid {}, {}); showing it instead.\n", other.processId,
               other.program.empty() ? "?" : other.program.string());
}

/// Whether Qt should show GNOME's own file dialog. By default it takes an older one, which is white on a dark
/// desktop. Qt contacts the dialog's service when it starts, and would wait 25 seconds if that hangs.
bool wantsGnomeFileDialog(bool isAtLogin) {
    // At login, the service starts more slowly than the program, and nobody is waiting for a window.
    constexpr double loginSeconds = 10, otherSeconds = 2;
    return !environment::get(qtTheme) &&
           platform::gnome::hasFileDialog(isAtLogin ? loginSeconds : otherSeconds);
}

QtMessageHandler defaultMessageHandler;

/// Without a display, Qt would advise reinstalling the program, and abort.
void exitWithoutDisplay(QtMsgType type, const QMessageLogContext& context, const QString& text) {
    if (type != QtFatalMsg) return defaultMessageHandler(type, context, text);
    fmt::print(stderr, "Lavena needs a display. lavena-cli does without one.\n");
    std::_Exit(EXIT_FAILURE);
}

/// Translates Qt's own texts in dialogs and menus.
void translate(QTranslator& translator) {
    const Language language = preferredLanguage();
    if (language == Language::english) return; // as it was written
    if (translator.load("qtbase_" + plain(languageCode.in(language)),
                        QLibraryInfo::path(QLibraryInfo::TranslationsPath)))
        QCoreApplication::installTranslator(&translator);
}

/// For desktops that can't find the icon of the menu entry.
QIcon applicationIcon() {
    const auto file = platform::folders::executable().parent_path().parent_path() /
                      "share/icons/hicolor/scalable/apps" / (std::string(desktopEntry) + ".svg");
    return QIcon(QFile::decodeName(file.c_str()));
}

/// Null if the database can't be used; the user has then read why.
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
    platform::excludeMemoryFromCoreDumps(); // it holds the sound of a whole call
    platform::enableHeapTrimming();         // Lavena runs all day, and every call would leave more behind
    const platform::Cancellation stopRequest = platform::interruption::flag();
    const auto snapshots = environment::get("LAVENA_SNAPSHOT_DIR");
    auto instance = snapshots ? nullptr : claimInstance();
    if (instance && instance->other()) {
        reportRunningInstance(*instance->other());
        // The other instance may be from a build folder, started before this one was installed.
        LoginItem(makeAutostart()).configureOnFirstLaunch();
        return EXIT_SUCCESS;
    }

    const bool isAtLogin = std::find(arguments, arguments + count, LoginItem::argument) != arguments + count;
    const bool usesPortal = wantsGnomeFileDialog(isAtLogin);
    if (usesPortal) environment::set(qtTheme, "xdgdesktopportal");
    defaultMessageHandler = qInstallMessageHandler(exitWithoutDisplay);
    QApplication application(count, arguments);
    qInstallMessageHandler(defaultMessageHandler);
    if (usesPortal) environment::set(qtTheme, std::nullopt); // not for the programs that Lavena starts
    QTranslator translator;
    translate(translator);
    QGuiApplication::setDesktopFileName(plain(desktopEntry));
    QGuiApplication::setWindowIcon(applicationIcon());
    Style::prepare(application);

    int status = EXIT_FAILURE;
    bool isRelaunching = false;
    const platform::Cancellation allTasks;
    {
        const platform::CancellationScope scope(allTasks);
        QtMainLoop loop;
        AppServices services(loop);
        services.isOnlyInstance = instance != nullptr;
        std::unique_ptr<AppDelegate> delegate;
        const platform::CancellationHandler onSignal(
            [&] {
                loop.post(
                    [&] { delegate ? delegate->quit(Quitting::By::system) : QCoreApplication::exit(); });
            },
            stopRequest);
        delegate = start(services);
        if (delegate) {
            if (instance)
                instance->setShowHandler([&](const auto& request) {
                    loop.post([&delegate, request] {
                        // Otherwise the new instance asks again or takes over.
                        if (delegate->reopen(request->activationToken)) request->confirm();
                    });
                });
            std::optional<bool> wasQuitting; // when the loss was first reported
            whenDisplayIsLost([&] {
                if (!wasQuitting) wasQuitting = delegate->isQuitting();
                delegate->quitWithoutDisplay(loop);
                // KDE restarts a crashed display server, so this program restarts, too. Not at the end of a
                // session: the next display server belongs to the next session.
                if (environment::get("QT_WAYLAND_RECONNECT") && !*wasQuitting && !stopRequest.isCancelled())
                    platform::relaunch::now({std::string(LoginItem::argument)});
                std::_Exit(EXIT_FAILURE);
            });
            if (snapshots) takeSetupSnapshots(*delegate, loop, *snapshots);
            delegate->launch(isAtLogin);
            status = application.exec();
            isRelaunching = delegate->isRelaunching();
            whenDisplayIsLost(nullptr);
            if (instance) instance->stopAnswering();
        }
    }
    // A task that ignores its cancellation must not keep an invisible program alive. It can be cut off,
    // because files are always complete.
    constexpr double limitSeconds = 10;
    allTasks.cancel();
    if (!platform::waitForAllTasks(limitSeconds)) {
        // The system may keep a dead process, and its lock, until a hanging disk answers.
        instance.reset();
        std::_Exit(status);
    }
    if (isRelaunching) platform::relaunch::now();
    return status;
}
