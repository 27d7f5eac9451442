#include "Platform/Audio/KnownApplications.h"

#include "Platform/Text/Forms.h"

#include <algorithm>

namespace platform {

namespace {

const std::vector<KnownApplication>& table() {
    // A call application that isn't here still counts once its user has chosen it, under its desktop entry's
    // identifier.
    static const std::vector<KnownApplication> all{
        {"com.microsoft.teams2",
         "Microsoft Teams",
         {"teams", "teams-insiders", "com.microsoft.teams", "teams-for-linux",
          "com.github.ismaelmartinez.teams_for_linux"}},
        {"us.zoom.xos", "Zoom", {"zoom", "zoomlauncher", "aomhost", "us.zoom.zoom", "zoom-client"}},
        {"net.whatsapp.WhatsApp",
         "WhatsApp",
         {"whatsapp", "whatsapp-for-linux", "com.github.eneshecan.whatsappforlinux", "wasistlos",
          "com.github.xeco23.wasistlos", "zapzap", "com.rtosta.zapzap", "whatsie", "com.ktechpit.whatsie",
          "whatsdesk", "whatsapp-desktop", "io.github.mimbrero.whatsappdesktop"}},
        {"com.tinyspeck.slackmacgap", "Slack", {"slack", "com.slack.slack"}},
        {"Cisco-Systems.Spark", "Webex", {"webex", "ciscocollabhost", "ciscocollabhostcef"}},
        {"com.hnc.Discord",
         "Discord",
         {"discord", "discordptb", "discordcanary", "com.discordapp.discord", "com.discordapp.discordcanary",
          "discord-ptb", "discord-canary", "vesktop", "dev.vencord.vesktop", "legcord", "app.legcord.legcord",
          "webcord", "io.github.spacingbat3.webcord"}},
        {"org.whispersystems.signal-desktop",
         "Signal",
         {"signal-desktop", "signal-desktop-beta", "org.signal.signal"}},
        {"org.telegram.desktop", "Telegram", {"telegram", "telegram-desktop", "org.telegram.desktop"}},

        {"com.google.Chrome",
         "Google Chrome",
         {"chrome", "google-chrome", "google-chrome-stable", "com.google.chrome"}},
        // Browsers that the system has no identifier for go by that of the one they are made from.
        {"com.google.Chrome",
         "Chromium",
         {"chromium", "chromium-browser", "org.chromium.chromium", "ungoogled-chromium",
          "io.github.ungoogled_software.ungoogled_chromium"}},
        {"com.google.Chrome",
         "Vivaldi",
         {"vivaldi-bin", "vivaldi", "vivaldi-stable", "vivaldi-snapshot", "com.vivaldi.vivaldi"}},
        {"com.apple.WebKit.GPU", "WebKit", {"webkitwebprocess", "epiphany", "org.gnome.epiphany"}},
        {"com.microsoft.edgemac",
         "Microsoft Edge",
         {"msedge", "microsoft-edge", "microsoft-edge-stable", "com.microsoft.edge"}},
        {"org.mozilla.firefox",
         "Firefox",
         {"firefox", "firefox-bin", "firefox-esr", "firefox-beta", "firefox-devedition", "firefox-nightly",
          "org.mozilla.firefox"}},
        {"org.mozilla.firefox", "LibreWolf", {"librewolf", "librewolf-bin", "io.gitlab.librewolf-community"}},
        {"org.mozilla.firefox", "Waterfox", {"waterfox", "waterfox-bin", "net.waterfox.waterfox"}},
        {"org.mozilla.firefox", "Zen Browser", {"zen", "zen-bin", "zen-browser", "app.zen_browser.zen"}},
        {"org.mozilla.firefox", "Floorp", {"floorp", "floorp-bin", "one.ablaze.floorp"}},
        {"com.brave.Browser", "Brave", {"brave", "brave-browser", "com.brave.browser"}},
        {"com.operasoftware.Opera", "Opera", {"opera", "com.opera.opera"}},

        // So that the system never takes itself for a caller.
        {"local.lavena.Lavena", "Lavena", {"lavena", "lavena-cli"}},
    };
    return all;
}

} // namespace

const KnownApplication* knownApplication(const std::string& program) {
    const auto name = text::lowercased(program);
    for (const auto& application : table()) {
        const auto& names = application.programs;
        if (std::find(names.begin(), names.end(), name) != names.end()) return &application;
    }
    return nullptr;
}

} // namespace platform
