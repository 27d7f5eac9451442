#include "Platform/System/Files.h"

#include "Platform/System/Folders.h"
#include "Platform/System/Random.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <fmt/format.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>
#include <utility>

namespace platform {
namespace {

constexpr mode_t privateFileMode = 0600, privateFolderMode = 0700;
/// The access rights that a copy takes over from the original: only those of the owner, or all.
constexpr mode_t ownerPermissions = 0700, allPermissions = 07777;

FileError::Case caseOf(int number) {
    switch (number) {
    case ENOENT:
        return FileError::Case::notFound;
    case EEXIST:
    case ENOTEMPTY:
        return FileError::Case::exists;
    case EACCES:
    case EPERM:
    case EROFS:
        return FileError::Case::denied;
    case ENOSPC:
    case EDQUOT:
        return FileError::Case::noSpace;
    case ENOTDIR:
        return FileError::Case::notAFolder;
    case EISDIR:
        return FileError::Case::isAFolder;
    default:
        return FileError::Case::other;
    }
}

const char* reason(int number) {
    const char* text = strerrordesc_np(number); // never translated, unlike strerror()
    return text ? text : "Unknown error";
}

[[noreturn]] void fail(std::string_view operation, const Path& path, int number = errno) {
    throw FileError(operation, path, number);
}

files::Info infoOf(const struct stat& status) {
    files::Info info;
    info.isFolder = S_ISDIR(status.st_mode);
    info.isFile = S_ISREG(status.st_mode);
    info.isLink = S_ISLNK(status.st_mode);
    info.size = static_cast<std::uint64_t>(status.st_size);
    info.modified = {static_cast<double>(status.st_mtim.tv_sec) +
                     static_cast<double>(status.st_mtim.tv_nsec) * 1e-9};
    info.device = status.st_dev;
    info.inode = status.st_ino;
    return info;
}

/// Returns the folder that contains the entry: "." for a bare name.
Path folderOf(const Path& path) { return path.has_parent_path() ? path.parent_path() : Path("."); }

/// Temporary files that are about to replace others have this prefix, followed by 12 of the letters below.
constexpr std::string_view temporaryPrefix = ".lavena-";
constexpr std::string_view letters = "abcdefghijklmnopqrstuvwxyz0123456789";

/// Returns an unused name next to `path`.
Path unusedNameBeside(const Path& path) {
    std::string name(temporaryPrefix);
    unsigned char random[12];
    fillRandom(random, sizeof random);
    for (unsigned char byte : random) name += letters[byte % letters.size()];
    return folderOf(path) / name;
}

bool isTemporaryName(const std::string& name) {
    return name.size() == temporaryPrefix.size() + 12 && name.starts_with(temporaryPrefix) &&
           name.find_first_not_of(letters, temporaryPrefix.size()) == name.npos;
}

/// Returns the end of a chain of links, whether it exists or not.
Path followingLinks(Path path) {
    std::error_code failure;
    for (int links = 0; links < 40; ++links) { // the system's own limit
        Path next = std::filesystem::read_symlink(path, failure);
        if (failure) return path;
        path = folderOf(path) / next; // an absolute `next` replaces the folder
    }
    fail("follow the links of", path, ELOOP);
}

void flushFolder(const Path& folder) {
    // Errors don't matter: some file systems can't flush a folder, and the file itself is safe by now.
    fsync(Descriptor(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)).get());
}

/// Removes the incomplete result of a failed operation.
class TemporaryPath {
public:
    explicit TemporaryPath(Path path) : path_(std::move(path)) {}
    TemporaryPath(TemporaryPath&& other) noexcept : path_(std::exchange(other.path_, Path())) {}
    ~TemporaryPath() {
        std::error_code ignored;
        if (!path_.empty()) std::filesystem::remove_all(path_, ignored);
    }
    const Path& path() const { return path_; }
    void keep() { path_.clear(); }

private:
    Path path_;
};

/// Reads `size` bytes, or fewer if the file ends. Calls `readMore`, which may read only a part, with the
/// number of bytes read so far.
template<class ReadMore>
std::size_t readFully(const Path& path, std::size_t size, const ReadMore& readMore) {
    std::size_t done = 0;
    while (done < size) {
        const ssize_t got = readMore(done);
        if (got == 0) break;
        if (got > 0)
            done += static_cast<std::size_t>(got);
        else if (errno != EINTR)
            fail("read", path);
    }
    return done;
}

/// Sets the access rights of a new file or folder, which is private until then. Ignores errors, because some
/// disks can't store access rights.
void setPermissions(const Path& path, mode_t permissions) { chmod(path.c_str(), permissions); }

void copyFile(const Path& from, const Path& to, mode_t permissions) {
    File source(from, File::Mode::read);
    File target(to, File::Mode::create);
    std::string buffer(1 << 20, '\0');
    while (std::size_t size = source.read(buffer.data(), buffer.size())) target.write(buffer.data(), size);
    setPermissions(to, permissions);
    target.flushToDisk();
    target.close();
}

/// Copies a file, a link or a whole folder to `to`, which must not exist. Keeps the modification times, and
/// the access rights that are also in `permissionMask`.
void copyTree(const Path& from, const Path& to, mode_t permissionMask) {
    struct stat status;
    if (lstat(from.c_str(), &status) != 0) fail("copy", from);
    if (S_ISLNK(status.st_mode)) {
        std::error_code failure;
        std::filesystem::copy_symlink(from, to, failure);
        if (failure) fail("copy", from, failure.value());
        return;
    }
    if (S_ISDIR(status.st_mode)) {
        if (mkdir(to.c_str(), privateFolderMode) != 0) fail("create", to);
        for (const Path& entry : files::list(from)) copyTree(entry, to / entry.filename(), permissionMask);
        setPermissions(to, status.st_mode & permissionMask);
    } else if (S_ISREG(status.st_mode)) {
        copyFile(from, to, status.st_mode & permissionMask);
    } else {
        fail("copy", from, EINVAL); // a device or a pipe has no end
    }
    timespec times[] = {status.st_atim, status.st_mtim};
    utimensat(AT_FDCWD, to.c_str(), times, 0); // a wrong date is no reason to fail
}

/// Makes a complete copy next to `to`, which can then replace it atomically.
TemporaryPath copyBeside(const Path& from, const Path& to, mode_t permissionMask) {
    // Refuses to copy a folder into itself, which would never end. Files can't contain their own copy, and a
    // link is copied as a link, wherever it leads.
    if (auto found = files::linkInfo(from); found && found->isFolder) {
        std::error_code failure;
        Path source = std::filesystem::canonical(from, failure);
        Path target = std::filesystem::canonical(folderOf(to), failure);
        const auto [difference, _] = std::ranges::mismatch(source, target);
        const bool isTargetInSource = difference == source.end();
        if (!failure && isTargetInSource) fail("copy a folder into itself:", from, EINVAL);
    }
    TemporaryPath copy(unusedNameBeside(to));
    copyTree(from, copy.path(), permissionMask);
    return copy;
}

/// Renames a file or folder without ever replacing another. Returns 0 or the errno.
int renameNoReplace(const Path& from, const Path& to) {
    if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0) return 0;
    if (errno != EINVAL && errno != ENOSYS) return errno;
    // Many network file systems can't do this in one call. The file then has both names for a moment.
    if (link(from.c_str(), to.c_str()) == 0) {
        unlink(from.c_str());
        return 0;
    }
    if (errno == EEXIST) return EEXIST;
    // For a folder, or without support for hard links, an empty entry reserves the new name first.
    auto source = files::linkInfo(from);
    if (!source) return ENOENT;
    const int flags = O_CREAT | O_EXCL | O_WRONLY | O_CLOEXEC;
    const bool isReserved = source->isFolder
                                ? mkdir(to.c_str(), privateFolderMode) == 0
                                : Descriptor(open(to.c_str(), flags, privateFileMode)).get() >= 0;
    if (!isReserved) return errno;
    if (rename(from.c_str(), to.c_str()) == 0) return 0;
    int error = errno;
    ::remove(to.c_str());
    return error;
}

} // namespace

