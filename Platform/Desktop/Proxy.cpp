#include "Platform/Desktop/Proxy.h"

#include "Platform/Desktop/DesktopError.h"
#include "Platform/Desktop/SessionBus.h"
#include "Platform/System/Date.h"

#include <atomic>

namespace platform {

using namespace desktop;

std::string desktopProxy(const std::string& url) {
    // Outside its own network, a proxy script's server may not answer: then don't ask again for a while.
    constexpr double secondsWithout = 60;
    static std::atomic<double> silentUntil = 0;
    if (busAddress().empty() || clocks::steadySeconds() < silentUntil) return "";

    // Created before the conversation, because it listens for changes on the thread's current context.
    GProxyResolver* settings = g_proxy_resolver_get_default();
    Conversation conversation;
    try {
        // GIO alone would wait forever for a bus that hangs, and couldn't be cancelled.
        const auto bus = conversation.sharedConnection();
        const auto result = conversation.wait(serviceSeconds, [&](auto... arguments) {
            g_proxy_resolver_lookup_async(settings, url.c_str(), arguments...);
        });
        const std::unique_ptr<char*, Release<g_strfreev>> proxies(
            g_proxy_resolver_lookup_finish(settings, result.get(), nullptr));
        const std::string first = proxies && *proxies ? *proxies : "direct://";
        if (first == "direct://") return "";
        // With GIO's "socks5", the proxy resolves the host name.
        return first.starts_with("socks5:") ? "socks5h" + first.substr(6) : first;
    } catch (const DesktopError&) {
        silentUntil = clocks::steadySeconds() + secondsWithout;
        return "";
    }
}

} // namespace platform
