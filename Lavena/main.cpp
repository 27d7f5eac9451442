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

/// Makes this the only running instance. If there is one already, the returned object says so. Returns null
/// if the lock file can't be created: Lavena works without it.
std::unique_ptr<platform::SingleInstance> lockInstance() {
    // With this token, the desktop lets a window come to the front after a click. It is read now, because Qt
    // removes it from the environment when it starts.
    auto token = environment::get("XDG_ACTIVATION_TOKEN");
    if (!token) token = environment::get("DESKTOP_STARTUP_ID");
    try {
        return std::make_unique<platform::SingleInstance>("lavena", token.value_or(""));
    } catch (const platform::FileError&) {
        return nullptr;
    }
}

void reportRunningInstance(const platform::SingleInstance::RunningInstance& runningInstance) {
    fmt::print(stderr, "Lavena is already running (pid {}, {}); showing it instead.\n",
               runningInstance.processId,
               runningInstance.program.empty() ? "?" : runningInstance.program.string());
}

/// Returns whether Qt should show GNOME's own file dialog. By default, it takes an older one, which is white
/// on a dark desktop.
///
/// The dialog belongs to a service of the desktop. If that service hangs, Qt would wait 25 seconds for it at
/// the start. So this function first checks whether the service answers.
bool wantsGnomeFileDialog(bool isAtLogin) {
    // At login, the service starts more slowly than the program, and nobody is waiting for a window.
    constexpr double loginSeconds = 10, otherSeconds = 2;
    return !environment::get(qtTheme) &&
           platform::gnome::hasFileDialog(isAtLogin ? loginSeconds : otherSeconds);
}

QtMessageHandler defaultMessageHandler;

/// Handles Qt's messages while the QApplication is created. A fatal one then means that there is no display.
/// Qt would advise reinstalling the program, and abort.
void exitWithoutDisplay(QtMsgType type, const QMessageLogContext& context, const QString& text) {
    if (type != QtFatalMsg) return defaultMessageHandler(type, context, text);
    fmt::print(stderr, "Lavena needs a display. Without one, use lavena-cli.\n");
    std::_Exit(EXIT_FAILURE);
}

/// Translates Qt's own texts in dialogs and menus.
void translate(QTranslator& translator) {
    const Language language = preferredLanguage();
    if (language == Language::english) return; // Qt's texts are written in English
    const QString fileName = "qtbase_" + toQString(languageCode.in(language)); // such as "qtbase_pl"
    if (translator.load(fileName, QLibraryInfo::path(QLibraryInfo::TranslationsPath)))
        QCoreApplication::installTranslator(&translator);
}

/// Returns the program's icon. It is for desktops that don't find the icon of the program's menu entry.
QIcon applicationIcon() {
    const auto file = platform::folders::executable().parent_path().parent_path() /
                      "share/icons/hicolor/scalable/apps" / (std::string(desktopEntry) + ".svg");
    return QIcon(QFile::decodeName(file.c_str()));
}

/// Creates the application. If the database can't be used, tells the user why and returns null.
std::unique_ptr<AppDelegate> start(const AppServices& services) {
    try {
        return std::make_unique<AppDelegate>(services);
    } catch (const platform::Error& failure) {
        QMessageBox alert(QMessageBox::Critical, "Lavena", toQString(L::databaseFailedTitle()));
        alert.setInformativeText(
            toHtml(services.databasePath.string() + "\n\n" + L::describe(failure)).replace('\n', "<br>"));
        alert.exec();
        return nullptr;
    }
}

} // namespace

