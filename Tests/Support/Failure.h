#pragma once

#include <functional>
#include <string>

namespace test {

/// Returns the message of the `Error` that the operation throws; empty if it doesn't throw.
template<class Error>
std::string failure(const std::function<void()>& operation) {
    try {
        operation();
    } catch (const Error& error) {
        return error.what();
    }
    return "";
}

} // namespace test
