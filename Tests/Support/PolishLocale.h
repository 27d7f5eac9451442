#pragma once

#include "Platform/System/Files.h"
#include "Tests/Support/Environment.h"

#include <locale>

namespace test {

/// While it lives, the process runs as on a Polish desktop: C and C++ write and read fractions with a comma.
/// Makes the locale in a folder of its own, so that the machine needs none; throws if that fails.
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
