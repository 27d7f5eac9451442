#pragma once

#include "LavenaCore/Records/Meeting.h"
#include "Platform/System/Path.h"

#include <cstdint>
#include <map>
#include <mutex>

namespace lavena {

/// In which time zone each transcript file was made. Its name and its dates keep to that: so it is found
/// again after a journey, or on another computer. Stands in a small file beside the database; what isn't
/// there goes by this computer's zone. Any thread; nothing throws.
class TranscriptZones {
public:
    explicit TranscriptZones(const platform::Path& databaseFolder);

    /// The meeting with the offset of its file.
    Meeting placed(Meeting meeting) const;
    /// The same, and settles it for a meeting that has none: it gets that of this computer, now.
    Meeting keep(const Meeting& meeting);
    void remove(const Meeting& meeting);

private:
    void read();
    void write() const;

    const platform::Path file_;
    mutable std::mutex mutex_;
    /// Seconds east of UTC, by the meeting's start: another database may have the same ids.
    std::map<std::int64_t, int> offsets_;
};

} // namespace lavena
