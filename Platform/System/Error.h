#pragma once

#include <stdexcept>

namespace platform {

/// Root of every failure in the system. Each library derives its own family, with an enumeration of cases
/// and the fixed text as `what()`.
class Error : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

} // namespace platform
