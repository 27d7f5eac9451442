#pragma once

#include <stdexcept>

namespace platform {

/// The base class of all error classes in this project. Most libraries derive one with an enumeration of
/// cases.
class Error : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

} // namespace platform
