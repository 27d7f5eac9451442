#include "VantorAudio/OptionScoring/QuorviPackage.h"

#include "VantorAudio/OptionScoring/QuorviManager.h"

#include <set>
#include <system_error>
#include <utility>

namespace vantor {

namespace files = platform::files;
using platform::Path;

namespace {

/// Follows all links in a path. Throws platform::FileError if it leads nowhere.
Path resolved(const Path& path) {
    std::error_code failure;
    Path target = std::filesystem::canonical(path, failure);
    if (failure) throw platform::FileError("follow", path, failure.value());
    return target;
}

bool hasLinks(const Path& folder) {
    bool found = false;
    files::walk(folder, [&](const Path&, const files::Info& info) {
        found = info.isLink;
        return found ? files::Walk::stop : files::Walk::into;
    });
    return found;
}

/// Copies a file or folder, with links replaced by their targets. `ancestors` are the folders that contain
/// it. A link to one of them would be copied for ever, so it causes an error.
void copyResolvingLinks(const Path& from, const Path& to, std::set<Path> ancestors) {
    const Path source = resolved(from);
    if (!files::isFolder(source)) return files::copy(source, to);
    if (!ancestors.insert(source).second)
        throw QuorviError::invalidModel("Package contains a symbolic-link cycle");
    files::createFolder(to);
    for (const Path& entry : files::list(source)) copyResolvingLinks(entry, to / entry.filename(), ancestors);
}

} // namespace

QuorviPackage QuorviPackage::prepare(const Path& package) {
    const Path source = resolved(package);
    if (!hasLinks(source)) return {source, std::nullopt};
    platform::TemporaryFolder folder("quorvi");
    const Path copy = folder.path() / files::withoutSlash(package).filename();
    copyResolvingLinks(source, copy, {});
    return {copy, std::move(folder)};
}

} // namespace vantor
