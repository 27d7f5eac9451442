#pragma once

#include "Platform/Models/Package/Message.h"

#include <set>
#include <string>

namespace platform::network {

struct WrittenProgram {
    std::string text;                      ///< in the format of "model.mil"
    std::set<std::string> weightFileNames; ///< as in the text: "@model_path/weights/weight.bin"
};

/// Converts the program of a package, which describes its network, to text. The package is untrusted. A
/// malformed message throws `MLModelError`, but only `parseProgram` checks whether the text makes sense.
WrittenProgram writeProgram(const Message& program);

} // namespace platform::network
