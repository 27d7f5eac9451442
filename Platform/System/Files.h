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

/// Thrown if a file operation fails. `what()` names the path and the system's reason.
class FileError : public Error {
public:
    enum class Case { notFound, exists, denied, noSpace, notAFolder, isAFolder, other };

    /// `number` is the errno of the failed call.
    FileError(std::string_view operation, Path path, int number);

    Case kind;
    int number;
    Path path;
};

/// Functions for files and folders. Only the user can access new ones: files usually have mode 0600, folders
/// 0700. All functions and classes in this header throw FileError unless stated otherwise.
namespace files {

std::string read(const Path& file);
/// Returns nullopt if the file doesn't exist, and throws for all other errors.
std::optional<std::string> readIfPresent(const Path& file);
/// Returns an empty string if the file can't be read, for whatever reason. Never throws.
std::string readIfPossible(const Path& file);

/// Creates or replaces a file, and flushes it to the disk. Readers see either the old or the new content, and
/// a failure leaves the old file intact. Keeps the mode of an existing file. Follows links.
void write(const Path& file, std::string_view content);
/// Like write() above, but calls `isWanted` just before the file appears, and gives up if it returns false.
/// If there was no file at first, doesn't replace one that was created in the meantime. Returns whether the
/// file was written.
bool write(const Path& file, std::string_view content, const std::function<bool()>& isWanted);
/// Removes temporary files that write() left in the folder because its process was killed. Spares those
/// changed in the last hour, as they may still be in use. Never throws.
void removeStaleTemporaryFiles(const Path& folder);
/// Removes folders that TemporaryFolder::beside() left in this folder, by the same rules.
void removeStaleTemporaryFolders(const Path& folder);

/// Facts about a file, a folder or a link.
struct Info {
    bool isFolder = false;
    bool isFile = false;
    bool isLink = false; ///< only set by `linkInfo`
    std::uint64_t size = 0;
    Date modified;
    std::uint64_t device = 0;
    std::uint64_t inode = 0; ///< together with `device`, identifies the file
};
/// These never throw: what can't be accessed counts as missing. All of them follow links, except for
/// `linkInfo`.
std::optional<Info> info(const Path& path);
std::optional<Info> linkInfo(const Path& path);
bool exists(const Path& path);
bool isFolder(const Path& path);
/// Returns whether the path is a file, or a link to one, that the user may run.
bool isExecutable(const Path& path);

/// Creates the folder and its parents. No-op if it exists.
void createFolder(const Path& folder);

/// Moves a file or a folder. Never overwrites: if the target exists, even if it has only just been created,
/// fails with FileError::Case::exists.
void move(const Path& from, const Path& to);
/// Like move(), but replaces an existing target atomically. Across devices, first copies next to the target.
void replace(const Path& from, const Path& to);
/// Copies a file or a whole folder. Never overwrites. The copy appears at `to` only when it's complete.
void copy(const Path& from, const Path& to);
/// Gives a large file a second name without using more space, by a hard link. Makes a copy if that's
/// impossible. Such files may be replaced, but never changed in place, which would affect both names. Follows
/// links; never overwrites.
void linkOrCopy(const Path& file, const Path& to);

/// Removes a file, a link or a whole folder. Returns false if there was nothing to remove.
bool remove(const Path& path);

/// Returns the entries of one folder, sorted by name.
std::vector<Path> list(const Path& folder);

enum class Walk { into, skip, stop };
/// Visits everything below the folder, parents first, siblings sorted by name. Doesn't follow links. If the
/// visitor returns `skip` for a folder, its contents are skipped. Subfolders that can't be read count as
/// empty.
void walk(const Path& folder, const std::function<Walk(const Path&, const Info&)>& visitor);

/// Replaces a leading "~" by the home folder if it's alone or followed by "/". Returns any other text
/// unchanged.
std::string expandingTilde(std::string_view path);
/// Joins `child` to `folder`. Returns nullopt unless `child` is a non-empty relative path without NUL and
/// without empty, "." or ".." components. Use this for all names from the network, which might lead out of
/// the folder.
std::optional<Path> joinedSafely(const Path& folder, std::string_view child);
/// Turns "folder/" into "folder". A path that ends in a slash has no file name, no extension and the wrong
/// parent.
Path withoutSlash(const Path& path);

} // namespace files

/// An open file, closed by its destructor. Not thread-safe, except for readAt().
class File {
public:
    enum class Mode {
        read,
        write,  ///< writes over the old content from the start; creates a missing file
        append, ///< writes at the end; creates a missing file
        create, ///< creates a file or empties an existing one
    };
    File(const Path& file, Mode mode);

    /// Returns the number of bytes read. It's less than `size` only at the end of the file.
    std::size_t read(void* buffer, std::size_t size);
    /// Reads from any offset, without moving the position. Thread-safe.
    std::size_t readAt(std::uint64_t offset, void* buffer, std::size_t size) const;
    void write(const void* data, std::size_t size);
    void write(std::string_view data) { write(data.data(), data.size()); }
    void seek(std::uint64_t offset);
    std::uint64_t size() const;
    /// Truncates the file or extends it with zeros. The position stays.
    void truncate(std::uint64_t size);
    void flushToDisk();
    /// Closes the file, and throws errors that the destructor would ignore.
    void close();

private:
    Path path_;
    Descriptor descriptor_;
};

/// An exclusive lock on a file, released by the destructor. Excludes other threads and other programs.
/// Creates the file if missing and leaves it there.
class FileLock {
public:
    /// Waits for the lock, and tries again every `pollSeconds`. Before each new attempt, calls `beforeRetry`,
    /// which may throw to give up, as checkCancellation() does.
    explicit FileLock(const Path& file, const std::function<void()>& beforeRetry = {},
                      double pollSeconds = 0.05);

private:
    bool tryLock(const Path& file);
    Descriptor descriptor_;
};

/// A private folder that is deleted, with everything in it, by the destructor.
class TemporaryFolder {
public:
    explicit TemporaryFolder(std::string_view prefix = "lavena");
    /// Creates one next to `target`, for files that are to replace it once they are complete.
    static TemporaryFolder beside(const Path& target);
    TemporaryFolder(TemporaryFolder&& other) noexcept;
    TemporaryFolder& operator=(TemporaryFolder&&) = delete;
    ~TemporaryFolder();
    const Path& path() const { return path_; }
    Path operator/(std::string_view name) const { return path_ / name; }

private:
    /// Distinguishes the constructor for a folder that exists from the one that gets a prefix.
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
