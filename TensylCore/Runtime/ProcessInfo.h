#pragma once

#include <string>

namespace tensyl {

/// Facts about this machine, read once. Empty if the system doesn't provide them.
struct ProcessInfo {
    static const std::string& hwModel(); ///< the manufacturer's name for the model
    static const std::string& processor();
    static const std::string& cores();
    static const std::string& threads();
    static const std::string& vendor();
    static const std::string& family();
};

} // namespace tensyl
