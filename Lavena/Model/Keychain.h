#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace platform {
class Keyring;
}

namespace lavena {

/// The user's key for the Anthropic API. It is stored in the session's keyring and nowhere else. If the
/// environment variable ANTHROPIC_API_KEY is set, that key is used instead.
///
/// Call these functions in a task, because they may wait for the user to unlock the keyring. They throw
/// platform::CancellationError if the task is cancelled. Thread-safe.
class Keychain {
public:
    explicit Keychain(std::shared_ptr<platform::Keyring> keyring);

    /// Returns the key in ANTHROPIC_API_KEY, if any. Returns at once.
    static std::optional<std::string> environmentKey();

    /// Returns whether there is a key, in the keyring or in ANTHROPIC_API_KEY. Never asks the user to unlock
    /// the keyring.
    bool hasStoredAPIKey() const;
    /// Returns the key, if there is one. Throws platform::DesktopError if the keyring can't be read.
    std::optional<std::string> apiKey() const;
    /// Stores the key without surrounding white space, or removes the stored one if `key` is blank. Returns
    /// false if that fails; the keyring then still holds the old key.
    bool setAPIKey(std::string_view key) const;

private:
    std::shared_ptr<platform::Keyring> keyring_;
};

} // namespace lavena
