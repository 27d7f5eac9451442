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
    /// The mirror's folder; by default "huggingface" in the user's documents.
    std::optional<platform::Path> downloadBase = {};
    /// By default the variable HF_TOKEN or, if empty, HUGGING_FACE_HUB_TOKEN. An empty text means no token.
    std::optional<std::string> hfToken = {};
    /// By default the variable HF_ENDPOINT or, without it, the public hub.
    std::optional<std::string> endpoint = {};
    /// Has no effect; kept for callers. A transfer never outlives its program.
    bool useBackgroundSession = false;
    /// By default, each snapshot checks for a network, unless the hub may be reachable without one.
    std::optional<bool> useOfflineMode = {};
    /// For a model that can't be loaded: snapshots check the contents of existing files instead of trusting
    /// their records, and download those that differ from the hub's.
    bool verifiesFiles = false;
    /// How long the hub may be silent before it counts as unavailable.
    double idleTimeoutSeconds = 60;
};

/// The model hub and its mirror on this computer. Immutable, so it is thread-safe.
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
        /// In JSON: {"id": …, "type": …}. `fromJson` throws platform::JsonError.
        platform::Json json() const;
        static Repo fromJson(const platform::Json& json);
    };
    /// Returns "models", "datasets" or "spaces": also the folder in the mirror and the segment in addresses.
    static std::string name(RepoType type);
    static std::optional<RepoType> repoType(std::string_view name);

    explicit HubApi(const HubSettings& settings = {});
    /// Returns the instance with default settings.
    static const HubApi& shared();

    const platform::Path& downloadBase() const { return downloadBase_; }
    const std::string& hfToken() const { return hfToken_; } ///< empty: none
    const std::string& endpoint() const { return endpoint_; }
    bool verifiesFiles() const { return verifiesFiles_; }
    /// Appends a path and the revision to the endpoint. The revision stays one segment, even with a "/".
    std::string address(const std::string& path, const std::string& revision) const;

    /// Receives the overall progress, on the caller's thread: one unit per file, `throughput` in bytes per
    /// second. Transfers don't wait for it.
    using ProgressHandler = std::function<void(const platform::Progress&)>;

    /// Downloads the files that match any of the globs (without globs, all files) into the mirror and returns
    /// the repository's folder there. A folder's old files stay until all its new ones have arrived. Without
    /// a network, only checks that the mirror has the files, intact. Throws HubClientError, EnvironmentError,
    /// platform::HttpError, platform::FileError and platform::CancellationError.
    platform::Path snapshot(const Repo& repo, const std::string& revision = "main",
                            const std::vector<std::string>& globs = {},
                            const ProgressHandler& progressHandler = {}) const;

    /// Returns the repository's paths that match any of the globs, each once; without globs, all as listed.
    std::vector<std::string> getFilenames(const Repo& repo, const std::string& revision = "main",
                                          const std::vector<std::string>& globs = {}) const;

    /// Returns the repository's folder in the mirror, whether it exists or not.
    platform::Path localRepoLocation(const Repo& repo) const;

    /// Reads a JSON file whose top level is an object.
    static Config configuration(const platform::Path& file);

    /// Sends a HEAD request with the token. Follows redirects within the server; one that names a host is
    /// returned as the response.
    platform::HttpResponse httpHead(const std::string& url) const;

private:
    struct Listing {
        std::vector<std::string> names;
        std::optional<std::string> commit; ///< if the hub reports it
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
