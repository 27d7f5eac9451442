#include "Tests/Support/PrivateSessionBus.h"

#include "Platform/System/Files.h"
#include "Tests/Support/Environment.h"
#include "Tests/Support/Server.h"

namespace test {

namespace {

bool answers(const std::string& service) {
    return platform::run({.program = "/usr/bin/dbus-send",
                          .arguments = {"--session", "--print-reply", "--dest=" + service, "/",
                                        "org.freedesktop.DBus.Peer.Ping"}},
                         "", 30)
               .exit.code == 0;
}

} // namespace

struct PrivateSessionBus::State {
    platform::TemporaryFolder folder{"bus"};
    ScopedEnvironment address{"DBUS_SESSION_BUS_ADDRESS", "unix:path=" + (folder / "bus").string()};
    std::unique_ptr<platform::ChildProcess> bus, keyring;
};

PrivateSessionBus::PrivateSessionBus() : state_(std::make_unique<State>()) {
    const auto& folder = state_->folder;
    platform::files::write(
        folder / "configuration",
        "<busconfig><listen>unix:path=" + (folder / "bus").string() +
            "</listen><auth>EXTERNAL</auth><policy context=\"default\">"
            "<allow send_destination=\"*\"/><allow receive_sender=\"*\"/><allow own=\"*\"/>"
            "</policy></busconfig>");
    state_->bus = startHelper(
        {"dbus-daemon", "--nofork", "--nopidfile", "--config-file=" + (folder / "configuration").string()},
        folder.path());
    waitUntil("the private session bus", [] { return answers("org.freedesktop.DBus"); });
}

PrivateSessionBus::~PrivateSessionBus() = default;

void PrivateSessionBus::startKeyring() {
    state_->keyring =
        startHelper({"gnome-keyring-daemon", "--foreground", "--unlock", "--components=secrets"},
                    state_->folder.path(), "password");
    waitUntil("the keyring", [] { return answers("org.freedesktop.secrets"); });
}

void PrivateSessionBus::stopKeyring() { state_->keyring.reset(); }

void PrivateSessionBus::crash() {
    state_->bus->kill();
    state_->bus->wait();
}

} // namespace test
