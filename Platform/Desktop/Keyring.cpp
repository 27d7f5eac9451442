#include "Platform/Desktop/Keyring.h"

#include "Platform/Desktop/SessionBus.h"

#include <libsecret/secret.h>

#include <algorithm>
#include <vector>

namespace platform {

namespace {

using desktop::Failure;
using desktop::Object;

/// How long the user has to answer if the keyring asks for its password.
constexpr double promptSeconds = 120;

/// The type of the secrets. It's the one that secret-tool and similar programs use, so that secrets stored by
/// hand are found as well.
const SecretSchema schema{
    "org.freedesktop.Secret.Generic",
    SECRET_SCHEMA_DONT_MATCH_NAME,
    {{"service", SECRET_SCHEMA_ATTRIBUTE_STRING}, {"account", SECRET_SCHEMA_ATTRIBUTE_STRING}},
    0, // this and the other fields are reserved
    nullptr,
    nullptr,
    nullptr,
    nullptr,
    nullptr,
    nullptr,
    nullptr};

using Attributes = std::unique_ptr<GHashTable, desktop::Release<g_hash_table_unref>>;
using Value = std::unique_ptr<SecretValue, desktop::Release<secret_value_unref>>;

[[noreturn]] void fail(const Failure& failure) {
    const GError* error = failure.get();
    const bool isUnavailable = !error || error->domain == G_DBUS_ERROR || error->domain == G_IO_ERROR;
    throw DesktopError(isUnavailable ? DesktopError::Case::unavailable : DesktopError::Case::refused,
                       "Keyring: " + failure.message());
}

/// One access to the keyring, in a session of its own. So the next access works even if the keyring has been
/// restarted.
class KeyringConnection {
public:
    explicit KeyringConnection(const Keyring::Name& name)
        : name_(name),
          connection_(loop_.sharedConnection()),
          attributes_(secret_attributes_build(&schema, "service", name.service.c_str(), "account",
                                              name.account.c_str(), nullptr)) {
        const auto result = wait(desktop::serviceTimeoutSeconds, [](auto... asyncArguments) {
            secret_service_open(SECRET_TYPE_SERVICE, nullptr, SECRET_SERVICE_OPEN_SESSION, asyncArguments...);
        });
        Failure failure;
        service_.reset(secret_service_open_finish(result.get(), failure.out()));
        if (!service_) fail(failure);
    }

    std::vector<Object<SecretItem>> search() {
        const auto result = wait(desktop::serviceTimeoutSeconds, [&](auto... asyncArguments) {
            secret_service_search(service_.get(), &schema, attributes_.get(), SECRET_SEARCH_ALL,
                                  asyncArguments...);
        });
        Failure failure;
        GList* list = secret_service_search_finish(service_.get(), result.get(), failure.out());
        std::vector<Object<SecretItem>> items;
        for (GList* entry = list; entry; entry = entry->next) items.emplace_back(SECRET_ITEM(entry->data));
        g_list_free(list);
        if (failure) fail(failure);
        return items;
    }

    /// Unlocks the items that are locked, asking the user if necessary.
    void unlock(const std::vector<Object<SecretItem>>& items) {
        GList* locked = nullptr;
        for (const auto& item : items)
            if (secret_item_get_locked(item.get())) locked = g_list_prepend(locked, item.get());
        if (!locked) return;
        const std::unique_ptr<GList, desktop::Release<g_list_free>> owner(locked);
        const auto result = wait(promptSeconds, [&](auto... asyncArguments) {
            secret_service_unlock(service_.get(), locked, asyncArguments...);
        });
        Failure failure;
        const int unlocked =
            secret_service_unlock_finish(service_.get(), result.get(), nullptr, failure.out());
        if (failure) fail(failure);
        if (unlocked == 0) throw DesktopError(DesktopError::Case::locked, "Keyring: it was not unlocked");
    }

