#pragma once

#include "Platform/System/Environment.h"

#include <optional>
#include <string>

namespace test {

/// Sets a variable of the process environment, or removes it, until this object is destroyed.
class ScopedEnvironment {
public:
    ScopedEnvironment(std::string name, std::optional<std::string> value)
        : name_(std::move(name)), previous_(platform::environment::get(name_)) {
        platform::environment::set(name_, value);
    }
    ScopedEnvironment(const ScopedEnvironment&) = delete;
    ~ScopedEnvironment() { platform::environment::set(name_, previous_); }

private:
    std::string name_;
    std::optional<std::string> previous_;
};

/// "Europe/Warsaw", or a rule like "CET-1CEST,M3.5.0,M10.5.0/3".
class ScopedTimeZone : ScopedEnvironment {
public:
    explicit ScopedTimeZone(std::string zone) : ScopedEnvironment("TZ", std::move(zone)) {}
};

/// The user's languages as the desktop sets them: "pl_PL.UTF-8", or "pl:en" in order of preference.
class ScopedLanguage {
public:
    explicit ScopedLanguage(const std::string& languages)
        : language_("LANGUAGE",
                    languages.find(':') == languages.npos ? std::nullopt : std::optional(languages)),
          lcAll_("LC_ALL", std::nullopt),
          lcMessages_("LC_MESSAGES", std::nullopt),
          lang_("LANG", languages.substr(0, languages.find(':'))) {}

private:
    ScopedEnvironment language_, lcAll_, lcMessages_, lang_;
};

} // namespace test
