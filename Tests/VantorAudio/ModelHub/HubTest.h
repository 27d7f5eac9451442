#pragma once

#include "Platform/System/Files.h"
#include "Platform/System/Log.h"
#include "Tests/Support/Environment.h"
#include "Tests/Support/ModelHub.h"

#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <mutex>
#include <string>
#include <vector>

/// Pretends that the release in this folder has been in use for two days. After one day, older releases may
/// be removed.
inline void pretendTwoDaysOfUse(const platform::Path& folder) {
    const auto now = std::filesystem::file_time_type::clock::now();
    std::filesystem::last_write_time(folder / ".vantoraudio-loaded", now - std::chrono::days(2));
}

/// A local hub that the toolkit takes for the public one, a models root, and everything that is logged.
class HubTest : public testing::Test {
protected:
    test::ModelHub server;
    test::ScopedEnvironment address{"REGISTRY_URL", server.endpoint()};
    test::ScopedEnvironment token{"HF_TOKEN", "secret"};
    platform::TemporaryFolder root;

    /// Returns the number of file transfers so far.
    std::size_t transfers() const { return server.content.requests().size(); }

    bool logged(const std::string& text) const {
        std::lock_guard lock(mutex_);
        for (const std::string& line : lines_)
            if (line.find(text) != line.npos) return true;
        return false;
    }

private:
    mutable std::mutex mutex_;
    std::vector<std::string> lines_;
    platform::LogCapture capture_{[this](const platform::LogCapture::Entry& entry) {
        std::lock_guard lock(mutex_);
        lines_.push_back(entry.message);
    }};
};
