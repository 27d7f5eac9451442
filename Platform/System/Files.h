#pragma once

#include "Platform/System/Date.h"
#include "Platform/System/Descriptor.h"
#include "Platform/System/Error.h"
#include "Platform/System/Path.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace platform {

/// A failed file operation; `what()` names the path and the system's reason.
class FileError : public Error {
public:
    enum class Case { notFound, exists, denied, noSpace, notAFolder, isAFolder, other };

    /// `number` is the errno of the failed call.
    FileError(std::string_view operation, Path path, int number);

    Case kind;
    int number;
    Path path;
};

/// Files and folders. Only the user can access new ones: files have mode 0600, folders 0700. All functions
/// throw FileError unless stated otherwise.
namespace files {

std::string read(const Path& file);
/// Returns nullopt if the file doesn't exist, and throws for all other errors.
std::optional<std::string> readIfPresent(const Path& file);
/// Returns an empty string if the file can't be read, for whatever reason. Never throws.
std::string readIfPossible(const Path& file);

/// Replaces the file atomically: readers see either the old or the new content, and a failure leaves the old
/// file intact. Flushes it to the disk. Keeps the mode of an existing file; follows links.
void write(const Path& file, std::string_view content);
/// The same, but only if `isWanted` returns true at the last moment, after everything that takes long. If
/// there was no file, doesn't replace one created in the meantime. Returns whether the file was written.
bool write(const Path& file, std::string_view content, const std::function<bool()>& isWanted);
/// Removes temporary files that killed processes left in the folder while writing, more than an hour ago.
/// Never throws.
void removeStaleTemporaryFiles(const Path& folder);
/// The same for folders created by TemporaryFolder::beside().
void removeStaleTemporaryFolders(const Path& folder);

struct Info {
    bool isFolder = false;
    bool isFile = false;
    bool isLink = false; ///< only from `linkInfo`
    std::uint64_t size = 0;
    Date modified;
    std::uint64_t device = 0;
    std::uint64_t inode = 0; ///< together with `device`, identifies the file
};
/// Only `info` follows links. Both return nullopt if the path can't be accessed, and never throw.
std::optional<Info> info(const Path& path);
std::optional<Info> linkInfo(const Path& path);
bool exists(const Path& path);
bool isFolder(const Path& path);
/// Whether the path is a file, or a link to one, that the user may run.
bool isExecutable(const Path& path);

/// Creates the folder and its parents. No-op if it exists.
void createFolder(const Path& folder);

/// Never overwrites: fails with `exists` if there is a target, even if it has only just been created.
void move(const Path& from, const Path& to);
/// Replaces the target atomically. Across devices, first copies to a place next to the target.
void replace(const Path& from, const Path& to);
/// Copies a file or a whole folder. Never overwrites; nobody sees an incomplete copy.
void copy(const Path& from, const Path& to);
/// Creates a hard link to a large file, or a copy if the file system doesn't support links. Such files may be
/// replaced, but never changed in place, which would affect both names. Follows links; never overwrites.
void linkOrCopy(const Path& file, const Path& to);

/// Removes a file, a link or a whole folder. Returns false if there was nothing to remove.
bool remove(const Path& path);

/// The entries of one folder, sorted by name.
std::vector<Path> list(const Path& folder);

enum class Walk { into, skip, stop };
/// Visits everything below the folder, parents first, siblings sorted by name. Doesn't follow links. If the
/// visitor returns `skip` for a folder, its contents are skipped. Subfolders that can't be read count as
/// empty.
void walk(const Path& folder, const std::function<Walk(const Path&, const Info&)>& visitor);

/// Replaces a leading "~" or "~/…" by the home folder. Returns any other text unchanged.
std::string expandingTilde(std::string_view path);
/// Joins `child` to `folder`. Returns nullopt unless `child` is a non-empty relative path without NUL and
/// without empty, "." or ".." components. Use this for all names from the network.
std::optional<Path> joinedSafely(const Path& folder, std::string_view child);
/// Turns "folder/" into "folder". Otherwise the path has no file name, no extension and the wrong parent.
Path withoutSlash(const Path& path);

} // namespace files

/// An open file, closed by its destructor. Not thread-safe, except for readAt().
class File {
public:
    enum class Mode {
        read,
        write,  ///< created if missing, content kept, position at the start
        append, ///< created if missing, all writes go to the end
        create, ///< created or truncated
    };
    File(const Path& file, Mode mode);

    /// Returns fewer bytes than requested only at the end of the file, and then 0.
    std::size_t read(void* buffer, std::size_t size);
    /// The same from any offset, without moving the position. Thread-safe.
    std::size_t readAt(std::uint64_t offset, void* buffer, std::size_t size) const;
    void write(const void* data, std::size_t size);
    void write(std::string_view data) { write(data.data(), data.size()); }
    void seek(std::uint64_t offset);
    std::uint64_t size() const;
    /// Truncates the file or extends it with zeros. The position stays.
    void truncate(std::uint64_t size);
    void flushToDisk();
    /// Throws errors that the destructor would ignore.
    void close();

private:
    Path path_;
    Descriptor descriptor_;
};

/// Holds an exclusive lock on a file, which excludes other threads and other programs. Creates the file if
/// missing and leaves it there.
class FileLock {
public:
    /// Tries every `pollSeconds` until the lock is free. Calls `shouldStop` in between, which may throw to
    /// give up, as checkCancellation() does.
    explicit FileLock(const Path& file, const std::function<void()>& shouldStop = {},
                      double pollSeconds = 0.05);

private:
    bool tryLock(const Path& file);
    Descriptor descriptor_;
};

/// A private folder that is deleted, with everything in it, by the destructor.
class TemporaryFolder {
public:
    explicit TemporaryFolder(std::string_view prefix = "lavena");
    /// Creates one on the same file system, for files that are to replace `target` once they are complete.
    static TemporaryFolder beside(const Path& target);
    TemporaryFolder(TemporaryFolder&& other) noexcept;
    TemporaryFolder& operator=(TemporaryFolder&&) = delete;
    ~TemporaryFolder();
    const Path& path() const { return path_; }
    Path operator/(std::string_view name) const { return path_ / name; }

private:
    struct Existing {
        Path path;
    };
    explicit TemporaryFolder(Existing existing) : path_(std::move(existing.path)) {}
    Path path_;
};

/// A file mapped into memory, read-only. An empty file results in an empty view. Thread-safe.
class MemoryMap {
public:
    explicit MemoryMap(const Path& file);
    MemoryMap(MemoryMap&& other) noexcept;
    MemoryMap& operator=(MemoryMap&& other) noexcept;
    ~MemoryMap();
    const std::byte* data() const { return data_; }
    std::size_t size() const { return size_; }
    std::string_view text() const { return {reinterpret_cast<const char*>(data_), size_}; }

private:
    const std::byte* data_ = nullptr;
    std::size_t size_ = 0;
};

} // namespace platform
