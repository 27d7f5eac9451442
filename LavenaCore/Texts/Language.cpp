#include "LavenaCore/Texts/Language.h"

#include "LavenaCore/Texts/Text.h"
#include "Platform/Text/Languages.h"

namespace lavena {

Language preferredLanguage() {
    const auto tags = platform::languages::preferred();
    if (tags.empty()) return Language::polish;
    for (const Language language : allLanguages)
        if (tags.front().starts_with(languageCode.in(language))) return language;
    return Language::english;
}

} // namespace lavena
