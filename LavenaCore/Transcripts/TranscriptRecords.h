#pragma once

#include "LavenaCore/Records/Meeting.h"
#include "Platform/System/Files.h"

#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace lavena {

/// What is known of a meeting's transcript file.
struct TranscriptRecord {
    std::int64_t meetingId = 0;
    std::int64_t startSeconds = 0;     ///< the meeting's, since 1970: another database has the same ids
    int offsetSeconds = 0;             ///< of the clocks by which the file is written, east of UTC
    bool isUnfinished = false;         ///< something is still to be written
    platform::Path file;               ///< where it was last; empty before it is made or found
    std::vector<std::string> versions; ///< digests of all that was written there, the latest at the end
    bool isBegun = false;              ///< not all of the call was there when that was written

    /// Not in another folder, or nowhere.
    bool wasIn(const platform::Path& folder) const { return file == folder / file.filename(); }
    bool operator==(const TranscriptRecord&) const = default;
};

/// The records of the latest meetings. They stand in a file beside the database; where that can't be written,
/// as on a full disk, the object itself still knows them. Any thread; nothing throws.
class TranscriptRecords {
public:
    explicit TranscriptRecords(const platform::Path& databaseFolder);

    /// For a meeting without one, a new record by this computer's clocks.
    TranscriptRecord find(const Meeting& meeting) const;
    void set(const TranscriptRecord& record);
    /// The meeting is to have a file, with more than was written so far. False if a full disk doesn't take
    /// this: then the next start won't know.
    bool expect(const Meeting& meeting);
    /// The file is unfinished, if it was last in this folder.
    void outdate(std::int64_t meetingId, const platform::Path& folder);
    void remove(std::int64_t meetingId);
    /// Asked every minute: also the time to store what a full disk didn't take.
    std::vector<std::int64_t> unfinishedMeetings();

private:
    TranscriptRecord recordOf(const Meeting& meeting) const;
    void store(const TranscriptRecord& record);
    void write();

    const platform::Path file_;
    mutable std::mutex mutex_;
    std::vector<TranscriptRecord> records_;            ///< the latest changed one at the end
    std::optional<platform::FileError::Case> failure_; ///< why the file hasn't them all
};

} // namespace lavena
