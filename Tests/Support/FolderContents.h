#pragma once

#include "Platform/System/Files.h"

#include <map>
#include <string>

namespace test {

/// Returns the files of a folder as a ModelHub takes them: contents by path, with `prefix` before each path.
inline std::map<std::string, std::string> contentsOf(const platform::Path& folder,
                                                     const std::string& prefix = "") {
    namespace files = platform::files;
    std::map<std::string, std::string> contents;
    files::walk(folder, [&](const platform::Path& path, const files::Info& info) {
        if (info.isFile) contents[prefix + path.lexically_relative(folder).string()] = files::read(path);
        return files::Walk::into;
    });
    return contents;
}

} // namespace test
