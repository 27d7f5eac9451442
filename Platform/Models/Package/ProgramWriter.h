#pragma once

#include "Platform/Models/Package/Message.h"

#include <set>
#include <string>

namespace platform::network {

struct WrittenProgram {
    std::string text;                  ///< as "model.mil" holds it
    std::set<std::string> weightFiles; ///< that it reads: "@model_path/weights/weight.bin"
};

/// Writes the program of a package as text. The message is untrusted; what it means is checked when the text
/// is read.
WrittenProgram writeProgram(const Message& program);

} // namespace platform::network