    std::string read(SecretItem* item) {
        const auto result = wait(desktop::serviceTimeoutSeconds, [&](auto... asyncArguments) {
            secret_item_load_secret(item, asyncArguments...);
        });
        Failure failure;
        if (!secret_item_load_secret_finish(item, result.get(), failure.out())) fail(failure);
        const Value value(secret_item_get_secret(item));
        if (!value) throw DesktopError(DesktopError::Case::refused, "Keyring: it returned no secret");
        gsize length = 0;
        const char* text = secret_value_get(value.get(), &length);
        return {text, length};
    }

    void remove(SecretItem* item) {
        const auto result =
            wait(promptSeconds, [&](auto... asyncArguments) { secret_item_delete(item, asyncArguments...); });
        Failure failure;
        if (!secret_item_delete_finish(item, result.get(), failure.out())) fail(failure);
    }

    void store(std::string_view secret) {
        const Value value(secret_value_new(secret.data(), gssize(secret.size()), "text/plain"));
        const auto result = wait(storeTimeoutSeconds(), [&](auto... asyncArguments) {
            secret_service_store(service_.get(), &schema, attributes_.get(), SECRET_COLLECTION_DEFAULT,
                                 name_.service.c_str(), value.get(), asyncArguments...);
        });
        Failure failure;
        if (!secret_service_store_finish(service_.get(), result.get(), failure.out())) fail(failure);
    }

private:
    /// Waits for an answer from the keyring. Throws if the bus has closed meanwhile, as a missing answer can
    /// look like a real one: "not found", or "stored".
    Object<GAsyncResult> wait(double limitSeconds, const desktop::GioLoop::Start& start) {
        auto result = loop_.wait(limitSeconds, start);
        if (g_dbus_connection_is_closed(connection_.get()))
            throw DesktopError(DesktopError::Case::unavailable,
                               "Keyring: the connection to the session bus was lost");
        return result;
    }

    /// Returns how long storing may take. If the default collection is locked or doesn't exist yet, the user
    /// is asked for a password, so allow more time.
    double storeTimeoutSeconds() {
        const auto result = wait(desktop::serviceTimeoutSeconds, [&](auto... asyncArguments) {
            secret_collection_for_alias(service_.get(), SECRET_COLLECTION_DEFAULT, SECRET_COLLECTION_NONE,
                                        asyncArguments...);
        });
        Failure failure;
        const Object<SecretCollection> collection(
            secret_collection_for_alias_finish(result.get(), failure.out()));
        if (failure) fail(failure);
        return collection && !secret_collection_get_locked(collection.get()) ? desktop::serviceTimeoutSeconds
                                                                             : promptSeconds;
    }

    const Keyring::Name& name_;
    desktop::GioLoop loop_;
    Object<GDBusConnection> connection_;
    Attributes attributes_;
    Object<SecretService> service_;
};

} // namespace

std::optional<std::string> SessionKeyring::read(const Name& name) {
    KeyringConnection connection(name);
    auto items = connection.search();
    if (items.empty()) return std::nullopt;
    // Several keyrings may contain a secret with this name. Uses only the one that was changed last.
    const auto newest = std::ranges::max_element(
        items, {}, [](const auto& item) { return secret_item_get_modified(item.get()); });
    std::swap(items.front(), *newest);
    items.resize(1);
    connection.unlock(items);
    return connection.read(items.front().get());
}

bool SessionKeyring::has(const Name& name) { return !KeyringConnection(name).search().empty(); }

void SessionKeyring::store(const Name& name, std::string_view secret) {
    KeyringConnection(name).store(secret);
}

void SessionKeyring::remove(const Name& name) {
    KeyringConnection connection(name);
    const auto items = connection.search();
    connection.unlock(items);
    for (const auto& item : items) connection.remove(item.get());
    if (!connection.search().empty())
        throw DesktopError(DesktopError::Case::refused, "Keyring: the secret could not be removed");
}

} // namespace platform
