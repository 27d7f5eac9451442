#pragma once

#include <functional>
#include <string>

namespace test {

/// What an operation says that fails with such an error; nothing if it doesn't fail.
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
