#include "Lavena/Controls/DarkMode.h"

#include "Tests/Platform/Desktop/BusService.h"
#include "Tests/Support/PrivateSessionBus.h"

#include <gmock/gmock.h>

using namespace lavena;

namespace {

TEST(DarkModeTests, AsksTheDesktop) {
    const test::PrivateSessionBus bus;
    std::optional<guint32> scheme = 1;
    test::BusService portal("org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop",
                            [&](std::string_view method, GVariant* arguments) -> GVariant* {
                                const char *space = nullptr, *key = nullptr;
                                g_variant_get(arguments, "(&s&s)", &space, &key);
                                EXPECT_EQ(std::string(method) + " " + space + " " + key,
                                          "Read org.freedesktop.appearance color-scheme");
                                if (!scheme) return nullptr;
                                return g_variant_new("(v)",
                                                     g_variant_new_variant(g_variant_new_uint32(*scheme)));
                            });
    EXPECT_EQ(DarkMode::wanted(), true);
    scheme = 2;
    EXPECT_EQ(DarkMode::wanted(), false);
    scheme = 0;
    EXPECT_EQ(DarkMode::wanted(), std::nullopt);
    scheme.reset(); // a desktop that hangs
    EXPECT_EQ(DarkMode::wanted(), std::nullopt);
}

} // namespace
