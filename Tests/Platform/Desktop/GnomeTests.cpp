#include "Platform/Desktop/Gnome.h"

#include "Tests/Platform/Desktop/BusService.h"
#include "Tests/Support/Environment.h"
#include "Tests/Support/PrivateSessionBus.h"

namespace {

/// Only a service that answers may be used for the dialog: Qt would wait much longer for one that hangs.
TEST(Gnome, HasAFileDialogOnlyIfItsServiceAnswers) {
    const test::PrivateSessionBus bus;
    const test::ScopedEnvironment desktop("XDG_CURRENT_DESKTOP", "ubuntu:GNOME");
    bool hangs = true;
    const test::BusService service(
        "org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop",
        [&](std::string_view, GVariant*) {
            return hangs ? nullptr : g_variant_new("(v)", g_variant_new_variant(g_variant_new_uint32(0)));
        });
    EXPECT_FALSE(platform::gnome::hasFileDialog(0.1));
    hangs = false;
    EXPECT_TRUE(platform::gnome::hasFileDialog(60));
}

} // namespace
