#include "Platform/System/Digest.h"

#include "Platform/System/Error.h"
#include "Platform/System/Files.h"

#include <fmt/ranges.h>
#include <openssl/evp.h>

#include <algorithm>
#include <vector>

namespace platform {

struct Digest::State {
    EVP_MD_CTX* context = EVP_MD_CTX_new();
    ~State() { EVP_MD_CTX_free(context); }
};

Digest::Digest(Kind kind) : state_(std::make_unique<State>()) {
    if (!EVP_DigestInit_ex(state_->context, kind == Kind::sha1 ? EVP_sha1() : EVP_sha256(), nullptr))
        throw Error("This system doesn't support the hash algorithm.");
}
Digest::Digest(Digest&&) noexcept = default;
Digest& Digest::operator=(Digest&&) noexcept = default;
Digest::~Digest() = default;

void Digest::update(std::string_view bytes) { EVP_DigestUpdate(state_->context, bytes.data(), bytes.size()); }

void Digest::update(File& file, const std::function<void()>& betweenPieces) {
    std::vector<char> piece(1 << 20);
    while (const std::size_t size = file.read(piece.data(), piece.size())) {
        update({piece.data(), size});
        if (betweenPieces) betweenPieces();
    }
}

std::string Digest::finishHex() {
    unsigned char sum[EVP_MAX_MD_SIZE];
    unsigned size = 0;
    EVP_DigestFinal_ex(state_->context, sum, &size);
    return fmt::format("{:02x}", fmt::join(sum, sum + size, ""));
}

std::string Digest::hex(Kind kind, std::string_view bytes) {
    Digest digest(kind);
    digest.update(bytes);
    return digest.finishHex();
}

bool ContentID::matches(const Path& path, const std::function<void()>& betweenPieces) const {
    File file(path, File::Mode::read);
    Digest actualDigest(kind == Kind::gitBlob ? Digest::Kind::sha1 : Digest::Kind::sha256);
    if (kind == Kind::gitBlob) actualDigest.update("blob " + std::to_string(file.size()) + '\0');
    actualDigest.update(file, betweenPieces);
    const std::string actualDigits = actualDigest.finishHex();
    // `digest` may be in upper case.
    return std::equal(actualDigits.begin(), actualDigits.end(), digest.begin(), digest.end(),
                      [](char a, char b) { return a == (b >= 'A' && b <= 'F' ? char(b - 'A' + 'a') : b); });
}

} // namespace platform
