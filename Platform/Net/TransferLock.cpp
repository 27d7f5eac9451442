#include "Platform/Net/TransferLock.h"

#include "Platform/Tasks/Cancellation.h"

#include <algorithm>
#include <charconv>
#include <string>

namespace platform {

namespace {

/// Reads the progress from the lock file, which contains it as a percentage.
std::optional<double> readProgress(const Path& file) {
    const std::string text = files::readIfPresent(file).value_or("");
    int percent = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), percent);
    if (error != std::errc() || percent < 0 || percent > 100) return std::nullopt;
    return percent / 100.0;
}

/// Writes the progress into the lock file. Doesn't replace the file, as a new one would be a different lock.
void writeProgress(const Path& file, const std::string& text) {
    try {
        File lock(file, File::Mode::write);
        lock.truncate(0);
        lock.write(text);
    } catch (const FileError&) {
        // Those that wait just don't see the progress.
    }
}

FileLock acquire(const Path& file, const std::function<void(std::optional<double>)>& onWait) {
    bool hasWaited = false;
    std::optional<double> last;
    const auto beforeRetry = [&] {
        checkCancellation();
        if (!onWait) return;
        const auto fraction = readProgress(file);
        if (hasWaited && fraction == last) return;
        hasWaited = true;
        last = fraction;
        onWait(fraction);
    };
    return FileLock(file, beforeRetry);
}

} // namespace

TransferLock::TransferLock(const Path& file, const std::function<void(std::optional<double>)>& onWait)
    : file_(file), lock_(acquire(file, onWait)) {
    writeProgress(file_, ""); // removes the progress of the previous holder
}

void TransferLock::report(double fraction) const {
    const int percent = fraction > 0 ? int(std::min(fraction, 1.0) * 100) : 0;
    std::lock_guard lock(mutex_);
    if (percent == lastPercent_) return;
    lastPercent_ = percent;
    writeProgress(file_, std::to_string(percent));
}

} // namespace platform
