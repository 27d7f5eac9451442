#pragma once

#include "Platform/System/Path.h"
#include "TensylCore/Hub/HubErrors.h"
#include "TensylCore/Tokenizers/Config.h"

#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace platform {
class Json;
class Progress;
struct HttpRequest;
struct HttpResponse;
} // namespace platform

namespace tensyl {

/// How to reach the model hub, and where to store its files.
struct HubSettings {
    /// The folder for downloaded files; by default "huggingface" in the user's documents.
    std::optional<platform::Path> downloadBase = {};
    /// The access token. By default the environment variable HF_TOKEN or, if that is empty,
    /// HUGGING_FACE_HUB_TOKEN. An empty text means no token.
    std::optional<std::string> hfToken = {};
    /// The hub's address. By default the environment variable HF_ENDPOINT or, without it, the public hub.
    std::optional<std::string> endpoint = {};
    /// Has no effect: downloads end with the program.
    bool useBackgroundSession = false;
    /// Whether `snapshot` only uses files that have been downloaded before. By default, it does so if this
    /// machine has no internet connection, unless the hub is private or behind a proxy, and so may still be
    /// reachable.
    std::optional<bool> useOfflineMode = {};
    /// Whether `snapshot` compares the contents of existing files with the hub's, instead of trusting the
    /// records of their downloads. Useful if a model can't be loaded.
    bool verifiesFiles = false;
    /// How long the hub may stay silent before a request fails. For the contents of files, it is always 10 s.
    double idleTimeoutSeconds = 60;
};

/// Downloads files from the model hub, and keeps a local copy of each repository. Thread-safe.
///
///     HubApi hub({.downloadBase = models});
///     Path folder = hub.snapshot({"owner/name"}, "main", {"*.json"}, [](const Progress& progress) { ... });
class HubApi {
public:
    enum class RepoType { models, datasets, spaces };
    struct Repo {
        std::string id; ///< "owner/name"
        RepoType type = RepoType::models;

        bool operator==(const Repo&) const = default;
        std::string description() const; ///< such as "models/owner/name"
        /// In JSON: {"id": …, "type": …}. `fromJson` throws platform::JsonError.
        platform::Json json() const;
        static Repo fromJson(const platform::Json& json);
    };
    /// Returns "models", "datasets" or "spaces", as in the hub's addresses and the names of local folders.
    static std::string name(RepoType type);
    static std::optional<RepoType> repoType(std::string_view name);

    explicit HubApi(const HubSettings& settings = {});
    /// Returns the instance with default settings.
    static const HubApi& shared();

    const platform::Path& downloadBase() const { return downloadBase_; }
    const std::string& hfToken() const { return hfToken_; } ///< empty without a token
    const std::string& endpoint() const { return endpoint_; }
    bool verifiesFiles() const { return verifiesFiles_; }
    /// Returns the address "HUB/PATH/REVISION". A "/" in the revision is escaped.
    std::string address(const std::string& path, const std::string& revision) const;

    /// Receives the overall progress, on the caller's thread. Each file counts as one unit, and `throughput`
    /// is in bytes per second. During a wait for another program's download, receives that program's progress
    /// in percent. A slow handler doesn't delay the transfers.
    using ProgressHandler = std::function<void(const platform::Progress&)>;

    /// Downloads the files that match any of the globs, such as "*.json", or all files if there are no globs.
    /// Returns the folder of the repository's local copy. The old files in a folder stay until all its new
    /// ones have arrived. Without a network, only checks that the local copy is complete and intact.
    ///
    /// Throws HubClientError, EnvironmentError, platform::HttpError, platform::JsonError, platform::FileError
    /// and platform::CancellationError.
    platform::Path snapshot(const Repo& repo, const std::string& revision = "main",
                            const std::vector<std::string>& globs = {},
                            const ProgressHandler& progressHandler = {}) const;

    /// Returns the paths of the repository's files that match any of the globs, or all paths without globs.
    std::vector<std::string> getFilenames(const Repo& repo, const std::string& revision = "main",
                                          const std::vector<std::string>& globs = {}) const;

    /// Returns the folder of the repository's local copy, whether it exists or not.
    platform::Path localRepoLocation(const Repo& repo) const;

    /// Reads a JSON file whose top level is an object.
    static Config configuration(const platform::Path& file);

    /// Requests only the headers of a file. Follows redirects to other paths on the same server. A redirect
    /// to a full address is returned as the response, because its headers describe the file.
    platform::HttpResponse httpHead(const std::string& url) const;

private:
    struct Listing {
        std::vector<std::string> names;
        std::optional<std::string> commit; ///< absent if the hub doesn't report it
    };
    Listing list(const Repo& repo, const std::string& revision, const std::vector<std::string>& globs) const;
    bool fetchMatchingFiles(const Repo& repo, const std::string& revision,
                            const std::vector<std::string>& globs, const ProgressHandler& report) const;
    std::string httpGet(const std::string& url) const;
    platform::HttpRequest request(const std::string& method, const std::string& url) const;

    platform::Path downloadBase_;
    std::string hfToken_;
    std::string endpoint_;
    std::optional<bool> useOfflineMode_;
    bool verifiesFiles_;
    double idleTimeoutSeconds_;
};

} // namespace tensyl
