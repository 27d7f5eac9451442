#pragma once

#include "Platform/System/Files.h"

#include <string>
#include <string_view>

namespace test {

/// Writes an executable shell script, as a stand-in for an installed program.
inline platform::Path program(const platform::Path& file, std::string_view script) {
    platform::files::createFolder(file.parent_path());
    platform::files::write(file, std::string("#!/bin/sh\n").append(script).append("\n"));
    std::filesystem::permissions(file, std::filesystem::perms::owner_all);
    return file;
}

} // namespace test
