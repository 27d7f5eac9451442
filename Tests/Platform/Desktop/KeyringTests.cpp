#include "Platform/Desktop/Keyring.h"

#include "Platform/Tasks/Task.h"
#include "Tests/Platform/Desktop/BusService.h"
#include "Tests/Support/Environment.h"
#include "Tests/Support/PrivateSessionBus.h"

#include <gmock/gmock.h>

using platform::DesktopError;
using platform::Keyring;
using platform::SessionKeyring;

namespace {

const Keyring::Name name{"Lavena", "anthropic-api-key"};
const Keyring::Name neighbour{"Lavena", "other"};

template<class Function>
DesktopError failureOf(Function function) {
    try {
        function();
    } catch (const DesktopError& error) {
        return error;
    }
    throw std::runtime_error("It worked.");
}

TEST(Keyring, StoresOneSecretPerName) {
    test::PrivateSessionBus bus;
    bus.startKeyring();
    SessionKeyring keyring;
    keyring.remove(name);
    EXPECT_EQ(keyring.read(name), std::nullopt);

    const std::string secret = "sk-ąę \"'%s\n\\";
    keyring.store(neighbour, "kept");
    keyring.store(name, "old");
    keyring.store(name, secret);
    EXPECT_TRUE(keyring.has(name));
    EXPECT_EQ(keyring.read(name), secret);

    keyring.remove(name);
    EXPECT_FALSE(keyring.has(name)) << "the old secret is still there";
    EXPECT_EQ(keyring.read(neighbour), "kept");
}

/// Reading and removing try to unlock the secret first. Here, the keyring can't ask the user for the
/// password, so it stays locked.
TEST(Keyring, RefusesChangesWhileLocked) {
    test::PrivateSessionBus bus;
    bus.startKeyring();
    SessionKeyring keyring;
    keyring.store(name, "old");
    {
        platform::desktop::GioLoop loop;
        const auto connection = loop.sharedConnection();
        const char* collections[] = {"/org/freedesktop/secrets/collection/login"};
        const platform::desktop::Variant reply(
            g_dbus_connection_call_sync(connection.get(), "org.freedesktop.secrets",
                                        "/org/freedesktop/secrets", "org.freedesktop.Secret.Service", "Lock",
                                        g_variant_new("(@ao)", g_variant_new_objv(collections, 1)), nullptr,
                                        G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr));
        ASSERT_TRUE(reply);
    }
    EXPECT_TRUE(keyring.has(name));
    EXPECT_EQ(failureOf([&] { keyring.read(name); }).kind, DesktopError::Case::locked);
    // store() leaves the unlocking to the keyring, which refuses the new secret.
    EXPECT_EQ(failureOf([&] { keyring.store(name, "new"); }).kind, DesktopError::Case::refused);
    EXPECT_EQ(failureOf([&] { keyring.remove(name); }).kind, DesktopError::Case::locked);

    bus.stopKeyring();
    bus.startKeyring();
    EXPECT_EQ(keyring.read(name), "old");
}

TEST(Keyring, ReportsAMissingKeyring) {
    SessionKeyring keyring;
    const auto expectNone = [&] {
        EXPECT_EQ(failureOf([&] { keyring.has(name); }).kind, DesktopError::Case::unavailable);
        EXPECT_EQ(failureOf([&] { keyring.store(name, "x"); }).kind, DesktopError::Case::unavailable);
    };
    {
        const test::ScopedEnvironment noBus("DBUS_SESSION_BUS_ADDRESS", std::nullopt);
        const test::ScopedEnvironment noFolder("XDG_RUNTIME_DIR", std::nullopt);
        expectNone();
    }
    {
        test::PrivateSessionBus bus;
        expectNone();
        bus.startKeyring();
        EXPECT_FALSE(keyring.has(name));
        bus.crash();
        expectNone();
    }
    test::PrivateSessionBus next;
    next.startKeyring();
    keyring.store(name, "x");
    EXPECT_EQ(keyring.read(name), "x");
}

/// A keyring that hangs delays its callers only for a while, and a cancelled task not at all.
TEST(Keyring, TimesOutIfItHangs) {
    test::PrivateSessionBus bus;
    test::BusService silent("org.freedesktop.secrets", "/org/freedesktop/secrets",
                            [](auto...) { return nullptr; });
    const platform::Task<> waiting([] { SessionKeyring().read(name); });
    const platform::Task<> cancelled([] { SessionKeyring().read(name); });
    EXPECT_FALSE(cancelled.waitFor(0.2));
    cancelled.cancel();
    EXPECT_THROW(cancelled.value(), platform::CancellationError);
    EXPECT_FALSE(waiting.isFinished());
    EXPECT_EQ(failureOf([&] { waiting.value(); }).kind, DesktopError::Case::unavailable);

    const platform::Task<> interrupted([] { SessionKeyring().read(name); });
    EXPECT_FALSE(interrupted.waitFor(0.2));
    bus.crash(); // must not end this process as well
    EXPECT_EQ(failureOf([&] { interrupted.value(); }).kind, DesktopError::Case::unavailable);
}

} // namespace
