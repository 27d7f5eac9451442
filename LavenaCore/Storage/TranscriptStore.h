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

/// A process's one handle on the transcript database. Any thread: one operation runs at a time. Several
/// programs may have the file open; a writer waits up to two seconds for another. Everything throws
/// StoreError unless it says otherwise; writing through a read-only store is `readOnly`.
class TranscriptStore {
public:
    static constexpr int schemaVersion = 2;

    /// A writable store makes the folder (or throws platform::FileError), the file and what its schema lacks.
    /// A read-only one needs the file and changes nothing; on a file that can't be written every store is
    /// one.
    explicit TranscriptStore(const platform::Path& path, bool readOnly = false);
    ~TranscriptStore();
    /// Whether there is a database with its tables. A program that was killed may leave a file without any.
    /// Throws StoreError for a file that can't be read.
    static bool exists(const platform::Path& path);
    TranscriptStore(const TranscriptStore&) = delete;

    bool isReadOnly() const { return readOnly_; }
    const platform::Path& path() const { return path_; }

    Meeting createMeeting(std::string_view title, platform::Date startedAt);
    /// These three do nothing for an unknown id.
    void endMeeting(std::int64_t id, platform::Date at);
    void renameMeeting(std::int64_t id, std::string_view title);
    /// With all that belongs to it. Its words are in the journal until that is empty.
    void deleteMeeting(std::int64_t id);
    /// Without this SQLite keeps the journal for as long as any program has the file open. Makes nobody wait:
    /// false while somebody reads or writes there.
    bool emptyJournal();

    std::optional<Meeting> meeting(std::int64_t id);
    std::vector<Meeting> meetings(std::int64_t limit); ///< newest first; all of them for a negative limit
    std::optional<Meeting> currentOrLatestMeeting();   ///< the running one, else the newest

    /// Trims the text. Words with a time that isn't finite are left out, all of them.
    Segment append(const NewSegment& segment);
    /// By id: those stored after `afterId` that end at `fromSeconds` or later.
    std::vector<Segment> segments(std::int64_t meetingId, std::int64_t afterId = 0,
                                  std::optional<double> fromSeconds = {},
                                  std::optional<std::int64_t> limit = {});
    /// Utterances that hold the query, as TextFolding compares, newest first.
    std::vector<Segment> search(std::string_view query, std::optional<std::int64_t> meetingId,
                                std::int64_t limit);
    std::unordered_map<std::int64_t, std::int64_t> segmentCounts(); ///< by meeting; without the empty ones
    std::int64_t segmentCount(std::int64_t meetingId);
    std::int64_t lastSegmentId(std::int64_t meetingId); ///< 0 without segments

    /// Replaces all turns of the meeting, or nothing.
    void replaceSpeakerTurns(std::int64_t meetingId, const std::vector<SpeakerTurn>& turns,
                             double coveredUntil, bool final);
    /// A number without a name loses the one it had. Returns whether anything changed.
    bool setSpeakerNames(std::int64_t meetingId, const std::map<int, std::optional<std::string>>& names);
    std::map<int, std::string> speakerNames(std::int64_t meetingId);

    /// For showing a transcript: never throws. A failed read is logged and looks like a meeting without
    /// speakers. `shown`: with the words of these utterances only, for a meeting has tens of thousands.
    MeetingSpeakers speakers(std::int64_t meetingId, const std::vector<Segment>* shown = nullptr);
    /// For writing a transcript file, which would lose its names with that: throws when the read fails.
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
