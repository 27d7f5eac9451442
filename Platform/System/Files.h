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

/// Files and folders. What the system stores is for its user alone: new files have mode 0600, new folders
/// 0700. Every function throws FileError unless it says otherwise.
namespace files {

std::string read(const Path& file);
/// Nothing when the file does not exist; every other failure throws.
std::optional<std::string> readIfPresent(const Path& file);
/// Empty when the file can't be read, for whatever reason; never throws.
std::string readIfPossible(const Path& file);

/// Replaces the file in one step: whoever reads sees the old content or the new one, and a failure leaves the
/// old file whole. Flushed to the disk. An existing file keeps its mode; a link is followed.
void write(const Path& file, std::string_view content);
/// The same, if `isWanted` says so in the last moment, when all that takes long is done. Where there was no
/// file, it replaces none that others have made by then. Tells whether it was written.
bool write(const Path& file, std::string_view content, const std::function<bool()>& isWanted);
/// Removes the files that writes into the folder left there when they were killed more than an hour ago.
/// Never throws.
void clearAbandoned(const Path& folder);
/// The same for whole folders: those of TemporaryFolder::beside().
void clearAbandonedFolders(const Path& folder);

struct Info {
    bool isFolder = false;
    bool isFile = false;
    bool isLink = false; ///< only from `linkInfo`
    std::uint64_t size = 0;
    Date modified;
    std::uint64_t device = 0;
    std::uint64_t inode = 0; ///< with `device`, tells whether two paths are one file
};
/// Follows links. Nothing when the path can't be looked at. Never throws.
std::optional<Info> info(const Path& path);
std::optional<Info> linkInfo(const Path& path);
bool exists(const Path& path);
bool isFolder(const Path& path);
/// A file, or a link to one, that the user may run.
bool isExecutable(const Path& path);

/// Makes the folder and its parents; one that exists is fine.
void createFolder(const Path& folder);

/// Never overwrites: fails with `exists` when the target is there, also when it appears meanwhile.
void move(const Path& from, const Path& to);
/// Takes the target's place in one step; across devices it copies beside the target first.
void replace(const Path& from, const Path& to);
/// Copies a file or a whole folder. Never overwrites; nobody sees half a copy.
void copy(const Path& from, const Path& to);
/// Gives a large file a second name, and copies it only where the file system can't do that. Such files are
/// replaced, never changed in place: both names would show it. Follows links; never overwrites.
void copyOrShare(const Path& file, const Path& to);

/// Removes a file, a link or a whole folder. False when nothing was there.
bool remove(const Path& path);

/// The entries of one folder, sorted by name.
std::vector<Path> list(const Path& folder);

enum class Walk { into, past, stop };
/// Visits everything below the folder, parents first, siblings by name; links are not followed. The visitor's
/// answer `past` does not descend into the folder just shown. Folders below that can't be read count as
/// empty.
void walk(const Path& folder, const std::function<Walk(const Path&, const Info&)>& visitor);

/// "~" and "~/…" become the home folder; any other text stays.
std::string expandingTilde(std::string_view path);
/// `child` joined to `folder` if it is relative, not empty and has no empty, "." or ".." component and no
/// NUL. Names from the network go through here before any file action.
std::optional<Path> joinedSafely(const Path& folder, std::string_view child);
/// "folder/" is "folder": only so does a path have a last name, an ending and the right parent.
Path withoutSlash(const Path& path);

} // namespace files

/// An open file, closed by its destructor. One thread at a time.
class File {
public:
    enum class Mode {
        read,
        write,  ///< created if missing, kept as it is, position at the start
        append, ///< created if missing, all writes go to its end
        create, ///< created or emptied
    };
    File(const Path& file, Mode mode);

    /// Fewer bytes than asked only at the end; 0 at the end.
    std::size_t read(void* buffer, std::size_t size);
    /// The same from any place of a file, which moves nothing: for any number of threads.
    std::size_t readAt(std::uint64_t offset, void* buffer, std::size_t size) const;
    void write(const void* data, std::size_t size);
    void write(std::string_view data) { write(data.data(), data.size()); }
    void seek(std::uint64_t offset);
    std::uint64_t size() const;
    /// Cuts or extends with zeros; the position stays.
    void truncate(std::uint64_t size);
    void flushToDisk();
    /// Reports what the destructor would swallow.
    void close();

private:
    Path path_;
    Descriptor descriptor_;
};

/// Holds an exclusive lock on a file between threads and between programs; the file is made if missing and
/// stays.
class FileLock {
public:
    /// Asks for the lock every `pollSeconds` until it is free. `shouldStop` is called in between and may
    /// throw to leave, as checkCancellation() does.
    explicit FileLock(const Path& file, const std::function<void()>& shouldStop = {},
                      double pollSeconds = 0.05);

private:
    bool tryTake(const Path& file);
    Descriptor descriptor_;
};

/// A private folder that is removed with everything in it.
class TemporaryFolder {
public:
    explicit TemporaryFolder(std::string_view prefix = "lavena");
    /// One on the same file system, for what is to take the place of `target` when it is complete.
    static TemporaryFolder beside(const Path& target);
    TemporaryFolder(TemporaryFolder&& other) noexcept;
    TemporaryFolder& operator=(TemporaryFolder&&) = delete;
    ~TemporaryFolder();
    const Path& path() const { return path_; }
    Path operator/(std::string_view name) const { return path_ / name; }

private:
    struct Made {
        Path path;
    };
    explicit TemporaryFolder(Made made) : path_(std::move(made.path)) {}
    Path path_;
};

/// A file's bytes, mapped read-only. An empty file gives an empty view. Shared freely between threads.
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
