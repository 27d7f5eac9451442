#include "Platform/Net/Http.h"
#include "Tests/Support/Environment.h"
#include "Tests/Support/HttpServer.h"
#include "Tests/Support/PrivateSessionBus.h"

#include <gio/gio.h>
#include <gmock/gmock.h>

using namespace platform;
using test::HttpServer;
using testing::Pair;
using testing::UnorderedElementsAre;

namespace {

/// The proxy settings of a GNOME user. GIO decides only once per process where the settings come from, so no
/// other test in this program may use GIO's settings.
class DesktopProxy : public testing::Test {
protected:
    DesktopProxy() {
        proxy.setDefaultAnswer(
            [](const HttpServer::Request&) { return HttpServer::Answer{.body = "by proxy"}; });
        g_settings_set_string(http, "host", "127.0.0.1");
        g_settings_set_int(http, "port", proxy.port());
    }
    ~DesktopProxy() override {
        for (const char* key : {"mode", "ignore-hosts"}) g_settings_reset(settings, key);
        g_settings_reset(http, "use-authentication");
        g_object_unref(http);
        g_object_unref(settings);
    }
    static std::string answer() {
        try {
            return HttpClient().send({.url = "http://example.invalid/"}).body;
        } catch (const HttpError&) {
            return "none";
        }
    }

    const test::PrivateSessionBus bus;
    const test::ScopedEnvironment desktop{"XDG_CURRENT_DESKTOP", "GNOME"};
    GSettings* const settings = g_settings_new("org.gnome.system.proxy");
    GSettings* const http = g_settings_get_child(settings, "http");
    HttpServer proxy;
};

TEST_F(DesktopProxy, FollowsTheUsersSettings) {
    EXPECT_EQ(answer(), "none") << "the proxy is set, but switched off";
    g_settings_set_string(settings, "mode", "manual");
    EXPECT_EQ(answer(), "by proxy");
    g_settings_set_boolean(http, "use-authentication", true);
    g_settings_set_string(http, "authentication-user", "me");
    g_settings_set_string(http, "authentication-password", "s@cret");
    EXPECT_EQ(answer(), "by proxy");
    EXPECT_EQ(proxy.requests().at(1).header("proxy-authorization"), "Basic bWU6c0BjcmV0"); // "me:s@cret"

    const char* exceptions[] = {"*.invalid", nullptr};
    g_settings_set_strv(settings, "ignore-hosts", exceptions);
    EXPECT_EQ(answer(), "none");
    EXPECT_THAT(proxyVariables(),
                UnorderedElementsAre(
                    Pair("HTTPS_PROXY", "http://me:s%40cret@127.0.0.1:" + std::to_string(proxy.port())),
                    Pair("NO_PROXY", "localhost,127.0.0.1,::1,.invalid,"))); // the last comma is harmless
}

TEST_F(DesktopProxy, EnvironmentTakesPrecedence) {
    g_settings_set_string(settings, "mode", "manual");
    const test::ScopedEnvironment none("all_proxy", "");
    EXPECT_EQ(answer(), "none");
    EXPECT_THAT(proxyVariables(), testing::IsEmpty());
}

} // namespace
