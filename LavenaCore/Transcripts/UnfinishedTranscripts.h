#pragma once

#include "Platform/System/Path.h"

#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace lavena {

/// The meetings whose transcript files are still to be written, or to get another name. Known after a
/// restart, too: each has a small file beside the database, so programs that run at once change none of each
/// other's. Where these can't be written either, as on a full disk, the object itself still knows. Any
/// thread; nothing throws.
class UnfinishedTranscripts {
public:
    /// Where a meeting's file was written last, and for which title.
    struct Place {
        platform::Path folder; ///< empty for one that was never written
        std::string title;

        bool operator==(const Place&) const = default;
    };

    explicit UnfinishedTranscripts(platform::Path databaseFolder);

    std::vector<std::int64_t> meetings() const;
    std::optional<Place> find(std::int64_t meetingId) const;
    /// Changes nothing for a meeting that has an entry.
    void add(std::int64_t meetingId, const Place& place);
    void set(std::int64_t meetingId, const Place& place);
    void remove(std::int64_t meetingId);

private:
    platform::Path file(std::int64_t meetingId) const;
    void store(std::int64_t meetingId, const Place& place);

    const platform::Path folder_;
    mutable std::mutex mutex_;
    std::map<std::int64_t, Place> places_;
};

} // namespace lavena
