#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <variant>

namespace vantor {

/// Settings for downloads.
struct DownloadConfig {
    double timeout = 1800; ///< a request fails after this many seconds without any data
    /// A transfer has stalled if it receives fewer than `minStallBytes` in `stallWindow` seconds. Then it is
    /// interrupted and tried again. If either value is 0, that never happens.
    std::int64_t minStallBytes = 1'048'576;
    double stallWindow = 120;
    int maxConcurrentFiles = 4; ///< only for requests with a `subdirectory`; others get one file at a time
    bool operator==(const DownloadConfig&) const = default;
};

namespace downloadPhase {
struct Listing {
    bool operator==(const Listing&) const = default;
};
struct Downloading {
    int completedFiles = 0, totalFiles = 0;
    bool operator==(const Downloading&) const = default;
};
/// Models are compiled when they are loaded.
struct Compiling {
    std::string modelName; ///< the model that is loaded next; empty when all are loaded
    bool operator==(const Compiling&) const = default;
};
} // namespace downloadPhase
/// What is being done: listing the hub's files, downloading them, or compiling the models.
using DownloadPhase =
    std::variant<downloadPhase::Listing, downloadPhase::Downloading, downloadPhase::Compiling>;

struct DownloadProgress {
    double fractionCompleted = 0; ///< fraction of the whole operation
    DownloadPhase phase;
    bool operator==(const DownloadProgress&) const = default;
};
/// Called on the thread that started the operation. A slow handler doesn't delay the transfers.
using ProgressHandler = std::function<void(const DownloadProgress&)>;

/// Receives the number of bytes that a file has so far, including those from earlier attempts.
using BytesHandler = std::function<void(std::int64_t written)>;

/// Reports the progress of a download that is part of a longer operation.
struct ProgressReporter {
    ProgressHandler handler;
    double downloadPhaseWeight = 1; ///< the download's share of the operation, such as 0.5

    /// Reports how many files and bytes are complete.
    void reportDownload(int completedFiles, int totalFiles, std::int64_t completedBytes,
                        std::int64_t totalBytes) const;
    /// Returns a callback that reports the progress while one file is downloaded. `baseBytes` is the size of
    /// the files before it. The callback is empty if there is no handler.
    BytesHandler liveBytesCallback(std::int64_t baseBytes, std::int64_t totalBytes, int fileIndex,
                                   int totalFiles) const;
};

/// Reports the overall progress of files that are downloaded at the same time. The fraction never decreases.
/// Thread-safe, but the reporter's handler must not use this object.
class ConcurrentProgress {
public:
    ConcurrentProgress(ProgressReporter reporter, std::int64_t totalBytes, int totalFiles);

    /// Returns a callback that reports the progress of this file. It must not outlive this object. It is
    /// empty if there is no handler.
    BytesHandler liveBytesCallback(int fileIndex);
    /// Reports that a file is complete. `bytes` is its size according to the hub. Returns how many files are
    /// complete now.
    int fileCompleted(int fileIndex, std::int64_t bytes);

private:
    void emit();

    const ProgressReporter reporter_;
    const std::int64_t totalBytes_;
    const int totalFiles_;
    std::mutex mutex_;
    std::map<int, std::int64_t> inFlightBytes_; ///< bytes of each unfinished file so far, by index
    double completedBytes_ = 0; ///< not an integer, which could overflow if the hub reports impossible sizes
    int completedFiles_ = 0;
    double maxFraction_ = 0;
};

} // namespace vantor