FileError::FileError(std::string_view operation, Path failedPath, int errorNumber)
    : Error(fmt::format("Can't {} {}: {}", operation, failedPath.native(), reason(errorNumber))),
      kind(caseOf(errorNumber)),
      number(errorNumber),
      path(std::move(failedPath)) {}

namespace files {

std::string read(const Path& file) {
    File source(file, File::Mode::read);
    std::string content;
    // Reading one byte more than the file's size detects the end without growing the buffer. Files in /proc
    // report a size of 0.
    std::size_t room = static_cast<std::size_t>(source.size()) + 1, used = 0;
    for (;;) {
        content.resize(used + room);
        std::size_t got = source.read(content.data() + used, room);
        used += got;
        if (got < room) break;
        room = std::max<std::size_t>(used, 4096);
    }
    content.resize(used);
    return content;
}

std::optional<std::string> readIfPresent(const Path& file) {
    try {
        return read(file);
    } catch (const FileError& error) {
        if (error.number == ENOENT || error.number == ENOTDIR) return std::nullopt;
        throw;
    }
}

std::string readIfPossible(const Path& file) {
    try {
        return read(file);
    } catch (const FileError&) {
        return "";
    }
}

namespace {

/// Removes temporary entries whose last change is more than an hour ago. `lastChange` returns nullopt for an
/// entry to keep. Never throws: what can't be removed now will be tried again next time.
template<class LastChange>
void removeStale(const Path& folder, const LastChange& lastChange) {
    std::error_code listError, ignored;
    for (std::filesystem::directory_iterator entry(folder, listError), end; !listError && entry != end;
         entry.increment(listError)) {
        if (!isTemporaryName(entry->path().filename())) continue;
        const auto found = linkInfo(entry->path());
        const std::optional<Date> changed = found ? lastChange(entry->path(), *found) : std::nullopt;
        if (changed && Date::now() - *changed > 3600) std::filesystem::remove_all(entry->path(), ignored);
    }
}

} // namespace

void removeStaleTemporaryFiles(const Path& folder) {
    removeStale(folder, [](const Path&, const Info& found) {
        return found.isFile ? std::optional(found.modified) : std::nullopt;
    });
}

void removeStaleTemporaryFolders(const Path& folder) {
    removeStale(folder, [](const Path& path, const Info& found) -> std::optional<Date> {
        if (!found.isFolder) return std::nullopt;
        Date last = found.modified;
        try {
            walk(path, [&](const Path&, const Info& inside) {
                last = std::max(last, inside.modified);
                return Walk::into;
            });
        } catch (const FileError&) {
            return std::nullopt; // somebody else is removing it
        }
        return last;
    });
}

void write(const Path& file, std::string_view content) { write(file, content, {}); }

bool write(const Path& file, std::string_view content, const std::function<bool()>& isWanted) {
    struct stat old;
    bool exists = stat(file.c_str(), &old) == 0;
    if (exists && !S_ISREG(old.st_mode) && !S_ISDIR(old.st_mode)) {
        // A device or a pipe, such as "/dev/stdout", is written to and never replaced.
        if (isWanted && !isWanted()) return false;
        File target(file, File::Mode::write);
        target.write(content);
        target.close();
        return true;
    }
    Path place = followingLinks(file);
    TemporaryPath temporary(unusedNameBeside(place));
    File target(temporary.path(), File::Mode::create);
    target.write(content);
    if (exists) setPermissions(temporary.path(), old.st_mode & allPermissions);
    target.flushToDisk();
    target.close();
    if (isWanted && !isWanted()) return false;
    // Callers with `isWanted` don't expect to replace a file that has only appeared in the meantime.
    const bool mayReplace = exists || !isWanted;
    if (mayReplace) {
        if (rename(temporary.path().c_str(), place.c_str()) != 0) fail("write", file);
    } else if (const int error = renameNoReplace(temporary.path(), place)) {
        if (error == EEXIST) return false;
        fail("write", file, error);
    }
    temporary.keep();
    flushFolder(folderOf(place));
    return true;
}

std::optional<Info> info(const Path& path) {
    struct stat status;
    return stat(path.c_str(), &status) == 0 ? std::optional(infoOf(status)) : std::nullopt;
}
std::optional<Info> linkInfo(const Path& path) {
    struct stat status;
    return lstat(path.c_str(), &status) == 0 ? std::optional(infoOf(status)) : std::nullopt;
}
bool exists(const Path& path) { return info(path).has_value(); }
bool isFolder(const Path& path) {
    auto found = info(path);
    return found && found->isFolder;
}
bool isExecutable(const Path& path) {
    auto found = info(path);
    return found && found->isFile && access(path.c_str(), X_OK) == 0;
}

void createFolder(const Path& folder) {
    if (mkdir(folder.c_str(), privateFolderMode) == 0) return;
    int error = errno;
    if (isFolder(folder)) return;
    const bool isBrokenLink =
        error == EEXIST && !files::exists(folder); // to a disk that isn't mounted, perhaps
    if (isBrokenLink) fail("create the folder", folder, ENOENT);
    Path parent = folder.parent_path();
    if (error != ENOENT || parent.empty() || parent == folder) fail("create the folder", folder, error);
    createFolder(parent);
    if (mkdir(folder.c_str(), privateFolderMode) != 0 && !isFolder(folder)) fail("create the folder", folder);
}

void move(const Path& from, const Path& to) {
    int error = renameNoReplace(from, to);
    if (error == EXDEV) { // another file system
        TemporaryPath copied = copyBeside(from, to, allPermissions);
        error = renameNoReplace(copied.path(), to);
        if (error == 0) {
            copied.keep();
            files::remove(from);
        }
    }
    if (error != 0) fail("move", error == EEXIST ? to : from, error);
}

void replace(const Path& from, const Path& to) {
    if (rename(from.c_str(), to.c_str()) == 0) return;
    int error = errno;
    if (error == EXDEV) {
        TemporaryPath copied = copyBeside(from, to, allPermissions);
        replace(copied.path(), to);
        copied.keep();
        files::remove(from);
        return;
    }
    // A non-empty folder, or an entry of a different kind, can't be overwritten. But it can be swapped with
    // the new one and then removed.
    bool occupied = error == ENOTEMPTY || error == EEXIST || error == EISDIR || error == ENOTDIR;
    if (!occupied || renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_EXCHANGE) != 0)
        fail("replace", to, error);
    files::remove(from);
}

