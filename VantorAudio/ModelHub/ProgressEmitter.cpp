#include "VantorAudio/ModelHub/ProgressEmitter.h"

#include <algorithm>

namespace vantor {

ProgressEmitter::ProgressStream ProgressEmitter::startSession() {
    std::lock_guard lock(mutex_);
    if (!stream_) stream_.emplace().push(0);
    return *stream_;
}

void ProgressEmitter::report(double progress) {
    std::lock_guard lock(mutex_);
    if (stream_) stream_->push(progress > 0 ? std::min(progress, 1.0) : 0); // NaN counts as 0
}

void ProgressEmitter::finishSession() {
    std::lock_guard lock(mutex_);
    if (!stream_) return;
    stream_->push(1);
    stream_->finish();
    stream_.reset();
}

void ProgressEmitter::failSession(std::exception_ptr error) {
    std::lock_guard lock(mutex_);
    if (stream_) stream_->finish(error);
    stream_.reset();
}

} // namespace vantor
