#pragma once

#include "Platform/System/Path.h"

#include <cstddef>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

namespace platform {

class File;

/// Calculates the SHA-1 or SHA-256 checksum of data, piece by piece.
class Digest {
public:
    enum class Kind { sha1, sha256 };
    explicit Digest(Kind kind);
    Digest(Digest&&) noexcept;
    Digest& operator=(Digest&&) noexcept;
    ~Digest();

    void update(std::string_view bytes);
    /// Reads the rest of the file in pieces. `betweenPieces` may throw to abort, as checkCancellation() does.
    /// Throws FileError.
    void update(File& file, const std::function<void()>& betweenPieces = {});
    /// Returns lower-case hexadecimal digits. Don't use the object afterwards.
    std::string finishHex();

    static std::string hex(Kind kind, std::string_view bytes);

private:
    struct State;
    std::unique_ptr<State> state_;
};

/// A published checksum, which identifies the content of a file.
struct ContentID {
    enum class Kind {
        sha256,
        gitBlob, ///< git's ID of the content: the SHA-1 of "blob SIZE\0" and the bytes
    } kind;
    std::string digest; ///< hexadecimal digits

    /// Returns whether the file has this content. False if `digest` is malformed. Reads the file in pieces,
    /// and calls `betweenPieces` after each one; it may throw to abort. Throws FileError if the file can't be
    /// read.
    bool matches(const Path& file, const std::function<void()>& betweenPieces = {}) const;
    bool operator==(const ContentID&) const = default;
};

} // namespace platform
