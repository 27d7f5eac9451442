#pragma once

#include "Platform/System/Files.h"
#include "Tests/Support/Server.h"

#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusReply>
#include <QDBusVariant>

#include <algorithm>
#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace test {

/// Reads and operates the windows of other programs like a blind user's screen reader: by names and texts,
/// whatever the windows look like. Needs a session bus, and must be created before the programs start.
class ScreenReader {
public:
    ScreenReader() {
        const auto session =
            QDBusConnection::connectToBus(qEnvironmentVariable("DBUS_SESSION_BUS_ADDRESS"), "session");
        waitUntil("the accessibility bus", [&] {
            const QDBusReply<QString> address =
                call(session, {"org.a11y.Bus", "/org/a11y/bus"}, "org.a11y.Bus", "GetAddress");
            if (address.isValid()) bus_ = QDBusConnection::connectToBus(address.value(), "reader");
            return bus_.isConnected();
        });
        QDBusConnection::disconnectFromBus("session");
    }
    ~ScreenReader() {
        QDBusConnection::disconnectFromBus("reader");
        launcher_->terminate(); // killed, it would leave its bus behind
        launcher_->wait();
    }

    /// Returns all visible names and texts, line by line.
    std::string text() const {
        std::string all;
        visit(root, [&](const Element& element) {
            all += name(element) + "\n" + textOf(element) + "\n";
            return false;
        });
        return all;
    }
    /// Presses the element with this name. Returns false if there is none.
    bool press(const std::string& name) const { return act(name, "Action", "DoAction", {/*index=*/0}); }
    /// Replaces the text of the field with this name. Returns false if there is none.
    bool type(const std::string& name, const std::string& text) const {
        return act(name, "EditableText", "SetTextContents", {QString::fromStdString(text)});
    }

private:
    struct Element {
        QString service, path;
    };
    static inline const Element root{"org.a11y.atspi.Registry", "/org/a11y/atspi/accessible/root"};

    static QDBusMessage call(const QDBusConnection& bus, const Element& element, const QString& interface,
                             const QString& method, const QVariantList& values = {}) {
        auto message = QDBusMessage::createMethodCall(element.service, element.path, interface, method);
        message.setArguments(values);
        return bus.call(message);
    }
    QDBusMessage ask(const Element& element, const QString& interface, const QString& method,
                     const QVariantList& values = {}) const {
        return call(bus_, element, "org.a11y.atspi." + interface, method, values);
    }

    /// Visits the visible elements until `see` returns true.
    bool visit(const Element& element, const std::function<bool(const Element&)>& see) const {
        if (isHidden(element)) return false;
        if (see(element)) return true;
        return std::ranges::any_of(children(element),
                                   [&](const Element& child) { return visit(child, see); });
    }
    std::vector<Element> children(const Element& element) const {
        std::vector<Element> children;
        const auto reply = ask(element, "Accessible", "GetChildren");
        if (reply.arguments().isEmpty()) return children;
        const auto list = reply.arguments()[0].value<QDBusArgument>();
        list.beginArray();
        while (!list.atEnd()) {
            QString service;
            QDBusObjectPath path;
            list.beginStructure();
            list >> service >> path;
            list.endStructure();
            children.push_back({service, path.path()});
        }
        list.endArray();
        return children;
    }
    bool isHidden(const Element& element) const {
        const QDBusReply<QList<uint>> states = ask(element, "Accessible", "GetState");
        constexpr uint showing = 1 << 25;
        // A program as a whole has no states.
        return states.isValid() && states.value()[0] != 0 && !(states.value()[0] & showing);
    }
    std::string name(const Element& element) const {
        const QDBusReply<QVariant> name = call(bus_, element, "org.freedesktop.DBus.Properties", "Get",
                                               {"org.a11y.atspi.Accessible", "Name"});
        return name.value().toString().toStdString();
    }
    std::string textOf(const Element& element) const {
        const QDBusReply<QString> text = ask(element, "Text", "GetText", {/*start=*/0, /*end=*/-1});
        return text.value().toStdString();
    }
    bool act(const std::string& name, const QString& interface, const QString& method,
             const QVariantList& values) const {
        return visit(root, [&](const Element& element) {
            if (this->name(element) != name) return false;
            const QDBusReply<bool> isDone = ask(element, interface, method, values);
            return isDone.isValid() && isDone.value();
        });
    }

    const platform::TemporaryFolder folder_{"reader"};
    const std::unique_ptr<platform::ChildProcess> launcher_ =
        startHelper({"/usr/libexec/at-spi-bus-launcher", "--launch-immediately"}, folder_.path());
    QDBusConnection bus_{""};
};

} // namespace test