void copy(const Path& from, const Path& to) {
    TemporaryPath copied = copyBeside(from, to, ownerPermissions); // only the user can access new files
    if (int error = renameNoReplace(copied.path(), to)) fail("copy to", to, error);
    copied.keep();
}

void linkOrCopy(const Path& file, const Path& to) {
    if (linkat(AT_FDCWD, file.c_str(), AT_FDCWD, to.c_str(), AT_SYMLINK_FOLLOW) == 0) return;
    if (errno == EEXIST) fail("copy to", to, EEXIST);
    files::copy(followingLinks(file), to);
}

bool remove(const Path& path) {
    std::error_code failure;
    auto count = std::filesystem::remove_all(path, failure);
    if (failure) fail("remove", path, failure.value());
    return count > 0;
}

std::vector<Path> list(const Path& folder) {
    std::error_code failure;
    std::vector<Path> entries;
    std::filesystem::directory_iterator next(folder, failure), end;
    while (!failure && next != end) {
        entries.push_back(next->path());
        next.increment(failure);
    }
    if (failure) fail("list", folder, failure.value());
    std::sort(entries.begin(), entries.end(),
              [](const Path& a, const Path& b) { return a.native() < b.native(); });
    return entries;
}

namespace {
/// Visits the entries and everything below them. Returns false if the visitor has stopped.
bool walkEntries(const std::vector<Path>& entries,
                 const std::function<Walk(const Path&, const Info&)>& visitor) {
    for (const Path& entry : entries) {
        auto found = linkInfo(entry);
        if (!found) continue; // removed in the meantime
        Walk answer = visitor(entry, *found);
        if (answer == Walk::stop) return false;
        if (answer == Walk::skip || !found->isFolder) continue;
        std::vector<Path> below;
        try {
            below = list(entry);
        } catch (const FileError&) {
            continue; // an unreadable or vanished folder doesn't hide the others
        }
        if (!walkEntries(below, visitor)) return false;
    }
    return true;
}
} // namespace

