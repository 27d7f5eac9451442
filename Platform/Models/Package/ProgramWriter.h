#pragma once

#include "Platform/Models/Package/Message.h"

#include <set>
#include <string>

namespace platform::network {

struct WrittenProgram {
    std::string text;                  ///< in the format of "model.mil"
    std::set<std::string> weightFiles; ///< their names in the program: "@model_path/weights/weight.bin"
};

/// Converts the program of a package to text. The message is untrusted; its meaning is checked when the text
/// is read.
WrittenProgram writeProgram(const Message& program);

} // namespace platform::network
