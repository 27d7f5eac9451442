#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace platform {
class Keyring;
}

namespace lavena {

/// The user's key for the Anthropic API: the variable ANTHROPIC_API_KEY, else what the session's keyring
/// holds. It lies nowhere else. Calls may wait for the user to unlock the keyring: make them in a task. Any
/// thread; a cancelled task gets platform::CancellationError.
class Keychain {
public:
    explicit Keychain(std::shared_ptr<platform::Keyring> keyring);

    /// Wins over the keyring. Returns at once.
    static std::optional<std::string> environmentKey();

    /// Never asks the user for anything.
    bool hasStoredAPIKey() const;
    /// Throws platform::DesktopError when the keyring doesn't give what it may have.
    std::optional<std::string> apiKey() const;
    /// Stores the key without white space around it, or removes it when nothing is left. False when the
    /// keyring doesn't hold what it should: after a failed change it still holds the old key.
    bool setAPIKey(std::string_view key) const;

private:
    std::shared_ptr<platform::Keyring> keyring_;
};

} // namespace lavena
