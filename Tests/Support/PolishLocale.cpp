#include "Tests/Support/PolishLocale.h"

#include <spawn.h>
#include <stdexcept>
#include <string>
#include <sys/wait.h>

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/lsan_interface.h>
#endif

namespace test {

PolishLocale::PolishLocale() : localePath_("LOCPATH", folder_.path().string()) {
    const std::string target = (folder_ / "pl_PL.UTF-8").string();
    const char* arguments[] = {"localedef", "-c", "-i", "pl_PL", "-f", "UTF-8", target.c_str(), nullptr};
    pid_t child;
    int status = -1;
    if (posix_spawnp(&child, arguments[0], nullptr, nullptr, const_cast<char**>(arguments), environ) == 0)
        waitpid(child, &status, 0);
    if (status != 0) throw std::runtime_error("localedef made no Polish locale");
#ifdef __SANITIZE_ADDRESS__
    __lsan::ScopedDisabler glibcKeepsItsCopyOfThePath;
#endif
    previous_ = std::locale::global(std::locale("pl_PL.UTF-8"));
    if (!std::to_string(0.5).starts_with("0,5")) throw std::runtime_error("the Polish locale has no comma");
}

PolishLocale::~PolishLocale() { std::locale::global(previous_); }

} // namespace test
