#pragma once

#include "Platform/Desktop/SessionBus.h"

#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <string_view>

namespace test {

/// A service on the session bus with scripted answers.
class BusService {
public:
    /// Returns the values of a reply. Null sends no reply, so that the caller keeps waiting.
    using Answer = std::function<GVariant*(std::string_view method, GVariant* arguments)>;

    BusService(const std::string& name, std::string path, Answer answer)
        : name_(name),
          path_(std::move(path)),
          answer_(std::move(answer)),
          connection_(g_dbus_connection_new_for_address_sync(
              platform::desktop::busAddress().c_str(),
              GDBusConnectionFlags(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                   G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION),
              nullptr, nullptr, nullptr)) {
        filter_ = g_dbus_connection_add_filter(
            connection_.get(),
            [](GDBusConnection*, GDBusMessage* message, gboolean isIncoming, gpointer self) {
                return static_cast<BusService*>(self)->filter(message, isIncoming);
            },
            this, nullptr);
        const platform::desktop::Variant reply(g_dbus_connection_call_sync(
            connection_.get(), "org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus",
            "RequestName", g_variant_new("(su)", name.c_str(), 0), nullptr, G_DBUS_CALL_FLAGS_NONE, -1,
            nullptr, nullptr));
        EXPECT_TRUE(reply);
    }
    BusService(const BusService&) = delete;
    ~BusService() {
        g_dbus_connection_remove_filter(connection_.get(), filter_);
        g_dbus_connection_close_sync(connection_.get(), nullptr, nullptr);
    }

    /// Whether the call that is being answered allows the bus to start the service if it isn't running.
    bool callMayStartService = false;

    /// Emits a signal. The interface is named like the service, unless given.
    void emitSignal(const char* signal, GVariant* values, const char* interface = nullptr) {
        g_dbus_connection_emit_signal(connection_.get(), nullptr, path_.c_str(),
                                      interface ? interface : name_.c_str(), signal, values, nullptr);
    }

private:
    GDBusMessage* filter(GDBusMessage* message, bool isIncoming) {
        if (!isIncoming || g_dbus_message_get_message_type(message) != G_DBUS_MESSAGE_TYPE_METHOD_CALL ||
            path_ != g_dbus_message_get_path(message))
            return message;
        callMayStartService = !(g_dbus_message_get_flags(message) & G_DBUS_MESSAGE_FLAGS_NO_AUTO_START);
        if (GVariant* values =
                answer_(g_dbus_message_get_member(message), g_dbus_message_get_body(message))) {
            const platform::desktop::Object<GDBusMessage> reply(g_dbus_message_new_method_reply(message));
            g_dbus_message_set_body(reply.get(), values);
            g_dbus_connection_send_message(connection_.get(), reply.get(), G_DBUS_SEND_MESSAGE_FLAGS_NONE,
                                           nullptr, nullptr);
        }
        g_object_unref(message);
        return nullptr;
    }

    const std::string name_, path_;
    const Answer answer_;
    const platform::desktop::Object<GDBusConnection> connection_;
    guint filter_ = 0;
};

} // namespace test
