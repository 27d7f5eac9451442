#include "Lavena/Shell/LogoutWarning.h"

#include "Lavena/Controls/Label.h"
#include "Lavena/Model/AppModel.h"
#include "Lavena/Model/DesktopEntry.h"
#include "Lavena/Texts/L.h"

#include <QDBusConnection>
#include <QDBusMessage>
#include <QGuiApplication>

#include <utility>

namespace lavena {

LogoutWarning::LogoutWarning(AppModel& model) : model_(model) { model.addObserver(*this); }

LogoutWarning::~LogoutWarning() {
    model_.removeObserver(*this);
    give(false);
}

void LogoutWarning::changed(Changes changes) {
    if (changes.has(Change::recording) && QGuiApplication::platformName().startsWith("wayland"))
        give(!model_.state().isAllSaved());
}

void LogoutWarning::give(bool isDue) {
    constexpr const char *connection = "logout", *manager = "org.gnome.SessionManager";
    constexpr unsigned logout = 1;
    if (std::exchange(isGiven_, isDue) == isDue) return;
    // The warning ends with its connection.
    if (!isDue) return QDBusConnection::disconnectFromBus(connection);
    auto warning = QDBusMessage::createMethodCall(manager, "/org/gnome/SessionManager", manager, "Inhibit");
    warning << plain(desktopEntry) << 0U << plain(L::unsavedTitle()) << logout;
    QDBusConnection::connectToBus(QDBusConnection::SessionBus, connection).send(warning);
}

} // namespace lavena
