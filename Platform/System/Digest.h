#pragma once

#include <cstddef>
#include <memory>
#include <string>
#include <string_view>

namespace platform {

class File;

/// A digest taken in pieces.
class Digest {
public:
    enum class Kind { sha1, sha256 };
    explicit Digest(Kind kind);
    Digest(Digest&&) noexcept;
    Digest& operator=(Digest&&) noexcept;
    ~Digest();

    void update(std::string_view bytes);
    /// All that is left of the file, in pieces. Throws FileError.
    void update(File& file);
    /// Lower-case hexadecimal digits. Ends the digest: no call may follow.
    std::string finishHex();

    static std::string hex(Kind kind, std::string_view bytes);

private:
    struct State;
    std::unique_ptr<State> state_;
};

} // namespace platform
