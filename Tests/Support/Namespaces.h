#pragma once

#include "Platform/System/Path.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>

#include <cstdlib>
#include <functional>
#include <string>
#include <thread>

namespace test {

/// Runs the body on a thread with its own mounts (CLONE_NEWNS) or network (CLONE_NEWNET), which end with it.
/// That network has only the loopback interface. Skips the test if the rights for this are missing.
inline void runInNamespace(int what, const std::function<void()>& body) {
    std::thread([&] {
        if (::unshare(what) != 0) GTEST_SKIP() << "needs the right to make namespaces";
        const bool isReady = what == CLONE_NEWNS
                                 ? ::mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0
                                 : std::system("ip link set lo up") == 0;
        ASSERT_TRUE(isReady);
        body();
    }).join();
}

/// For the body of `runInNamespace`: makes the folder read-only.
inline void makeReadOnly(const platform::Path& folder) {
    ASSERT_EQ(::mount(folder.c_str(), folder.c_str(), nullptr, MS_BIND, nullptr), 0);
    ASSERT_EQ(::mount(nullptr, folder.c_str(), nullptr, MS_REMOUNT | MS_BIND | MS_RDONLY, nullptr), 0);
}

/// For the body of `runInNamespace`: mounts an empty disk of this size over the folder.
inline void mountDisk(const platform::Path& folder, std::size_t bytes) {
    const std::string size = "size=" + std::to_string(bytes);
    ASSERT_EQ(::mount("none", folder.c_str(), "tmpfs", 0, size.c_str()), 0);
}

} // namespace test
