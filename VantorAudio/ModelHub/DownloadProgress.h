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
    double timeout = 1800; ///< seconds without any data before a request fails
    /// A transfer that gets fewer bytes in `stallWindow` seconds has stalled. 0 in either disables the check.
    std::int64_t minStallBytes = 1'048'576;
    double stallWindow = 120;
    int maxConcurrentFiles = 4; ///< below 1: one at a time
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
struct Compiling {
    std::string modelName; ///< empty: all models are loaded
    bool operator==(const Compiling&) const = default;
};
} // namespace downloadPhase
using DownloadPhase =
    std::variant<downloadPhase::Listing, downloadPhase::Downloading, downloadPhase::Compiling>;

struct DownloadProgress {
    double fractionCompleted = 0; ///< of the whole operation
    DownloadPhase phase;
    bool operator==(const DownloadProgress&) const = default;
};
/// Called on the thread that started the operation. Transfers don't wait for it.
using ProgressHandler = std::function<void(const DownloadProgress&)>;

/// Receives the number of bytes that a file has so far, including those from earlier attempts.
using BytesHandler = std::function<void(std::int64_t written)>;

/// Reports the progress of a download that is part of a longer operation.
struct ProgressReporter {
    ProgressHandler handler;
    double downloadPhaseWeight = 1; ///< the download's share of the whole

    void reportDownload(int completedFiles, int totalFiles, std::int64_t completedBytes,
                        std::int64_t totalBytes) const;
    /// Returns a callback for the file `fileIndex`; those before have `baseBytes`. Empty without a handler.
    BytesHandler liveBytesCallback(std::int64_t baseBytes, std::int64_t totalBytes, int fileIndex,
                                   int totalFiles) const;
};

/// Combines files that are downloaded at the same time into one fraction, which never decreases. Thread-safe;
/// holds its lock while it calls the handler.
class ConcurrentProgress {
public:
    ConcurrentProgress(ProgressReporter reporter, std::int64_t totalBytes, int totalFiles);

    /// Returns a callback that must not outlive this object. Empty without a handler.
    BytesHandler liveBytesCallback(int fileIndex);
    /// `bytes` is the file's size in the listing. Returns how many files are complete now.
    int fileCompleted(int fileIndex, std::int64_t bytes);

private:
    void emit();

    const ProgressReporter reporter_;
    const std::int64_t totalBytes_;
    const int totalFiles_;
    std::mutex mutex_;
    std::map<int, std::int64_t> inFlightBytes_;
    double completedBytes_ = 0;
    int completedFiles_ = 0;
    double maxFraction_ = 0;
};

} // namespace vantor
