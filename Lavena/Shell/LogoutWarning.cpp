#include "Lavena/Shell/LogoutWarning.h"

#include "Lavena/Controls/Label.h"
#include "Lavena/Model/AppModel.h"
#include "Lavena/Model/DesktopEntry.h"
#include "Lavena/Texts/L.h"

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QDBusReply>
#include <QGuiApplication>

#include <utility>

namespace lavena {

namespace {

QDBusMessage toSession(const char* method, const QVariantList& arguments) {
    constexpr const char* manager = "org.gnome.SessionManager";
    auto message = QDBusMessage::createMethodCall(manager, "/org/gnome/SessionManager", manager, method);
    message.setArguments(arguments);
    return message;
}

void takeBack(const QDBusPendingCall& warning) {
    auto* answer = new QDBusPendingCallWatcher(warning);
    QObject::connect(answer, &QDBusPendingCallWatcher::finished, [answer] {
        answer->deleteLater();
        if (const QDBusReply<unsigned> number = *answer; number.isValid())
            QDBusConnection::sessionBus().send(toSession("Uninhibit", {number.value()}));
    });
}

} // namespace

LogoutWarning::LogoutWarning(AppModel& model) : model_(model) { model.addObserver(*this); }

// The desktop forgets the warnings of a program that has ended.
LogoutWarning::~LogoutWarning() { model_.removeObserver(*this); }

void LogoutWarning::changed(Changes changes) {
    if (!changes.has(Change::recording) || QGuiApplication::platformName() == "xcb") return;
    const AppState& state = model_.state();
    const Text* reason = nullptr;
    if (!state.isAllSaved())
        reason = state.unsavedReason.empty() ? &L::quitWhileRecordingTitle : &L::unsavedTitle;
    if (std::exchange(reason_, reason) == reason) return;
    if (given_) takeBack(*std::exchange(given_, std::nullopt));
    constexpr unsigned noWindow = 0, logout = 1;
    if (reason)
        given_ = QDBusConnection::sessionBus().asyncCall(
            toSession("Inhibit", {plain(desktopEntry), noWindow, plain((*reason)()), logout}));
}

} // namespace lavena
