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

/// Returns the D-Bus message that asks the desktop's settings service whether the user wants dark windows.
QDBusMessage makeRequest() {
    auto request = QDBusMessage::createMethodCall(service, path, interface, "Read");
    request << "org.freedesktop.appearance"
            << "color-scheme";
    return request;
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
    return parseReply(QDBusConnection::sessionBus().call(makeRequest(), QDBus::Block, limitMilliseconds));
}

void DarkMode::watch(std::optional<bool> preference, std::function<void(bool wantsDark)> onChange) {
    // If the preference isn't known yet, the next request may start the service. Later ones may not: they may
    // come at logout, when the service has already ended. If it were started again then, it would hang until
    // long after the next login.
    const auto mayStartService = std::make_shared<bool>(!preference);
    const auto lastPreference = std::make_shared<std::optional<bool>>(preference);
    const auto ask = [onChange = std::move(onChange), lastPreference, mayStartService] {
        QDBusMessage request = makeRequest();
        request.setAutoStartService(std::exchange(*mayStartService, false));
        auto* answer = new QDBusPendingCallWatcher(QDBusConnection::sessionBus().asyncCall(request), qGuiApp);
        QObject::connect(answer, &QDBusPendingCallWatcher::finished, [answer, onChange, lastPreference] {
            answer->deleteLater();
            if (answer->isError()) return;
            const auto wanted = parseReply(answer->reply());
            // When the user returns to light windows, GNOME reports no preference instead of one for light.
            const bool wantsDark = wanted.value_or(false);
            if (std::exchange(*lastPreference, wanted) != wanted) onChange(wantsDark);
        });
    };
    // Also ask whenever the window becomes active. If the service has started later than this program, it
    // hasn't reported the user's preference.
    QObject::connect(qGuiApp, &QGuiApplication::applicationStateChanged, [ask](Qt::ApplicationState state) {
        if (state == Qt::ApplicationActive) ask();
    });
    // Some Qt themes take over the desktop's new colours themselves. After this delay, they have done so.
    constexpr int delayMilliseconds = 500;
    auto* timer = new QTimer(qGuiApp);
    timer->setSingleShot(true);
    timer->setInterval(delayMilliseconds);
    QObject::connect(timer, &QTimer::timeout, ask);
    QDBusConnection::sessionBus().connect(service, path, interface, "SettingChanged", timer, SLOT(start()));
    // If the preference isn't known yet, ask once after the same delay. At login, the service may still be
    // starting; D-Bus then keeps the request until the service is ready.
    if (!preference) timer->start();
}

} // namespace lavena
