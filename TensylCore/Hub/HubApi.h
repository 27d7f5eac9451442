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

struct HubSettings {
    /// Where the mirror lies; else the user's documents, "huggingface".
    std::optional<platform::Path> downloadBase = {};
    /// Else HF_TOKEN, then HUGGING_FACE_HUB_TOKEN, if not empty. An empty text means: none.
    std::optional<std::string> hfToken = {};
    /// Else HF_ENDPOINT, else the public hub.
    std::optional<std::string> endpoint = {};
    /// Kept for callers; a transfer never outlives its program here.
    bool useBackgroundSession = false;
    /// Else each snapshot asks whether there is a network, unless the hub may be reached without one.
    std::optional<bool> useOfflineMode = {};
    /// For a model that can't be loaded: snapshots read the files that are there, where they else trust their
    /// records, and fetch those that are not the hub's.
    bool provesFiles = false;
    /// How long the hub may say nothing before it counts as gone.
    double silenceSeconds = 60;
};

/// The model hub and its mirror on this computer. Settings never change after construction; any thread.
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
        std::string description() const; ///< "models/owner/name"
        /// {"id": …, "type": …}. Reading throws platform::JsonError.
        platform::Json json() const;
        static Repo fromJson(const platform::Json& json);
    };
    /// "models", "datasets", "spaces": also the folder in the mirror and the segment in addresses.
    static std::string name(RepoType type);
    static std::optional<RepoType> repoType(std::string_view name);

    explicit HubApi(const HubSettings& settings = {});
    /// With nothing set.
    static const HubApi& shared();

    const platform::Path& downloadBase() const { return downloadBase_; }
    const std::string& hfToken() const { return hfToken_; } ///< empty: none
    const std::string& endpoint() const { return endpoint_; }
    bool provesFiles() const { return provesFiles_; }
    /// The endpoint with a path below it, whose last segment is the revision, even if that holds a "/".
    std::string address(const std::string& path, const std::string& revision) const;

    /// Gets the overall progress, on the caller's thread: one unit a file, `throughput` in bytes a second. No
    /// transfer waits for it.
    using ProgressHandler = std::function<void(const platform::Progress&)>;

    /// Brings the files that match any of the globs (all files without globs) into the mirror and returns the
    /// repository's folder there. The old files of a folder stay until all its new ones are here. Without a
    /// network it proves instead that the mirror has them, whole. Throws HubClientError, EnvironmentError,
    /// platform::HttpError, platform::FileError and platform::CancellationError.
    platform::Path snapshot(const Repo& repo, const std::string& revision = "main",
                            const std::vector<std::string>& globs = {},
                            const ProgressHandler& progressHandler = {}) const;

    /// The paths in the repository that match any of the globs, each once; without globs all, as listed.
    std::vector<std::string> getFilenames(const Repo& repo, const std::string& revision = "main",
                                          const std::vector<std::string>& globs = {}) const;

    /// The repository's folder in the mirror, whether it exists or not.
    platform::Path localRepoLocation(const Repo& repo) const;

    /// Reads a JSON file whose top level is an object.
    static Config configuration(const platform::Path& file);

    /// A HEAD request with the token. Follows redirects within the server; one that names a host is the
    /// answer.
    platform::HttpResponse httpHead(const std::string& url) const;

private:
    struct Listing {
        std::vector<std::string> names;
        std::optional<std::string> commit; ///< if the hub tells which one it is
    };
    Listing list(const Repo& repo, const std::string& revision, const std::vector<std::string>& globs) const;
    bool fetchMatches(const Repo& repo, const std::string& revision, const std::vector<std::string>& globs,
                      const ProgressHandler& report) const;
    std::string httpGet(const std::string& url) const;
    platform::HttpRequest request(const std::string& method, const std::string& url) const;

    platform::Path downloadBase_;
    std::string hfToken_;
    std::string endpoint_;
    std::optional<bool> useOfflineMode_;
    bool provesFiles_;
    double silenceSeconds_;
};

} // namespace tensyl