void walk(const Path& folder, const std::function<Walk(const Path&, const Info&)>& visitor) {
    walkEntries(list(folder), visitor);
}

std::string expandingTilde(std::string_view path) {
    if (path == "~" || path.starts_with("~/")) return folders::home().string() + std::string(path.substr(1));
    return std::string(path);
}

Path withoutSlash(const Path& path) { return path.has_filename() ? path : path.parent_path(); }

std::optional<Path> joinedSafely(const Path& folder, std::string_view child) {
    if (child.find('\0') != child.npos) return std::nullopt;
    for (std::string_view rest = child;;) {
        auto component = rest.substr(0, rest.find('/'));
        if (component.empty() || component == "." || component == "..") return std::nullopt;
        if (component.size() == rest.size()) return folder / child;
        rest.remove_prefix(component.size() + 1);
    }
}

} // namespace files

File::File(const Path& file, Mode mode) : path_(file) {
    int flags = O_RDONLY;
    switch (mode) {
    case Mode::read:
        break;
    case Mode::write:
        flags = O_WRONLY | O_CREAT;
        break;
    case Mode::append:
        flags = O_WRONLY | O_CREAT | O_APPEND;
        break;
    case Mode::create:
        flags = O_WRONLY | O_CREAT | O_TRUNC; // empties an existing file
        break;
    }
    do descriptor_ = Descriptor(open(file.c_str(), flags | O_CLOEXEC, privateFileMode));
    while (descriptor_.get() < 0 && errno == EINTR);
    if (descriptor_.get() < 0) fail("open", path_);
}

