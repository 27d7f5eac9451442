#pragma once

#include "Platform/System/Files.h"

#include <fstream>
#include <string>
#include <string_view>

/// A compiled model folder that lives as long as the object. `functions` is what its program contains.
class ModelFolder {
public:
    explicit ModelFolder(const std::string& functions) {
        write("model.mil", "program(1.3)\n{\n" + functions + "\n}\n");
    }

    /// Doesn't wait for the disk, unlike `files::write`, because the tests write thousands of files.
    void write(std::string_view file, std::string_view content) const {
        std::ofstream(path() / file, std::ios::binary) << content;
    }
    const platform::Path& path() const { return folder_.path(); }

private:
    platform::TemporaryFolder folder_{"model"};
};
