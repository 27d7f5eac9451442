#include "VantorAudio/ModelHub/DownloadProgress.h"

#include <algorithm>
#include <utility>

namespace vantor {
namespace {

/// Returns which part of a download is complete, from 0 to 1. If the total number of bytes is unknown, counts
/// the files instead.
double fraction(double completedBytes, std::int64_t totalBytes, int completedFiles, int totalFiles) {
    if (totalFiles < 1) return 1;
    const double done =
        totalBytes >= 1 ? completedBytes / double(totalBytes) : double(completedFiles) / totalFiles;
    return std::min(1.0, done);
}

} // namespace

void ProgressReporter::reportDownload(int completedFiles, int totalFiles, std::int64_t completedBytes,
                                      std::int64_t totalBytes) const {
    if (!handler) return;
    const double done = fraction(double(completedBytes), totalBytes, completedFiles, totalFiles);
    handler({downloadPhaseWeight * done, downloadPhase::Downloading{completedFiles, totalFiles}});
}

BytesHandler ProgressReporter::liveBytesCallback(std::int64_t baseBytes, std::int64_t totalBytes,
                                                 int fileIndex, int totalFiles) const {
    if (!handler) return {};
    return [=, *this](std::int64_t written) {
        if (totalBytes < 1) return;
        const double done = fraction(double(baseBytes) + double(written), totalBytes, fileIndex, totalFiles);
        handler({downloadPhaseWeight * done, downloadPhase::Downloading{fileIndex, totalFiles}});
    };
}

ConcurrentProgress::ConcurrentProgress(ProgressReporter reporter, std::int64_t totalBytes, int totalFiles)
    : reporter_(std::move(reporter)), totalBytes_(totalBytes), totalFiles_(totalFiles) {}

BytesHandler ConcurrentProgress::liveBytesCallback(int fileIndex) {
    if (!reporter_.handler) return {};
    return [this, fileIndex](std::int64_t written) {
        if (totalBytes_ <= 0) return;
        std::lock_guard lock(mutex_);
        inFlightBytes_[fileIndex] = written;
        emit();
    };
}

int ConcurrentProgress::fileCompleted(int fileIndex, std::int64_t bytes) {
    std::lock_guard lock(mutex_);
    inFlightBytes_.erase(fileIndex);
    completedBytes_ += double(std::max<std::int64_t>(bytes, 0));
    ++completedFiles_;
    emit();
    return completedFiles_;
}

void ConcurrentProgress::emit() {
    double bytes = completedBytes_;
    for (const auto& [file, written] : inFlightBytes_) bytes += double(written);
    // A file that starts again doesn't reduce the overall progress.
    maxFraction_ = std::max(maxFraction_, reporter_.downloadPhaseWeight *
                                              fraction(bytes, totalBytes_, completedFiles_, totalFiles_));
    if (reporter_.handler)
        reporter_.handler({maxFraction_, downloadPhase::Downloading{completedFiles_, totalFiles_}});
}

} // namespace vantor