int main(int count, char** arguments) {
    platform::ignoreBrokenPipes();
    platform::excludeMemoryFromCoreDumps(); // it holds the sound of a whole call
    platform::enableHeapTrimming();         // otherwise, each recording would leave more unused memory behind
    const platform::Cancellation stopRequest = platform::interruption::startHandling();
    const auto snapshots = environment::get("LAVENA_SNAPSHOT_DIR"); // a folder for takeSetupSnapshots()
    auto instanceLock = snapshots ? nullptr : lockInstance();
    if (instanceLock && instanceLock->runningInstance()) {
        reportRunningInstance(*instanceLock->runningInstance());
        // The running instance may be one in a build folder, which never makes Lavena start at login. So this
        // instance does, if it is installed and started for the first time.
        LoginItem(makeAutostart()).configureOnFirstLaunch();
        return EXIT_SUCCESS;
    }

    const bool isAtLogin = std::find(arguments, arguments + count, LoginItem::argument) != arguments + count;
    const bool usesGnomeFileDialog = wantsGnomeFileDialog(isAtLogin);
    if (usesGnomeFileDialog) environment::set(qtTheme, "xdgdesktopportal");
    defaultMessageHandler = qInstallMessageHandler(exitWithoutDisplay);
    QApplication application(count, arguments);
    qInstallMessageHandler(defaultMessageHandler);
    if (usesGnomeFileDialog)
        environment::set(qtTheme, std::nullopt); // not for the programs that Lavena starts
    QTranslator translator;
    translate(translator);
    QGuiApplication::setDesktopFileName(toQString(desktopEntry));
    QGuiApplication::setWindowIcon(applicationIcon());
    Style::prepare(application);

    int status = EXIT_FAILURE;
    bool isRelaunching = false;
    const platform::Cancellation taskCancellation;
    {
        const platform::CancellationScope scope(taskCancellation);
        QtMainLoop loop;
        AppServices services(loop);
        services.isOnlyInstance = instanceLock != nullptr;
        std::unique_ptr<AppDelegate> delegate;
        const platform::CancellationHandler onSignal(
            [&] {
                loop.post(
                    [&] { delegate ? delegate->quit(Quitting::Reason::system) : QCoreApplication::exit(); });
            },
            stopRequest);
        delegate = start(services);
        if (delegate) {
            if (instanceLock)
                instanceLock->setShowHandler([&](const auto& request) {
                    loop.post([&delegate, request] {
                        // Without this confirmation, the new instance asks again, or takes over once this one
                        // has ended.
                        if (delegate->reopen(request->activationToken)) request->confirm();
                    });
                });
            // Whether Lavena was already quitting when the display was lost. Only the handler's first call
            // sets this. That call makes Lavena quit, and there may be a second one meanwhile.
            std::optional<bool> wasQuitting;
            whenDisplayIsLost([&] {
                if (!wasQuitting) wasQuitting = delegate->isQuitting();
                delegate->quitWithoutDisplay(loop);
                // If KDE's display server crashes, KDE starts a new one, and Lavena restarts, too. At the end
                // of a session, Lavena doesn't restart: the next display server then belongs to another
                // session.
                if (environment::get("QT_WAYLAND_RECONNECT") && !*wasQuitting && !stopRequest.isCancelled())
                    platform::relaunch::now({std::string(LoginItem::argument)});
                std::_Exit(EXIT_FAILURE);
            });
            if (snapshots) takeSetupSnapshots(*delegate, loop, *snapshots);
            delegate->launch(isAtLogin);
            status = application.exec();
            isRelaunching = delegate->isRelaunching();
            whenDisplayIsLost(nullptr);
            if (instanceLock) instanceLock->stopAnswering();
        }
    }
    // A task that ignores its cancellation must not keep a program alive that has no window any more. After
    // ten seconds it is cut off. That damages no file: the database survives it, and other files are replaced
    // as a whole.
    constexpr double limitSeconds = 10;
    taskCancellation.cancel();
    if (!platform::waitForAllTasks(limitSeconds)) {
        // While a disk hangs, the system may keep the process, and with it the lock, even after its end. So
        // release the lock first.
        instanceLock.reset();
        std::_Exit(status);
    }
    if (isRelaunching) platform::relaunch::now();
    return status;
}
