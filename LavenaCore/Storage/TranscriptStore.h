#pragma once

#include "LavenaCore/Records/Meeting.h"
#include "LavenaCore/Records/Segment.h"
#include "LavenaCore/Speakers/MeetingSpeakers.h"
#include "Platform/System/Error.h"
#include "Platform/System/Path.h"

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace lavena {

class Database;

/// Thrown if the transcript database can't be used. `full` means that the disk is full.
class StoreError : public platform::Error {
public:
    enum class Case { open, sqlite, full, readOnly };
    explicit StoreError(Case kind, std::string_view message = "");
    Case kind;
};

/// The database of all meetings and their transcripts. Each utterance is stored as a Segment. A process needs
/// only one store. Thread-safe: one operation runs at a time. Several programs may use the file at once. A
/// writer waits up to two seconds for another.
///
/// Every function throws StoreError unless stated otherwise. Writing to a read-only store throws `readOnly`.
class TranscriptStore {
public:
    static constexpr int schemaVersion = 2;

    /// Opens the database. A writable store creates the folder, the file and any missing tables; throws
    /// platform::FileError if the folder can't be created. A read-only store needs an existing file and
    /// changes nothing. If the file isn't writable, the store is always read-only.
    explicit TranscriptStore(const platform::Path& path, bool readOnly = false);
    ~TranscriptStore();
    /// Returns whether the file exists and has its tables. A program that was killed may leave a file without
    /// tables. Throws StoreError if the file can't be read.
    static bool exists(const platform::Path& path);
    TranscriptStore(const TranscriptStore&) = delete;

    bool isReadOnly() const { return readOnly_; }
    const platform::Path& path() const { return path_; }

    Meeting createMeeting(std::string_view title, platform::Date startedAt);
    void endMeeting(std::int64_t id, platform::Date at);         ///< does nothing for an unknown id
    void renameMeeting(std::int64_t id, std::string_view title); ///< does nothing for an unknown id
    /// Deletes everything that belongs to the meeting, if there is one with this id. Its text remains in
    /// SQLite's journal, a file with the latest changes, until that is emptied.
    void deleteMeeting(std::int64_t id);
    /// Empties SQLite's journal, which otherwise remains for as long as any program has the database open.
    /// Returns false if another task or program is using the database, because it shouldn't have to wait for
    /// this. Does nothing if the store is read-only.
    bool truncateJournal();

    std::optional<Meeting> meeting(std::int64_t id);
    std::vector<Meeting> meetings(std::int64_t limit); ///< newest first; a negative limit returns all
    std::optional<Meeting> currentOrLatestMeeting();   ///< the ongoing one, otherwise the newest

    /// Stores a segment and returns it. White space around the text is removed. If any word has a time that
    /// isn't finite, all words are left out.
    Segment append(const NewSegment& segment);
    /// Returns the segments stored after `afterId` that end at `fromSeconds` or later, ordered by id.
    std::vector<Segment> segments(std::int64_t meetingId, std::int64_t afterId = 0,
                                  std::optional<double> fromSeconds = {},
                                  std::optional<std::int64_t> limit = {});
    /// Returns the segments that contain the query, newest first. Ignores case and accents, see TextFolding.
    /// Without a `meetingId`, searches all meetings.
    std::vector<Segment> search(std::string_view query, std::optional<std::int64_t> meetingId,
                                std::int64_t limit);
    std::unordered_map<std::int64_t, std::int64_t> segmentCounts(); ///< by meeting; empty meetings are absent
    std::int64_t segmentCount(std::int64_t meetingId);
    std::int64_t lastSegmentId(std::int64_t meetingId); ///< 0 if there are none

    /// Stores who speaks when in a meeting, in place of what was stored before. `coveredUntil` tells up to
    /// which second of the meeting that is known. `final` marks the last analysis of the meeting.
    void replaceSpeakerTurns(std::int64_t meetingId, const std::vector<SpeakerTurn>& turns,
                             double coveredUntil, bool final);
    /// Sets the speakers' names by number; an empty value removes a name. Returns whether anything changed.
    bool setSpeakerNames(std::int64_t meetingId, const std::map<int, std::optional<std::string>>& names);
    std::map<int, std::string> speakerNames(std::int64_t meetingId);

    /// Returns the meeting's speakers, and the times of all words. The times tell who said which part of a
    /// segment. With `onlySegments`, returns only the words of these segments, which is faster. Never throws:
    /// a failed read is logged, and the meeting appears to have no speakers.
    MeetingSpeakers speakers(std::int64_t meetingId, const std::vector<Segment>* onlySegments = nullptr);
    /// Returns the same as speakers(), but throws if the read fails. Meant for transcript files, which would
    /// otherwise lose the speakers' names.
    MeetingSpeakers readSpeakers(std::int64_t meetingId, const std::vector<Segment>* onlySegments = nullptr);
    /// Returns the meetings whose speakers have been told apart. Never throws; a failed read is logged.
    std::set<std::int64_t> diarizedMeetingIds();

private:
    std::unique_lock<std::mutex> lock();
    std::unique_lock<std::mutex> lockForWriting();

    std::unique_ptr<Database> database_;
    platform::Path path_;
    bool readOnly_;
};

} // namespace lavena
