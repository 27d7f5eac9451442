#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace platform {
class Keyring;
}

namespace lavena {

/// The user's key for the Anthropic API: from the variable ANTHROPIC_API_KEY, otherwise from the session's
/// keyring. It is stored nowhere else. Calls may wait for the user to unlock the keyring, so make them in a
/// task. Thread-safe; a cancelled task gets platform::CancellationError.
class Keychain {
public:
    explicit Keychain(std::shared_ptr<platform::Keyring> keyring);

    /// Takes precedence over the keyring. Returns at once.
    static std::optional<std::string> environmentKey();

    /// Never asks the user for anything.
    bool hasStoredAPIKey() const;
    /// Throws platform::DesktopError if the keyring can't be read.
    std::optional<std::string> apiKey() const;
    /// Stores the key without surrounding white space, or removes the stored one if nothing is left. Returns
    /// false if that fails; the keyring then still holds the old key.
    bool setAPIKey(std::string_view key) const;

private:
    std::shared_ptr<platform::Keyring> keyring_;
};

} // namespace lavena
