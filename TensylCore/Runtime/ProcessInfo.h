#pragma once

#include <string>

namespace tensyl {

/// Facts about this machine. Each is read once. Some are empty if the system doesn't provide them.
struct ProcessInfo {
    static const std::string& hwModel(); ///< the type of this computer, as its manufacturer calls it
    static const std::string& processor();
    static const std::string& cores();   ///< the number of cores, as text
    static const std::string& threads(); ///< the number of threads that can run at once, as text
    static const std::string& vendor();  ///< the processor's manufacturer
    static const std::string& family();  ///< the processor's family
};

} // namespace tensyl
