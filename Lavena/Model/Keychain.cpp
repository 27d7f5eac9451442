#include "Lavena/Model/Keychain.h"

#include "Platform/Desktop/Keyring.h"
#include "Platform/System/Environment.h"
#include "Platform/System/Log.h"
#include "Platform/Text/Utf8.h"
#include "Platform/Text/WhiteSpace.h"

namespace lavena {

namespace {

const platform::Keyring::Name name{"Lavena", "anthropic-api-key"};

} // namespace

Keychain::Keychain(std::shared_ptr<platform::Keyring> keyring) : keyring_(std::move(keyring)) {}

std::optional<std::string> Keychain::environmentKey() {
    auto key = platform::environment::get("ANTHROPIC_API_KEY");
    return key && !key->empty() ? key : std::nullopt;
}

bool Keychain::hasStoredAPIKey() const {
    if (environmentKey()) return true; // counts, too, because apiKey() returns it
    try {
        return keyring_->has(name);
    } catch (const platform::DesktopError&) {
        return false; // no keyring, so no stored key
    }
}

std::optional<std::string> Keychain::apiKey() const {
    if (auto key = environmentKey()) return key;
    auto key = keyring_->read(name);
    return key && platform::utf8::isValid(*key) ? key : std::nullopt;
}

bool Keychain::setAPIKey(std::string_view key) const {
    const auto trimmed = platform::text::trimmed(key, platform::text::Space::blanksAndBreaks);
    try {
        if (trimmed.empty())
            keyring_->remove(name);
        else
            keyring_->store(name, trimmed);
        return true;
    } catch (const platform::DesktopError& error) {
        // The log gets the reason, never the key.
        platform::log(platform::LogLevel::error, "local.lavena", "keychain",
                      std::string("Could not change the key in the keyring: ") + error.what());
        return false;
    }
}

} // namespace lavena
