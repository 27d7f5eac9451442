#pragma once

#include "Platform/Desktop/Autostart.h"
#include "Platform/Desktop/Keyring.h"
#include "Platform/Desktop/Notifications.h"
#include "Platform/Desktop/Opener.h"

#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

/// Fake desktop services that do as they are told and record what they were asked for. A service whose
/// `failure` is set throws that instead. They are thread-safe, but `failure` may only be changed while no
/// other thread uses the service.
namespace test {

class Keyring : public platform::Keyring {
public:
    std::optional<platform::DesktopError> failure;

    std::optional<std::string> read(const Name& name) override {
        throwFailure();
        std::lock_guard lock(mutex_);
        const auto found = secrets_.find(key(name));
        return found == secrets_.end() ? std::nullopt : std::optional(found->second);
    }
    bool has(const Name& name) override { return read(name).has_value(); }
    void store(const Name& name, std::string_view secret) override {
        throwFailure();
        std::lock_guard lock(mutex_);
        secrets_[key(name)] = secret;
    }
    void remove(const Name& name) override {
        throwFailure();
        std::lock_guard lock(mutex_);
        secrets_.erase(key(name));
    }

private:
    void throwFailure() const {
        if (failure) throw *failure;
    }
    static std::pair<std::string, std::string> key(const Name& name) { return {name.service, name.account}; }

    std::mutex mutex_;
    std::map<std::pair<std::string, std::string>, std::string> secrets_;
};

class Notifications : public platform::Notifications {
public:
    void post(platform::Notification notification) override {
        std::lock_guard lock(mutex_);
        posted_.push_back(std::move(notification));
    }
    void setClickHandler(ClickHandler handler) override {
        std::lock_guard lock(mutex_);
        handler_ = std::move(handler);
    }

    std::vector<platform::Notification> posted() const {
        std::lock_guard lock(mutex_);
        return posted_;
    }
    void click(const platform::Notification& notification, const std::string& activationToken = "") {
        ClickHandler handler;
        {
            std::lock_guard lock(mutex_);
            handler = handler_;
        }
        if (handler) handler(notification.target, activationToken);
    }

private:
    mutable std::mutex mutex_;
    std::vector<platform::Notification> posted_;
    ClickHandler handler_;
};

/// Unlike the other services here, not thread-safe at all.
class Autostart : public platform::Autostart {
public:
    bool installed = true, on = false;
    std::optional<platform::DesktopError> failure;

    bool isProgramInstalled() const override { return installed; }
    bool isOn() const override { return on; }
    void set(bool value) override {
        if (failure) throw *failure;
        on = value;
    }
};

class Opener : public platform::Opener {
public:
    std::optional<platform::DesktopError> failure;

    void open(const platform::Path& path) override { note("open " + path.string()); }
    void openLink(std::string_view url) override { note("open " + std::string(url)); }
    void show(const platform::Path& path) override { note("show " + path.string()); }

    std::vector<std::string> requests() const { ///< as in "show /a/b.md"
        std::lock_guard lock(mutex_);
        return requests_;
    }

private:
    void note(std::string request) {
        if (failure) throw *failure;
        std::lock_guard lock(mutex_);
        requests_.push_back(std::move(request));
    }

    mutable std::mutex mutex_;
    std::vector<std::string> requests_;
};

} // namespace test
