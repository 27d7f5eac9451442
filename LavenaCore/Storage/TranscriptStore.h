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

class StoreError : public platform::Error {
public:
    enum class Case { open, sqlite, full, readOnly };
    explicit StoreError(Case kind, std::string_view message = "");
    Case kind;
};

/// The transcript database; a process needs only one of these. Thread-safe: one operation runs at a time.
/// Several programs may have the file open; a writer waits up to two seconds for another. Everything throws
/// StoreError unless stated otherwise; writing to a read-only store throws `readOnly`.
class TranscriptStore {
public:
    static constexpr int schemaVersion = 2;

    /// A writable store creates the folder (or throws platform::FileError), the file and any missing tables.
    /// A read-only one needs the file and changes nothing. If the file isn't writable, every store is
    /// read-only.
    explicit TranscriptStore(const platform::Path& path, bool readOnly = false);
    ~TranscriptStore();
    /// Returns whether the file exists and has its tables: a program that was killed may leave one without.
    /// Throws StoreError if the file can't be read.
    static bool exists(const platform::Path& path);
    TranscriptStore(const TranscriptStore&) = delete;

    bool isReadOnly() const { return readOnly_; }
    const platform::Path& path() const { return path_; }

    Meeting createMeeting(std::string_view title, platform::Date startedAt);
    /// These three do nothing for an unknown id.
    void endMeeting(std::int64_t id, platform::Date at);
    void renameMeeting(std::int64_t id, std::string_view title);
    /// Deletes everything that belongs to the meeting. Its text remains in the journal until that is emptied.
    void deleteMeeting(std::int64_t id);
    /// Empties the journal, which SQLite otherwise keeps for as long as any program has the file open.
    /// Doesn't make others wait: returns false if somebody is reading or writing.
    bool emptyJournal();

    std::optional<Meeting> meeting(std::int64_t id);
    std::vector<Meeting> meetings(std::int64_t limit); ///< newest first; a negative limit returns all
    std::optional<Meeting> currentOrLatestMeeting();   ///< the ongoing one, otherwise the newest

    /// Stores the text trimmed. If any word has a time that isn't finite, all words are left out.
    Segment append(const NewSegment& segment);
    /// Returns the segments stored after `afterId` that end at `fromSeconds` or later, ordered by id.
    std::vector<Segment> segments(std::int64_t meetingId, std::int64_t afterId = 0,
                                  std::optional<double> fromSeconds = {},
                                  std::optional<std::int64_t> limit = {});
    /// Returns the segments that contain the query, newest first. Both are compared as folded by TextFolding.
    std::vector<Segment> search(std::string_view query, std::optional<std::int64_t> meetingId,
                                std::int64_t limit);
    std::unordered_map<std::int64_t, std::int64_t> segmentCounts(); ///< by meeting; empty meetings are absent
    std::int64_t segmentCount(std::int64_t meetingId);
    std::int64_t lastSegmentId(std::int64_t meetingId); ///< 0 if there are none

    /// Replaces all turns of the meeting in one transaction.
    void replaceSpeakerTurns(std::int64_t meetingId, const std::vector<SpeakerTurn>& turns,
                             double coveredUntil, bool final);
    /// Sets the speakers' names by number; an empty value removes a name. Returns whether anything changed.
    bool setSpeakerNames(std::int64_t meetingId, const std::map<int, std::optional<std::string>>& names);
    std::map<int, std::string> speakerNames(std::int64_t meetingId);

    /// Returns the speakers for displaying a transcript. Never throws: a failed read is logged, and the
    /// meeting appears to have none. With `shown`, reads the words of these segments only, as a meeting has
    /// tens of thousands.
    MeetingSpeakers speakers(std::int64_t meetingId, const std::vector<Segment>* shown = nullptr);
    /// The same for writing a transcript file. Throws if the read fails, as the file would lose its names.
    MeetingSpeakers readSpeakers(std::int64_t meetingId, const std::vector<Segment>* shown = nullptr);
    /// Meetings that have been through a diarization pass. Never throws; a failed read is logged.
    std::set<std::int64_t> diarizedMeetingIds();

private:
    std::unique_lock<std::mutex> lock();
    std::unique_lock<std::mutex> lockForWriting();

    std::unique_ptr<Database> database_;
    platform::Path path_;
    bool readOnly_;
};

} // namespace lavena
