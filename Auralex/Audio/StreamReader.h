#pragma once

#include "Platform/Tasks/Stream.h"

#include <functional>
#include <memory>
#include <optional>
#include <utility>

namespace auralex {

/// The reading end of a stream. When its last copy is destroyed, `onTermination` runs and can stop the
/// writer. That happens even if the stream wasn't read to the end.
template<class T>
class StreamReader {
public:
    StreamReader(platform::Stream<T> stream, std::function<void()> onTermination)
        : stream_(std::move(stream)),
          termination_(nullptr, [action = std::move(onTermination)](void*) { action(); }) {}

    /// Waits for the next value. At the end, returns nothing or throws the exception that ended the stream.
    /// Throws CancellationError if the current task is cancelled.
    std::optional<T> next() { return stream_.next(); }

private:
    platform::Stream<T> stream_;
    std::shared_ptr<void> termination_; ///< a null pointer, whose deleter calls `onTermination`
};

} // namespace auralex
