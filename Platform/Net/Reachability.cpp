#include "Platform/Net/Http.h"

#include "Platform/System/Descriptor.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <cerrno>

namespace platform {

namespace {

/// Returns whether the kernel knows a route to the address, or true if that can't be determined. Connecting a
/// datagram socket sends nothing.
template<class Address>
bool hasRoute(const Address& address, int family) {
    const Descriptor socket(::socket(family, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    if (socket.get() < 0)
        return errno != EAFNOSUPPORT; // a kernel without IPv6, for example, has no IPv6 routes
    return ::connect(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0 ||
           (errno != ENETUNREACH && errno != EHOSTUNREACH && errno != ENETDOWN && errno != EADDRNOTAVAIL);
}

} // namespace

bool isNetworkReachable() {
    // These addresses are reserved for documentation, so nobody has them. A route to them can only be the
    // default route, which leads to the internet.
    sockaddr_in v4{};
    v4.sin_family = AF_INET;
    v4.sin_port = htons(443);
    v4.sin_addr.s_addr = htonl(0xC0000201); // 192.0.2.1
    sockaddr_in6 v6{};
    v6.sin6_family = AF_INET6;
    v6.sin6_port = htons(443);
    ::inet_pton(AF_INET6, "2001:db8::1", &v6.sin6_addr);
    return hasRoute(v4, AF_INET) || hasRoute(v6, AF_INET6);
}

} // namespace platform
