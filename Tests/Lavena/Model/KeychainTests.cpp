#include "Lavena/Model/Keychain.h"

#include "Platform/System/Log.h"
#include "Tests/Support/Desktop.h"
#include "Tests/Support/Environment.h"

#include <gmock/gmock.h>

namespace lavena {

namespace {

TEST(Keychain, TrimsTheKey) {
    const test::ScopedEnvironment none("ANTHROPIC_API_KEY", "");
    const Keychain keychain(std::make_shared<test::Keyring>());
    EXPECT_FALSE(keychain.hasStoredAPIKey());
    EXPECT_TRUE(keychain.setAPIKey("  sk-1\u00A0\r\n"));
    EXPECT_TRUE(keychain.hasStoredAPIKey());
    EXPECT_EQ(keychain.apiKey(), "sk-1");
    EXPECT_TRUE(keychain.setAPIKey(" \n"));
    EXPECT_FALSE(keychain.hasStoredAPIKey());
    EXPECT_EQ(keychain.apiKey(), std::nullopt);
    EXPECT_TRUE(keychain.setAPIKey(""));
}

TEST(Keychain, EnvironmentVariableTakesPrecedenceAndIsUsedAsItIs) {
    const auto keyring = std::make_shared<test::Keyring>();
    const Keychain keychain(keyring);
    keychain.setAPIKey("stored");
    const test::ScopedEnvironment given("ANTHROPIC_API_KEY", " given ");
    EXPECT_EQ(keychain.apiKey(), " given ");
    keyring->failure.emplace(platform::DesktopError::Case::unavailable, "none");
    EXPECT_TRUE(keychain.hasStoredAPIKey()) << "the variable needs no keyring";
}

/// A failed change is reported, the old key stays, and the new one appears in no log.
TEST(Keychain, ReportsFailedChanges) {
    const test::ScopedEnvironment none("ANTHROPIC_API_KEY", std::nullopt);
    std::string log;
    const platform::LogCapture capture([&](const auto& entry) { log += entry.message; });
    const auto keyring = std::make_shared<test::Keyring>();
    const Keychain keychain(keyring);
    keychain.setAPIKey("sk-old");
    keyring->failure.emplace(platform::DesktopError::Case::refused, "locked");
    EXPECT_FALSE(keychain.setAPIKey("sk-new"));
    EXPECT_FALSE(keychain.setAPIKey(""));
    EXPECT_THROW(keychain.apiKey(), platform::DesktopError);
    EXPECT_THAT(log, testing::AllOf(testing::HasSubstr("locked"), testing::Not(testing::HasSubstr("sk-"))));
    keyring->failure.reset();
    EXPECT_EQ(keychain.apiKey(), "sk-old");
}

} // namespace

} // namespace lavena
