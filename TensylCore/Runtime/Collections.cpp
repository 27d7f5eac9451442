#include "TensylCore/Runtime/Collections.h"

#include <fnmatch.h>

namespace tensyl {

bool matchesGlob(std::string_view text, std::string_view glob) {
    return ::fnmatch(std::string(glob).c_str(), std::string(text).c_str(), 0) == 0;
}

std::vector<std::string> matching(const std::vector<std::string>& texts, std::string_view glob) {
    std::vector<std::string> result;
    for (const auto& text : texts)
        if (matchesGlob(text, glob)) result.push_back(text);
    return result;
}

} // namespace tensyl
