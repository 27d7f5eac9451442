#include "LavenaCore/Settings/SpeechModelOption.h"

namespace lavena {

const std::vector<SpeechModelOption>& SpeechModelOption::all() {
    static const std::vector<SpeechModelOption> options{
        {std::string(defaultId), 632, Note::recommended},
        {"large-v3-v20240930_626MB", 626, Note::accurate},
        {"small", 216, Note::fast},
    };
    return options;
}

} // namespace lavena