std::size_t File::read(void* buffer, std::size_t size) {
    return readFully(path_, size, [&](std::size_t done) {
        return ::read(descriptor_.get(), static_cast<char*>(buffer) + done, size - done);
    });
}

std::size_t File::readAt(std::uint64_t offset, void* buffer, std::size_t size) const {
    return readFully(path_, size, [&](std::size_t done) {
        return pread(descriptor_.get(), static_cast<char*>(buffer) + done, size - done,
                     static_cast<off_t>(offset + done));
    });
}

void File::write(const void* data, std::size_t size) {
    std::size_t done = 0;
    while (done < size) {
        ssize_t bytesWritten = ::write(descriptor_.get(), static_cast<const char*>(data) + done, size - done);
        if (bytesWritten >= 0)
            done += static_cast<std::size_t>(bytesWritten);
        else if (errno != EINTR)
            fail("write", path_);
    }
}

void File::seek(std::uint64_t offset) {
    if (lseek(descriptor_.get(), static_cast<off_t>(offset), SEEK_SET) < 0) fail("seek in", path_);
}

std::uint64_t File::size() const {
    struct stat status;
    if (fstat(descriptor_.get(), &status) != 0) fail("get the size of", path_);
    return static_cast<std::uint64_t>(status.st_size);
}

void File::truncate(std::uint64_t size) {
    if (ftruncate(descriptor_.get(), static_cast<off_t>(size)) != 0) fail("truncate", path_);
}

void File::flushToDisk() {
    if (fsync(descriptor_.get()) != 0) fail("write", path_);
}

void File::close() {
    const int descriptor = descriptor_.release();
    if (descriptor >= 0 && ::close(descriptor) != 0 && errno != EINTR) fail("write", path_);
}

FileLock::FileLock(const Path& file, const std::function<void()>& beforeRetry, double pollSeconds) {
    while (!tryLock(file)) {
        if (beforeRetry) beforeRetry();
        std::this_thread::sleep_for(std::chrono::duration<double>(pollSeconds));
    }
}

bool FileLock::tryLock(const Path& file) {
    descriptor_ = Descriptor(open(file.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, privateFileMode));
    if (descriptor_.get() < 0) fail("lock", file);
    if (flock(descriptor_.get(), LOCK_EX | LOCK_NB) == 0) return true;
    if (errno != EWOULDBLOCK && errno != EINTR) fail("lock", file);
    return false;
}

TemporaryFolder::TemporaryFolder(std::string_view prefix) {
    std::string name = (folders::temporary() / prefix).string() + "-XXXXXX";
    if (!mkdtemp(name.data())) fail("create the folder", name);
    path_ = name;
}

TemporaryFolder TemporaryFolder::beside(const Path& target) {
    Path place = unusedNameBeside(target);
    if (mkdir(place.c_str(), privateFolderMode) != 0) fail("create", target);
    return TemporaryFolder(Existing{std::move(place)});
}

TemporaryFolder::TemporaryFolder(TemporaryFolder&& other) noexcept
    : path_(std::exchange(other.path_, Path())) {}

TemporaryFolder::~TemporaryFolder() {
    std::error_code ignored; // the system will clear up what can't be removed now
    if (!path_.empty()) std::filesystem::remove_all(path_, ignored);
}

MemoryMap::MemoryMap(const Path& file) {
    const Descriptor descriptor(open(file.c_str(), O_RDONLY | O_CLOEXEC));
    struct stat status;
    if (descriptor.get() < 0 || fstat(descriptor.get(), &status) != 0) fail("open", file);
    if (S_ISDIR(status.st_mode)) fail("open", file, EISDIR);
    if (status.st_size == 0) return;
    size_ = static_cast<std::size_t>(status.st_size);
    void* address = mmap(nullptr, size_, PROT_READ, MAP_PRIVATE, descriptor.get(), 0);
    if (address == MAP_FAILED) fail("open", file);
    data_ = static_cast<const std::byte*>(address);
}

MemoryMap::MemoryMap(MemoryMap&& other) noexcept
    : data_(std::exchange(other.data_, nullptr)), size_(std::exchange(other.size_, 0)) {}

MemoryMap& MemoryMap::operator=(MemoryMap&& other) noexcept {
    std::swap(data_, other.data_);
    std::swap(size_, other.size_);
    return *this;
}

MemoryMap::~MemoryMap() {
    if (data_) munmap(const_cast<std::byte*>(data_), size_);
}

} // namespace platform
