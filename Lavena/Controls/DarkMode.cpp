#include "Lavena/Controls/DarkMode.h"

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>
#include <QDBusVariant>
#include <QGuiApplication>
#include <QTimer>

#include <memory>
#include <utility>

namespace lavena {

namespace {

constexpr const char* service = "org.freedesktop.portal.Desktop";
constexpr const char* path = "/org/freedesktop/portal/desktop";
constexpr const char* interface = "org.freedesktop.portal.Settings";

QDBusMessage question() {
    auto question = QDBusMessage::createMethodCall(service, path, interface, "Read");
    question << "org.freedesktop.appearance"
             << "color-scheme";
    return question;
}

std::optional<bool> parseReply(const QDBusMessage& answer) {
    if (answer.type() != QDBusMessage::ReplyMessage || answer.arguments().isEmpty()) return std::nullopt;
    // A variant within a variant.
    QVariant value = answer.arguments().constFirst();
    while (value.canConvert<QDBusVariant>()) value = value.value<QDBusVariant>().variant();
    constexpr uint preferDark = 1, preferLight = 2;
    const uint scheme = value.toUInt();
    return scheme == preferDark    ? std::optional(true)
           : scheme == preferLight ? std::optional(false)
                                   : std::nullopt;
}

} // namespace

std::optional<bool> DarkMode::wanted() {
    constexpr int limitMilliseconds = 100;
    return parseReply(QDBusConnection::sessionBus().call(question(), QDBus::Block, limitMilliseconds));
}

void DarkMode::watch(std::optional<bool> known, std::function<void(bool)> onChange) {
    // Only the first request may start the service. At logout, the window may become active after the service
    // has ended. If started again then, the service would hang until long after the next login.
    const auto ask = [onChange = std::move(onChange), known = std::make_shared<std::optional<bool>>(known),
                      mayStart = std::make_shared<bool>(!known)] {
        QDBusMessage next = question();
        next.setAutoStartService(std::exchange(*mayStart, false));
        auto* answer = new QDBusPendingCallWatcher(QDBusConnection::sessionBus().asyncCall(next), qGuiApp);
        QObject::connect(answer, &QDBusPendingCallWatcher::finished, [answer, onChange, known] {
            answer->deleteLater();
            if (answer->isError()) return;
            const auto wanted = parseReply(answer->reply());
            // GNOME withdraws its preference when the user wants light windows again.
            if (std::exchange(*known, wanted) != wanted) onChange(wanted.value_or(false));
        });
    };
    // If the service started after this program, nobody has reported the first preference.
    QObject::connect(qGuiApp, &QGuiApplication::applicationStateChanged, [ask](Qt::ApplicationState state) {
        if (state == Qt::ApplicationActive) ask();
    });
    constexpr int patienceMilliseconds = 500; // a Qt theme that follows the desktop on its own goes first
    auto* soon = new QTimer(qGuiApp);
    soon->setSingleShot(true);
    soon->setInterval(patienceMilliseconds);
    QObject::connect(soon, &QTimer::timeout, ask);
    QDBusConnection::sessionBus().connect(service, path, interface, "SettingChanged", soon, SLOT(start()));
    // At login, the service may start after this program. This request waits for it.
    if (!known) soon->start();
}

} // namespace lavena
