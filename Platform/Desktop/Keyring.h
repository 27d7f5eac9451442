#pragma once

#include "Platform/Desktop/DesktopError.h"

#include <optional>
#include <string>
#include <string_view>

namespace platform {

/// A safe place for the user's secrets, such as passwords. Calls block: usually for milliseconds, but for
/// minutes if the user has to unlock the keyring first. So make them in a task. They throw DesktopError, or
/// CancellationError if the task is cancelled. Thread-safe.
class Keyring {
public:
    struct Name {
        std::string service, account;
        bool operator==(const Name&) const = default;
    };

    virtual ~Keyring() = default;

    /// Returns nullopt if there is no such secret.
    virtual std::optional<std::string> read(const Name& name) = 0;
    /// Returns whether there is such a secret. Never asks the user to unlock anything.
    virtual bool has(const Name& name) = 0;
    /// Stores the secret in place of an older one, if any. If this fails, the older one stays.
    virtual void store(const Name& name, std::string_view secret) = 0;
    /// Removes all secrets with this name, if any.
    virtual void remove(const Name& name) = 0;
};

/// The keyring of the user's desktop: GNOME's, KDE's, or any other that supports the Secret Service protocol.
class SessionKeyring : public Keyring {
public:
    std::optional<std::string> read(const Name& name) override;
    bool has(const Name& name) override;
    void store(const Name& name, std::string_view secret) override;
    void remove(const Name& name) override;
};

} // namespace platform
