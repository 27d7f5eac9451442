#include "Lavena/Controls/DarkMode.h"

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>
#include <QDBusVariant>
#include <QGuiApplication>

#include <memory>
#include <utility>

namespace lavena {

namespace {

QDBusMessage question() {
    auto question =
        QDBusMessage::createMethodCall("org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop",
                                       "org.freedesktop.portal.Settings", "Read");
    question << "org.freedesktop.appearance"
             << "color-scheme";
    return question;
}

std::optional<bool> meaning(const QDBusMessage& answer) {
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
    return meaning(QDBusConnection::sessionBus().call(question(), QDBus::Block, limitMilliseconds));
}

void DarkMode::watch(std::optional<bool> known, std::function<void(bool)> tell) {
    QObject::connect(qGuiApp, &QGuiApplication::applicationStateChanged,
                     [tell = std::move(tell),
                      known = std::make_shared<std::optional<bool>>(known)](Qt::ApplicationState state) {
                         if (state != Qt::ApplicationActive) return;
                         auto* answer = new QDBusPendingCallWatcher(
                             QDBusConnection::sessionBus().asyncCall(question()), qGuiApp);
                         QObject::connect(answer, &QDBusPendingCallWatcher::finished, [answer, tell, known] {
                             answer->deleteLater();
                             if (answer->isError()) return;
                             const auto wanted = meaning(answer->reply());
                             // GNOME takes its wish back where the user wants light windows again.
                             if (std::exchange(*known, wanted) != wanted) tell(wanted.value_or(false));
                         });
                     });
}

} // namespace lavena
