#pragma once

#include <string>

namespace tensyl {

/// Facts about this machine. Each is read once. Some are empty if the system doesn't provide them.
struct ProcessInfo {
    static const std::string& hwModel(); ///< the manufacturer's name for this machine's model
    static const std::string& processor();
    static const std::string& cores();
    static const std::string& threads();
    static const std::string& vendor(); ///< the processor's manufacturer
    static const std::string& family(); ///< the processor's family
};

} // namespace tensyl
