#pragma once

#include "Platform/System/Files.h"
#include "Tests/Support/Environment.h"

#include <locale>

namespace test {

/// Runs the process as on a Polish desktop while this object lives: C and C++ read and write a decimal comma.
/// Builds the locale in a temporary folder, so it needn't be installed. Throws if that fails.
class PolishLocale {
public:
    PolishLocale();
    PolishLocale(const PolishLocale&) = delete;
    ~PolishLocale();

private:
    platform::TemporaryFolder folder_;
    ScopedEnvironment localePath_;
    std::locale previous_;
};

} // namespace test
