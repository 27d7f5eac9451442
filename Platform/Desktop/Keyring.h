#pragma once

#include "Platform/Desktop/DesktopError.h"

#include <optional>
#include <string>
#include <string_view>

namespace platform {

/// Secrets of the user. Every call waits for the keyring: some milliseconds, some seconds when it hangs, and
/// as long as the user takes (two minutes at most) when it must be unlocked first. So call it in a task; a
/// cancelled one gets CancellationError. Any thread. Everything throws DesktopError.
class Keyring {
public:
    struct Name {
        std::string service, account;
        bool operator==(const Name&) const = default;
    };

    virtual ~Keyring() = default;

    /// Nothing when there is none.
    virtual std::optional<std::string> read(const Name& name) = 0;
    /// Never asks the user to unlock anything.
    virtual bool has(const Name& name) = 0;
    /// Takes the old secret's place in one step: a failure leaves that as it was.
    virtual void store(const Name& name, std::string_view secret) = 0;
    /// None is left when this returns, also if there was none.
    virtual void remove(const Name& name) = 0;
};

/// The keyring of the user's session: GNOME's, KDE's, or any other that speaks the Secret Service protocol.
class SessionKeyring : public Keyring {
public:
    std::optional<std::string> read(const Name& name) override;
    bool has(const Name& name) override;
    void store(const Name& name, std::string_view secret) override;
    void remove(const Name& name) override;
};

} // namespace platform
