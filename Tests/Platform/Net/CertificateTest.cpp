#include "Platform/Net/Http.h"

#include <gtest/gtest.h>

#include <arpa/inet.h>
#include <netinet/in.h>
#include <openssl/ssl.h>
#include <openssl/x509.h>
#include <sys/socket.h>
#include <unistd.h>

#include <thread>

using namespace platform;

namespace {

template<class T>
using Owned = std::unique_ptr<T, void (*)(T*)>;

/// Shows one client a self-signed certificate for 127.0.0.1.
class SelfSignedServer {
public:
    SelfSignedServer() {
        Owned<EVP_PKEY> key(EVP_EC_gen("P-256"), EVP_PKEY_free);
        Owned<X509> certificate(X509_new(), X509_free);
        X509_gmtime_adj(X509_getm_notBefore(certificate.get()), -3600);
        X509_gmtime_adj(X509_getm_notAfter(certificate.get()), 3600);
        X509_set_pubkey(certificate.get(), key.get());
        X509_NAME_add_entry_by_txt(X509_get_subject_name(certificate.get()), "CN", MBSTRING_ASC,
                                   reinterpret_cast<const unsigned char*>("127.0.0.1"), -1, -1, 0);
        X509_set_issuer_name(certificate.get(), X509_get_subject_name(certificate.get()));
        X509_sign(certificate.get(), key.get(), EVP_sha256());
        SSL_CTX_use_certificate(context_.get(), certificate.get());
        SSL_CTX_use_PrivateKey(context_.get(), key.get());

        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof address;
        auto* generic = reinterpret_cast<sockaddr*>(&address);
        EXPECT_EQ(::bind(listener_, generic, size), 0);
        EXPECT_EQ(::listen(listener_, 1), 0);
        EXPECT_EQ(::getsockname(listener_, generic, &size), 0);
        port = ntohs(address.sin_port);
        thread_ = std::thread([this] {
            const int socket = ::accept(listener_, nullptr, nullptr);
            if (socket < 0) return;
            Owned<SSL> session(SSL_new(context_.get()), SSL_free);
            SSL_set_fd(session.get(), socket);
            SSL_accept(session.get());
            ::close(socket);
        });
    }
    ~SelfSignedServer() {
        ::shutdown(listener_, SHUT_RDWR);
        thread_.join();
        ::close(listener_);
    }

    int port = 0;

private:
    Owned<SSL_CTX> context_{SSL_CTX_new(TLS_server_method()), SSL_CTX_free};
    int listener_ = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    std::thread thread_;
};

} // namespace

TEST(Http, RejectsSelfSignedCertificates) {
    SelfSignedServer server;
    try {
        HttpClient().send({.url = "https://127.0.0.1:" + std::to_string(server.port) + "/"});
        FAIL() << "the certificate was accepted";
    } catch (const HttpError& error) {
        EXPECT_EQ(error.kind, HttpError::Case::certificate) << error.what();
    }
}
