#include "Platform/Desktop/Proxy.h"

#include "Platform/Desktop/DesktopError.h"
#include "Platform/Desktop/SessionBus.h"
#include "Platform/System/Date.h"

#include <atomic>

namespace platform {

using namespace desktop;

std::string desktopProxy(const std::string& url) {
    // Away from the network that it was made for, a script's server may stay silent.
    constexpr double secondsWithout = 60;
    static std::atomic<double> silentUntil = 0;
    if (busAddress().empty() || clocks::steadySeconds() < silentUntil) return "";

    // Hears of changes on the thread's own context, so it can't be made in a conversation, which ends.
    GProxyResolver* settings = g_proxy_resolver_get_default();
    Conversation conversation;
    try {
        // By itself GIO waits for a bus that hangs, for ever, and can't be cancelled.
        const auto bus = conversation.sharedConnection();
        const auto result = conversation.wait(serviceSeconds, [&](auto... arguments) {
            g_proxy_resolver_lookup_async(settings, url.c_str(), arguments...);
        });
        const std::unique_ptr<char*, Release<g_strfreev>> proxies(
            g_proxy_resolver_lookup_finish(settings, result.get(), nullptr));
        const std::string first = proxies && *proxies ? *proxies : "direct://";
        if (first == "direct://") return "";
        // GIO's "socks5" lets the proxy look up the name.
        return first.starts_with("socks5:") ? "socks5h" + first.substr(6) : first;
    } catch (const DesktopError&) {
        silentUntil = clocks::steadySeconds() + secondsWithout;
        return "";
    }
}

} // namespace platform
