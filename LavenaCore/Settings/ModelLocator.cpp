#include "LavenaCore/Settings/ModelLocator.h"

#include "Platform/System/Files.h"

#include <algorithm>

namespace lavena::ModelLocator {

namespace {

namespace files = platform::files;

platform::Path modelRoot(const platform::Path& base) { return base / "models" / repo; }

} // namespace

platform::Path downloadBase(const platform::Path& databasePath) {
    return databasePath.parent_path() / "models";
}

bool hasTokenizer(const platform::Path& base) {
    bool isFound = false;
    try {
        files::walk(base / "models", [&](const platform::Path& path, const files::Info&) {
            // Skip the many files of the Whisper models, which have no tokenizers.
            if (path == modelRoot(base)) return files::Walk::skip;
            isFound = path.filename() == "tokenizer.json";
            return isFound ? files::Walk::stop : files::Walk::into;
        });
    } catch (const platform::FileError&) {
        return false; // nothing has been downloaded yet
    }
    return isFound;
}

std::optional<platform::Path> localFolder(std::string_view variant, const platform::Path& base) {
    std::vector<platform::Path> folders;
    try {
        folders = files::list(modelRoot(base));
    } catch (const platform::FileError&) {
        return std::nullopt; // nothing has been downloaded yet
    }
    // If the folders of several makers match, prefer OpenAI's.
    std::stable_partition(folders.begin(), folders.end(), [](const platform::Path& folder) {
        return folder.filename().string().starts_with("openai");
    });
    for (const platform::Path& folder : folders)
        if (folder.filename().string().ends_with(variant) &&
            !files::exists(folder / ".incomplete") && // the hub client's mark for an incomplete download
            files::exists(folder / "AudioEncoder.mlmodelc") &&
            files::exists(folder / "TextDecoder.mlmodelc") &&
            files::exists(folder / "MelSpectrogram.mlmodelc"))
            return folder;
    return std::nullopt;
}

std::uint64_t downloadedBytes(std::string_view variant, const platform::Path& base) {
    const std::string endOfFolder = std::string(variant) + "/";
    std::uint64_t bytes = 0;
    try {
        files::walk(modelRoot(base), [&](const platform::Path& path, const files::Info& info) {
            // Partial files count, too. They are in other folders that also end with the variant's name.
            if (info.isFile && path.string().find(endOfFolder) != std::string::npos) bytes += info.size;
            return files::Walk::into;
        });
    } catch (const platform::FileError&) {
        // Nothing has been downloaded yet.
    }
    return bytes;
}

} // namespace lavena::ModelLocator
