#include "Lavena/Model/LoginItem.h"

#include "Platform/System/Files.h"
#include "Tests/Support/Desktop.h"
#include "Tests/Support/Environment.h"

#include <gmock/gmock.h>

namespace lavena {

namespace {

class LoginItemTests : public testing::Test {
protected:
    platform::TemporaryFolder folder_;
    test::ScopedEnvironment configuration_{"XDG_CONFIG_HOME", folder_.path().string()};
    std::shared_ptr<test::Autostart> desktop_ = std::make_shared<test::Autostart>();
    LoginItem item_{desktop_};
};

TEST_F(LoginItemTests, IsSwitchedOnAtTheFirstStartOfTheInstalledProgram) {
    desktop_->installed = false; // run from a build folder
    item_.configureOnFirstLaunch();
    EXPECT_EQ(item_.state(), LoginItemState::disabled);
    desktop_->installed = true;
    item_.configureOnFirstLaunch();
    EXPECT_EQ(item_.state(), LoginItemState::enabled);
    item_.set(false);
    item_.configureOnFirstLaunch();
    EXPECT_EQ(item_.state(), LoginItemState::disabled) << "what the user switched off stays off";
}

TEST_F(LoginItemTests, DoesNotRetryAfterAFailure) {
    desktop_->failure.emplace(platform::DesktopError::Case::refused, "no");
    item_.configureOnFirstLaunch();
    EXPECT_THROW(item_.set(true), platform::DesktopError);
    desktop_->failure.reset();
    item_.configureOnFirstLaunch();
    EXPECT_EQ(item_.state(), LoginItemState::disabled);
}

} // namespace

} // namespace lavena
