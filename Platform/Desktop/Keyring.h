#pragma once

#include "Platform/Desktop/DesktopError.h"

#include <optional>
#include <string>
#include <string_view>

namespace platform {

/// The user's secrets. Every call blocks: for some milliseconds, for some seconds if the keyring hangs, and
/// for up to two minutes if the user has to unlock it first. So call it in a task; cancelling that results in
/// CancellationError. All methods throw DesktopError. Thread-safe.
class Keyring {
public:
    struct Name {
        std::string service, account;
        bool operator==(const Name&) const = default;
    };

    virtual ~Keyring() = default;

    /// Returns nullopt if there is no such secret.
    virtual std::optional<std::string> read(const Name& name) = 0;
    /// Never asks the user to unlock anything.
    virtual bool has(const Name& name) = 0;
    /// Replaces the old secret atomically: if this fails, the old one stays.
    virtual void store(const Name& name, std::string_view secret) = 0;
    /// Removes all such secrets. No-op if there are none.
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
