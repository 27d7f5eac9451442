#pragma once

#include "Platform/System/Path.h"

#include <cstddef>
#include <functional>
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
    /// All that is left of the file, in pieces. `betweenPieces` may throw to leave, as checkCancellation()
    /// does. Throws FileError.
    void update(File& file, const std::function<void()>& betweenPieces = {});
    /// Lower-case hexadecimal digits. Ends the digest: no call may follow.
    std::string finishHex();

    static std::string hex(Kind kind, std::string_view bytes);

private:
    struct State;
    std::unique_ptr<State> state_;
};

/// What a file's content is known by where it comes from.
struct ContentID {
    enum class Kind {
        sha256,
        gitBlob, ///< git's name for the content: the SHA-1 of "blob SIZE\0" and the bytes
    } kind;
    std::string digest; ///< hexadecimal digits

    /// Whether the file has that content. False for text that is no such digest. Throws FileError when the
    /// file can't be read.
    bool isOf(const Path& file, const std::function<void()>& betweenPieces = {}) const;
    bool operator==(const ContentID&) const = default;
};

} // namespace platform
