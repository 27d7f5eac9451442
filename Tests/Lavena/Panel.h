#pragma once

#include <QCoreApplication>
#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusReply>
#include <QDBusVariant>
#include <QDBusVirtualObject>

#include <functional>
#include <map>
#include <stdexcept>
#include <string>

namespace test {

/// A desktop panel on the session bus with room for one tray icon. It answers on this process's event loop,
/// which must be running.
class Panel : QDBusVirtualObject {
public:
    Panel() {
        if (!bus_.registerVirtualObject("/StatusNotifierWatcher", this) || !bus_.registerService(watcher))
            throw std::runtime_error("No session bus, or there is a panel already");
    }
    ~Panel() override { QDBusConnection::disconnectFromBus(bus_.name()); }

    /// Whether a program has put its icon here. Also asks for the picture, as a real panel has to draw it.
    bool hasIcon() { return !item_.isEmpty() && property("IconPixmap").isValid(); }
    /// Forgets the icon, to wait for the next one.
    void clear() { item_.clear(); }

    std::string toolTip() {
        const auto toolTip = property("ToolTip").value<QDBusArgument>();
        QString icon, title, text;
        toolTip.beginStructure();
        toolTip >> icon;
        toolTip.beginArray(); // pictures
        while (!toolTip.atEnd()) toolTip.asVariant();
        toolTip.endArray();
        toolTip >> title >> text;
        toolTip.endStructure();
        return title.toStdString();
    }

    /// Returns the titles in the icon's menu that can be chosen, with their identifiers.
    std::map<std::string, int> menu() {
        auto reply = ask("/MenuBar", "com.canonical.dbusmenu", "GetLayout",
                         {/*parent=*/0, /*levels=*/-1, /*properties=*/QStringList()});
        std::map<std::string, int> entries;
        if (reply.arguments().size() < 2) return entries;
        const auto root = reply.arguments()[1].value<QDBusArgument>();
        read(root, entries);
        return entries;
    }
    void choose(const std::string& title) {
        ask("/MenuBar", "com.canonical.dbusmenu", "Event",
            {menu().at(title), "clicked", /*data=*/QVariant::fromValue(QDBusVariant("")), /*time=*/0u});
    }

private:
    static constexpr const char* watcher = "org.kde.StatusNotifierWatcher";

    QString introspect(const QString&) const override {
        return R"(<interface name="org.kde.StatusNotifierWatcher">
            <property name="IsStatusNotifierHostRegistered" type="b" access="read"/>
            <method name="RegisterStatusNotifierItem"><arg type="s" direction="in"/></method></interface>)";
    }
    bool handleMessage(const QDBusMessage& message, const QDBusConnection& connection) override {
        if (message.member() == "RegisterStatusNotifierItem") {
            item_ = message.service();
            return connection.send(message.createReply());
        }
        if (message.member() == "Get") { // the only property: yes, there is a panel
            return connection.send(message.createReply(QVariant::fromValue(QDBusVariant(true))));
        }
        return false;
    }

    QDBusMessage ask(const char* path, const char* interface, const char* method,
                     const QVariantList& values) {
        auto message = QDBusMessage::createMethodCall(item_, path, interface, method);
        message.setArguments(values);
        return bus_.call(message);
    }
    QVariant property(const char* name) {
        const QDBusReply<QVariant> value = ask("/StatusNotifierItem", "org.freedesktop.DBus.Properties",
                                               "Get", {"org.kde.StatusNotifierItem", name});
        return value.value();
    }
    static void read(const QDBusArgument& entry, std::map<std::string, int>& entries) {
        int id;
        QVariantMap properties;
        entry.beginStructure();
        entry >> id >> properties;
        if (properties.value("enabled", true).toBool() && properties.value("visible", true).toBool())
            entries[properties["label"].toString().remove('_').toStdString()] = id;
        entry.beginArray();
        while (!entry.atEnd()) {
            QDBusVariant child;
            entry >> child;
            read(child.variant().value<QDBusArgument>(), entries);
        }
        entry.endArray();
        entry.endStructure();
    }

    QDBusConnection bus_ =
        QDBusConnection::connectToBus(qEnvironmentVariable("DBUS_SESSION_BUS_ADDRESS"), "panel");
    QString item_;
};

} // namespace test
