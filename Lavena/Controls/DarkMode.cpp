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

/// Returns the request for the user's preference. It goes to the desktop's settings service over D-Bus.
QDBusMessage question() {
    auto question = QDBusMessage::createMethodCall(service, path, interface, "Read");
    question << "org.freedesktop.appearance"
             << "color-scheme";
    return question;
}

/// Returns whether the user wants dark windows, or nothing if the answer doesn't say.
std::optional<bool> parseReply(const QDBusMessage& answer) {
    if (answer.type() != QDBusMessage::ReplyMessage || answer.arguments().isEmpty()) return std::nullopt;
    // The answer is a variant within a variant.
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
    // Only the first request may start the service if it isn't running. A later one may come at logout, when
    // the service has already ended. If that started it again, the service would hang until long after the
    // next login.
    const auto ask = [onChange = std::move(onChange), known = std::make_shared<std::optional<bool>>(known),
                      mayStart = std::make_shared<bool>(!known)] {
        QDBusMessage next = question();
        next.setAutoStartService(std::exchange(*mayStart, false));
        auto* answer = new QDBusPendingCallWatcher(QDBusConnection::sessionBus().asyncCall(next), qGuiApp);
        QObject::connect(answer, &QDBusPendingCallWatcher::finished, [answer, onChange, known] {
            answer->deleteLater();
            if (answer->isError()) return;
            const auto wanted = parseReply(answer->reply());
            // GNOME doesn't say "light" when the user wants light windows again, but takes "dark" back. So no
            // preference means light.
            if (std::exchange(*known, wanted) != wanted) onChange(wanted.value_or(false));
        });
    };
    // Also ask whenever the window becomes active. If the service has started later than this program, it
    // hasn't reported the user's preference.
    QObject::connect(qGuiApp, &QGuiApplication::applicationStateChanged, [ask](Qt::ApplicationState state) {
        if (state == Qt::ApplicationActive) ask();
    });
    constexpr int delayMilliseconds = 500; // some Qt themes follow the desktop on their own and go first
    auto* timer = new QTimer(qGuiApp);
    timer->setSingleShot(true);
    timer->setInterval(delayMilliseconds);
    QObject::connect(timer, &QTimer::timeout, ask);
    QDBusConnection::sessionBus().connect(service, path, interface, "SettingChanged", timer, SLOT(start()));
    // If the preference isn't known yet, ask once after the same delay. At login, the service may still be
    // starting, and this request waits for it.
    if (!known) timer->start();
}

} // namespace lavena
