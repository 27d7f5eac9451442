#include "LavenaCore/Transcripts/TranscriptFiles.h"

#include "Platform/System/Files.h"
#include "Platform/System/Folders.h"
#include "Platform/System/Random.h"
#include "Platform/Text/Characters.h"
#include "Platform/Text/Forms.h"
#include "Platform/Text/WhiteSpace.h"

#include <cerrno>

namespace lavena::TranscriptFiles {

namespace {

constexpr std::size_t maxTitleCharacters = 120;
constexpr std::size_t maxNameBytes = 255; // bytes that a file name may have

/// Removes spaces, full stops and hyphens from both ends.
std::string_view trimmed(std::string_view title) {
    const std::size_t begin = title.find_first_not_of(" .-");
    if (begin == title.npos) return {};
    return title.substr(begin, title.find_last_not_of(" .-") - begin + 1);
}

/// Returns the title as part of a file name.
std::string cleaned(std::string title, std::size_t maxBytes) {
    for (char& byte : title)
        if (std::string_view(":/\\\n\r\t").find(byte) != std::string_view::npos) byte = '-';
    std::vector<std::string_view> words = platform::text::split(title, " ");
    std::erase(words, "");
    const std::string spaced = platform::text::joined(words, " ");
    std::string_view cut = platform::text::prefix(spaced, maxTitleCharacters);
    while (cut.size() > maxBytes) cut = platform::text::droppingLast(cut, 1);
    return std::string(trimmed(cut));
}

/// Replaces the characters that a disk may refuse in file names if it was formatted for a camera or another
/// operating system. "Why?" becomes "Why-". cleaned() has already replaced ":" and "\".
std::string portable(std::string name) {
    for (char& byte : name)
        if (static_cast<unsigned char>(byte) < ' ' ||
            std::string_view("\"*<>?|").find(byte) != std::string_view::npos)
            byte = '-';
    return name;
}

/// Returns whether this system error may mean that the disk refuses a file's name. The drivers of such disks
/// report it with different errors.
bool isRefusedName(int number) { return number == EINVAL || number == ENOENT || number == EPERM; }

/// Runs the operation with the given file. If the disk refuses the file's name, runs the operation again with
/// the portable name. Returns the path with which it succeeded.
template<class Operation>
platform::Path withPortableNameIfRefused(const platform::Path& file, const Operation& operation) {
    try {
        operation(file);
    } catch (const platform::FileError& error) {
        const platform::Path portableFile = file.parent_path() / portable(file.filename());
        if (!isRefusedName(error.number) || portableFile == file) throw;
        operation(portableFile);
        return portableFile;
    }
    return file;
}

/// Moves the file in two steps. On a disk that ignores case, a new name that differs only in case is the same
/// file, which can't be moved onto itself.
void moveVia(const platform::Path& temporary, const platform::Path& from, const platform::Path& to) {
    platform::files::move(from, temporary);
    try {
        platform::files::move(temporary, to);
    } catch (const platform::FileError&) {
        platform::files::move(temporary, from);
        throw;
    }
}

} // namespace

platform::Path defaultFolder() { return platform::folders::documents() / "Lavena"; }

std::string fileName(const Meeting& meeting) {
    using platform::text::replacing;
    const std::string start = replacing(meeting.clockTime(meeting.startedAt), "T", " ");
    const std::string date = replacing(start, ":", "-");
    // The application's own titles end with the start time, which is already in the name.
    const std::string startWithoutSeconds = start.substr(0, start.rfind(':'));
    const std::size_t maxTitleBytes = maxNameBytes - date.size() - std::string_view(" .md").size();
    const std::string title = cleaned(replacing(meeting.title, startWithoutSeconds, ""), maxTitleBytes);
    return date + (title.empty() ? "" : " " + title) + ".md";
}

platform::Path file(const Meeting& meeting, const platform::Path& folder) {
    const std::string name = fileName(meeting);
    std::error_code ignored;
    if (!std::filesystem::exists(folder / name, ignored))
        if (platform::Path portableFile = folder / portable(name);
            std::filesystem::exists(portableFile, ignored))
            return portableFile;
    return folder / name;
}

std::optional<platform::Path> write(std::string_view text, const platform::Path& file,
                                    const std::optional<std::string>& before) {
    namespace files = platform::files;
    files::createFolder(file.parent_path());
    files::removeStaleTemporaryFiles(file.parent_path());
    bool isWritten = false;
    const platform::Path written = withPortableNameIfRefused(file, [&](const platform::Path& target) {
        const auto isUnchanged = [&] { return files::readIfPresent(target) == before; };
        isWritten = files::write(target, text, isUnchanged);
    });
    return isWritten ? std::optional(written) : std::nullopt;
}

platform::Path rename(const platform::Path& file, const Meeting& meeting) {
    const platform::Path folder = file.parent_path();
    const std::string before = file.filename(), after = fileName(meeting);
    if (before == after || before == portable(after)) return file;
    const bool differsOnlyInCase = platform::text::lowercased(before) == platform::text::lowercased(after);
    try {
        return withPortableNameIfRefused(folder / after, [&](const platform::Path& target) {
            if (differsOnlyInCase && platform::files::exists(target))
                moveVia(folder / (".lavena-rename-" + platform::uuid() + ".md"), file, target);
            else
                platform::files::move(file, target);
        });
    } catch (const platform::FileError&) {
        return file; // usually because another file has the name
    }
}

} // namespace lavena::TranscriptFiles
