#pragma once

#include "LavenaCore/Records/Meeting.h"
#include "Platform/System/Files.h"

#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace lavena {

/// What is known about a meeting's transcript file.
struct TranscriptRecord {
    std::int64_t meetingId = 0;
    /// The start of the meeting, in seconds since 1970. It tells meetings apart if a new database uses the
    /// same ids again.
    std::int64_t startSeconds = 0;
    int offsetSeconds = 0;                   ///< UTC offset of the times in the file, positive to the east
    bool isUnfinished = false;               ///< the file must still be created, updated or renamed
    platform::Path file;                     ///< last known path; empty until the file is created or found
    std::vector<std::string> versionDigests; ///< of texts written to the file, the latest last
    /// Whether Lavena has still to write the meeting's end to the file. During the meeting, this is true even
    /// if the file has everything that was said so far.
    bool lacksMeetingEnd = false;

    /// Returns false if the file was in another folder, or doesn't exist yet.
    bool wasIn(const platform::Path& folder) const { return file == folder / file.filename(); }
    bool operator==(const TranscriptRecord&) const = default;
};

/// The records of the latest meetings, stored in a file beside the database. If that can't be written, for
/// example because the disk is full, they are still kept in memory. Thread-safe; never throws.
class TranscriptRecords {
public:
    explicit TranscriptRecords(const platform::Path& databaseFolder);

    /// Returns the meeting's record, or a new one with this computer's UTC offset.
    TranscriptRecord find(const Meeting& meeting) const;
    void set(const TranscriptRecord& record);
    /// Notes that the meeting needs a file, or more text in it. Returns false if the disk is too full to
    /// store this note, which would then be lost when Lavena ends.
    bool markFileNeeded(const Meeting& meeting);
    /// Marks the meeting's file as unfinished, which means that it must be written again. Does nothing if the
    /// file is in another folder, because Lavena would then create a second file in this one.
    void markUnfinished(std::int64_t meetingId, const platform::Path& folder);
    void remove(std::int64_t meetingId);
    /// Returns the ids of the meetings whose files are unfinished. As this is called every minute, it also
    /// tries again to store the records after a failure.
    std::vector<std::int64_t> unfinishedMeetings();

private:
    TranscriptRecord recordOf(const Meeting& meeting) const;
    void store(const TranscriptRecord& record);
    void write();

    const platform::Path file_;
    mutable std::mutex mutex_;
    std::vector<TranscriptRecord> records_;            ///< the most recently changed one last
    std::optional<platform::FileError::Case> failure_; ///< why the records couldn't be stored
};

} // namespace lavena
