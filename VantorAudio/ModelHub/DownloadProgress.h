#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <variant>

namespace vantor {

/// How models are fetched.
struct DownloadConfig {
    double timeout = 1800; ///< seconds of silence that a request may last
    /// Each window of `stallWindow` seconds must bring so many bytes. 0 in either turns the rule off.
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
    std::string modelName; ///< empty: all are open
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
/// Called on the thread that asked for the operation, which never waits for it.
using ProgressHandler = std::function<void(const DownloadProgress&)>;

/// Gets the bytes that a file has so far, those of an earlier attempt included.
using BytesHandler = std::function<void(std::int64_t written)>;

/// Reports a download that is a part of something longer.
struct ProgressReporter {
    ProgressHandler handler;
    double downloadPhaseWeight = 1; ///< the download's share of the whole

    void reportDownload(int completedFiles, int totalFiles, std::int64_t completedBytes,
                        std::int64_t totalBytes) const;
    /// For the file `fileIndex`, when those before it hold `baseBytes`. Empty without a handler.
    BytesHandler liveBytesCallback(std::int64_t baseBytes, std::int64_t totalBytes, int fileIndex,
                                   int totalFiles) const;
};

/// One fraction that never falls, over several files that arrive at the same time. Any thread; the handler is
/// called under its lock.
class ConcurrentProgress {
public:
    ConcurrentProgress(ProgressReporter reporter, std::int64_t totalBytes, int totalFiles);

    /// Must not outlive this object. Empty without a handler.
    BytesHandler liveBytesCallback(int fileIndex);
    /// `bytes` as listed. Returns how many files are complete now.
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
