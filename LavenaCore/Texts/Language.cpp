#include "LavenaCore/Texts/Language.h"

#include "LavenaCore/Texts/Text.h"
#include "Platform/Text/Languages.h"

namespace lavena {

Language preferredLanguage() {
    const auto tags = platform::languages::preferred();
    if (tags.empty()) return Language::polish; // only in tests, which may set an empty list
    for (const Language language : allLanguages) {
        const std::string_view code = languageCode.in(language); // such as "pl"
        if (tags.front().starts_with(code)) return language;
    }
    return Language::english;
}

} // namespace lavena
