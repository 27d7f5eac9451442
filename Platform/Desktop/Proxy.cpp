#include "Platform/Desktop/Proxy.h"

#include "Platform/Desktop/DesktopError.h"
#include "Platform/Desktop/SessionBus.h"
#include "Platform/System/Date.h"

#include <atomic>

namespace platform {

using namespace desktop;

std::string desktopProxy(const std::string& url) {
    // The desktop's settings may name a proxy script on a company's server, which doesn't answer outside the
    // company's network. After such a failure, don't ask again for a minute.
    constexpr double retrySeconds = 60;
    static std::atomic<double> retryAt = 0;
    if (busAddress().empty() || clocks::steadySeconds() < retryAt) return "";

    // GLib keeps this object, which listens for changes on the main context that is current when it's
    // created. So create it before the loop, whose own context ends with this function.
    GProxyResolver* settings = g_proxy_resolver_get_default();
    GioLoop loop;
    try {
        // The lookup uses the shared connection to the session bus. So this opens it first, with a time
        // limit: the lookup itself would wait forever for a bus that hangs, and couldn't be cancelled.
        const auto bus = loop.sharedConnection();
        const auto result = loop.wait(serviceTimeoutSeconds, [&](auto... asyncArguments) {
            g_proxy_resolver_lookup_async(settings, url.c_str(), asyncArguments...);
        });
        const std::unique_ptr<char*, Release<g_strfreev>> proxies(
            g_proxy_resolver_lookup_finish(settings, result.get(), nullptr));
        const std::string first = proxies && *proxies ? *proxies : "direct://";
        if (first == "direct://") return "";
        // With GIO's "socks5", the proxy resolves the host name. Elsewhere, that is called "socks5h".
        return first.starts_with("socks5:") ? "socks5h" + first.substr(6) : first;
    } catch (const DesktopError&) {
        retryAt = clocks::steadySeconds() + retrySeconds;
        return "";
    }
}

} // namespace platform
