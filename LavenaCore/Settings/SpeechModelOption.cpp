#include "LavenaCore/Settings/SpeechModelOption.h"

namespace lavena {

const std::vector<SpeechModelOption>& SpeechModelOption::all() {
    static const std::vector<SpeechModelOption> options{
        {std::string(defaultId), "Large v3 Turbo", 632, {"zalecany", "recommended"}},
        {"large-v3-v20240930_626MB", "Large v3", 626, {"dokładniejszy, wolniejszy", "more accurate, slower"}},
        {"small", "Small", 216, {"najszybszy, mniej dokładny", "fastest, less accurate"}},
    };
    return options;
}

const SpeechModelOption* SpeechModelOption::option(std::string_view id) {
    for (const SpeechModelOption& option : all())
        if (option.id == id) return &option;
    return nullptr;
}

} // namespace lavena
