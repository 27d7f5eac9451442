#pragma once

#include <stdexcept>

namespace platform {

/// The base class of all errors in this project. Each library derives its own, with an enumeration of cases
/// and a fixed text as `what()`.
class Error : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

} // namespace platform
