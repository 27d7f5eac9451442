#include "LavenaCore/Storage/TranscriptStore.h"

#include "LavenaCore/Records/JsonConversion.h"
#include "LavenaCore/Storage/Database.h"
#include "LavenaCore/Transcripts/TextFolding.h"
#include "Platform/Json/Json.h"
#include "Platform/System/Files.h"
#include "Platform/System/Log.h"
#include "Platform/Text/WhiteSpace.h"

namespace lavena {

namespace {

/// Creates all missing tables, which also upgrades older files to version 2. It does so in a single
/// transaction, so that other programs find either all tables or none. The settings come before the
/// transaction, because the first two have no effect inside one.
constexpr const char* schema = R"(
PRAGMA journal_mode=WAL;
PRAGMA foreign_keys=ON;
PRAGMA secure_delete=ON;
BEGIN IMMEDIATE;
CREATE TABLE IF NOT EXISTS meetings(
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    title TEXT NOT NULL,
    started_at REAL NOT NULL,
    ended_at REAL
);
CREATE TABLE IF NOT EXISTS segments(
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    meeting_id INTEGER NOT NULL REFERENCES meetings(id) ON DELETE CASCADE,
    start REAL NOT NULL,
    end REAL NOT NULL,
    speaker TEXT NOT NULL CHECK (speaker IN ('me','others')),
    text TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS segments_meeting ON segments(meeting_id, id);
CREATE TRIGGER IF NOT EXISTS segments_append_only BEFORE UPDATE ON segments
BEGIN SELECT RAISE(ABORT, 'segments are append-only'); END;
-- Version 2: speaker diarization. Word times are written with their segment and never changed;
-- speaker turns are replaced by every diarization pass; names come from the transcript file.
CREATE TABLE IF NOT EXISTS segment_words(
    segment_id INTEGER PRIMARY KEY REFERENCES segments(id) ON DELETE CASCADE,
    words TEXT NOT NULL
);
CREATE TRIGGER IF NOT EXISTS segment_words_append_only BEFORE UPDATE ON segment_words
BEGIN SELECT RAISE(ABORT, 'segment words are append-only'); END;
CREATE TABLE IF NOT EXISTS speaker_turns(
    meeting_id INTEGER NOT NULL REFERENCES meetings(id) ON DELETE CASCADE,
    start REAL NOT NULL,
    end REAL NOT NULL,
    speaker INTEGER NOT NULL CHECK (speaker > 0)
);
CREATE INDEX IF NOT EXISTS speaker_turns_meeting ON speaker_turns(meeting_id, start);
CREATE TABLE IF NOT EXISTS diarizations(
    meeting_id INTEGER PRIMARY KEY REFERENCES meetings(id) ON DELETE CASCADE,
    covered_until REAL NOT NULL,
    final INTEGER NOT NULL
);
CREATE TABLE IF NOT EXISTS meeting_speakers(
    meeting_id INTEGER NOT NULL REFERENCES meetings(id) ON DELETE CASCADE,
    speaker INTEGER NOT NULL,
    name TEXT NOT NULL,
    PRIMARY KEY (meeting_id, speaker)
);
PRAGMA user_version=2;
COMMIT;
)";
static_assert(TranscriptStore::schemaVersion == 2, "the script writes the version too");

const std::string selectMeetings = "SELECT id, title, started_at, ended_at FROM meetings ";
const std::string selectSegments = "SELECT id, meeting_id, start, end, speaker, text FROM segments ";

std::string describe(StoreError::Case kind, std::string_view message) {
    switch (kind) {
    case StoreError::Case::open:
        return "Cannot open database: " + std::string(message);
    case StoreError::Case::sqlite:
    case StoreError::Case::full:
        return "SQLite error: " + std::string(message);
    case StoreError::Case::readOnly:
        break;
    }
    return "Database opened read-only";
}

std::vector<Meeting> readMeetings(Statement statement) {
    std::vector<Meeting> meetings;
    while (statement.step()) {
        Meeting meeting{statement.integer(0), statement.text(1), {statement.real(2)}};
        if (!statement.isNull(3)) meeting.endedAt = platform::Date{statement.real(3)};
        meetings.push_back(std::move(meeting));
    }
    return meetings;
}

std::optional<Meeting> first(std::vector<Meeting> meetings) {
    if (meetings.empty()) return std::nullopt;
    return std::move(meetings.front());
}

std::vector<Segment> readSegments(Statement statement) {
    std::vector<Segment> segments;
    while (statement.step())
        segments.push_back({statement.integer(0), statement.integer(1), statement.real(2), statement.real(3),
                            speakerWithRawValue(statement.text(4)).value_or(Speaker::others),
                            statement.text(5)});
    return segments;
}

std::int64_t readNumber(Statement statement) { return statement.step() ? statement.integer(0) : 0; }

std::map<int, std::string> readNames(Database& database, std::int64_t meetingId) {
    Statement statement(database, "SELECT speaker, name FROM meeting_speakers WHERE meeting_id = ?",
                        {meetingId});
    std::map<int, std::string> names;
    while (statement.step()) names[static_cast<int>(statement.integer(0))] = statement.text(1);
    return names;
}

/// Returns the words as JSON, or an empty text if there is nothing to store.
std::string encoded(const std::vector<TimedWord>& words) {
    if (words.empty()) return {};
    platform::Json::Array array;
    for (const TimedWord& word : words) array.push_back(toJson(word));
    try {
        return platform::Json(std::move(array)).write();
    } catch (const platform::JsonError&) {
        return {}; // a time isn't finite, so the segment is stored without its words
    }
}

/// Returns a segment's words from their JSON, or nothing if it can't be read. Doesn't throw, because the
/// caller goes on with the other segments.
std::optional<std::vector<TimedWord>> decoded(const std::string& text) {
    try {
        const auto json = platform::Json::parse(text);
        if (!json.array()) return std::nullopt;
        std::vector<TimedWord> words;
        for (const platform::Json& word : *json.array()) words.push_back(timedWordFromJson(word));
        return words;
    } catch (const platform::JsonError&) {
        return std::nullopt;
    }
}

/// Escapes the characters that SQL's LIKE treats as wildcards: "100%" becomes "100\%".
std::string escapedForLike(std::string_view text) {
    std::string escaped;
    for (const char byte : text) {
        if (byte == '\\' || byte == '%' || byte == '_') escaped += '\\';
        escaped += byte;
    }
    return escaped;
}

void logFailure(std::string_view what, const StoreError& error) {
    platform::log(platform::LogLevel::error, "local.lavena", "store",
                  std::string(what) + ": " + error.what());
}

} // namespace

StoreError::StoreError(Case kind, std::string_view message) : Error(describe(kind, message)), kind(kind) {}

TranscriptStore::TranscriptStore(const platform::Path& path, bool readOnly)
    : database_(std::make_unique<Database>(path, readOnly)), path_(path), readOnly_(database_->isReadOnly()) {
    if (!readOnly_) database_->executeWithRetry(schema);
}

TranscriptStore::~TranscriptStore() = default;

bool TranscriptStore::exists(const platform::Path& path) {
    // Only the first change to a new database uses a rollback journal ("-journal"); later ones use another
    // kind ("-wal"). So if there is such a journal, another program is just creating the database, or was
    // killed while doing so. `false` then makes the caller open the database for writing, because only a
    // writer can wait for that program, or undo its changes.
    if (!platform::files::exists(path) || platform::files::exists(path.string() + "-journal")) return false;
    constexpr bool readOnly = true;
    Database database(path, readOnly);
    return Statement(database, "SELECT 1 FROM sqlite_master WHERE name = 'meetings'").step();
}

/// Locks the database for one operation, until the returned lock is destroyed.
std::unique_lock<std::mutex> TranscriptStore::lock() {
    std::unique_lock guard(database_->mutex);
    database_->reopenIfImmutable(); // otherwise, other programs' changes might not be seen
    return guard;
}

std::unique_lock<std::mutex> TranscriptStore::lockForWriting() {
    if (readOnly_) throw StoreError(StoreError::Case::readOnly);
    return lock();
}

Meeting TranscriptStore::createMeeting(std::string_view title, platform::Date startedAt) {
    const auto guard = lockForWriting();
    Statement(*database_, "INSERT INTO meetings(title, started_at) VALUES (?, ?)",
              {title, startedAt.secondsSince1970})
        .run();
    return {database_->lastInsertedId(), std::string(title), startedAt};
}

void TranscriptStore::endMeeting(std::int64_t id, platform::Date at) {
    const auto guard = lockForWriting();
    Statement(*database_, "UPDATE meetings SET ended_at = ? WHERE id = ?", {at.secondsSince1970, id}).run();
}

void TranscriptStore::renameMeeting(std::int64_t id, std::string_view title) {
    const auto guard = lockForWriting();
    Statement(*database_, "UPDATE meetings SET title = ? WHERE id = ?", {title, id}).run();
}

void TranscriptStore::deleteMeeting(std::int64_t id) {
    const auto guard = lockForWriting();
    database_->transaction([&] {
        // SQLite overwrites what it deletes. But a deletion may make it move rows within the file, and it
        // doesn't overwrite the places where they were before. So the text is replaced with zeros first. That
        // takes an INSERT, because triggers forbid an UPDATE of these two tables.
        Statement(*database_,
                  "INSERT OR REPLACE INTO segment_words "
                  "SELECT segment_id, zeroblob(length(CAST(words AS BLOB))) FROM segment_words "
                  "WHERE segment_id IN (SELECT id FROM segments WHERE meeting_id = ?)",
                  {id})
            .run();
        Statement(*database_,
                  "INSERT OR REPLACE INTO segments "
                  "SELECT id, meeting_id, start, end, speaker, zeroblob(length(CAST(text AS BLOB))) "
                  "FROM segments WHERE meeting_id = ?",
                  {id})
            .run();
        Statement(*database_, "DELETE FROM meetings WHERE id = ?", {id}).run();
    });
}

bool TranscriptStore::truncateJournal() {
    if (readOnly_) return true; // emptying it is up to the writers
    // This needs a connection of its own. The store's would be locked, and hold up an ongoing meeting.
    constexpr bool readOnly = false;
    Database own(path_, readOnly);
    own.execute("PRAGMA busy_timeout=0");
    // Most of the work runs alongside writers; only the last step locks them out.
    own.execute("PRAGMA wal_checkpoint(PASSIVE)");
    Statement emptied(own, "PRAGMA wal_checkpoint(TRUNCATE)");
    // The first column is 1 if somebody was reading or writing, and otherwise 0.
    return emptied.step() && emptied.integer(0) == 0;
}

std::optional<Meeting> TranscriptStore::meeting(std::int64_t id) {
    const auto guard = lock();
    return first(readMeetings({*database_, selectMeetings + "WHERE id = ?", {id}}));
}

std::vector<Meeting> TranscriptStore::meetings(std::int64_t limit) {
    const auto guard = lock();
    return readMeetings({*database_, selectMeetings + "ORDER BY started_at DESC, id DESC LIMIT ?", {limit}});
}

std::optional<Meeting> TranscriptStore::currentOrLatestMeeting() {
    const auto guard = lock();
    return first(readMeetings(
        {*database_, selectMeetings + "ORDER BY (ended_at IS NULL) DESC, started_at DESC, id DESC LIMIT 1"}));
}

Segment TranscriptStore::append(const NewSegment& segment) {
    const std::string_view text =
        platform::text::trimmed(segment.text, platform::text::Space::blanksAndBreaks);
    const std::string words = encoded(segment.words);
    const auto guard = lockForWriting();
    std::int64_t id = 0;
    database_->transaction([&] {
        Statement(*database_,
                  "INSERT INTO segments(meeting_id, start, end, speaker, text) VALUES (?, ?, ?, ?, ?)",
                  {segment.meetingId, segment.start, segment.end, rawValue(segment.speaker), text})
            .run();
        id = database_->lastInsertedId();
        if (!words.empty())
            Statement(*database_, "INSERT INTO segment_words(segment_id, words) VALUES (?, ?)", {id, words})
                .run();
    });
    return {id, segment.meetingId, segment.start, segment.end, segment.speaker, std::string(text)};
}

std::vector<Segment> TranscriptStore::segments(std::int64_t meetingId, std::int64_t afterId,
                                               std::optional<double> fromSeconds,
                                               std::optional<std::int64_t> limit) {
    std::string sql = selectSegments + "WHERE meeting_id = ? AND id > ?";
    std::vector<Argument> arguments{meetingId, afterId};
    if (fromSeconds) {
        sql += " AND end >= ?";
        arguments.push_back(*fromSeconds);
    }
    sql += " ORDER BY id";
    if (limit) {
        sql += " LIMIT ?";
        arguments.push_back(*limit);
    }
    const auto guard = lock();
    return readSegments({*database_, sql, arguments});
}

std::vector<Segment> TranscriptStore::search(std::string_view query, std::optional<std::int64_t> meetingId,
                                             std::int64_t limit) {
    const std::string pattern = "%" + escapedForLike(TextFolding::fold(query)) + "%";
    std::string sql = selectSegments + "WHERE lavena_fold(text) LIKE ? ESCAPE '\\'";
    std::vector<Argument> arguments{pattern};
    if (meetingId) {
        sql += " AND meeting_id = ?";
        arguments.push_back(*meetingId);
    }
    sql += " ORDER BY id DESC LIMIT ?";
    arguments.push_back(limit);
    const auto guard = lock();
    return readSegments({*database_, sql, arguments});
}

std::unordered_map<std::int64_t, std::int64_t> TranscriptStore::segmentCounts() {
    const auto guard = lock();
    Statement statement(*database_, "SELECT meeting_id, COUNT(*) FROM segments GROUP BY meeting_id");
    std::unordered_map<std::int64_t, std::int64_t> counts;
    while (statement.step()) counts[statement.integer(0)] = statement.integer(1);
    return counts;
}

std::int64_t TranscriptStore::segmentCount(std::int64_t meetingId) {
    const auto guard = lock();
    return readNumber({*database_, "SELECT COUNT(*) FROM segments WHERE meeting_id = ?", {meetingId}});
}

std::int64_t TranscriptStore::lastSegmentId(std::int64_t meetingId) {
    const auto guard = lock();
    return readNumber(
        {*database_, "SELECT COALESCE(MAX(id), 0) FROM segments WHERE meeting_id = ?", {meetingId}});
}

void TranscriptStore::replaceSpeakerTurns(std::int64_t meetingId, const std::vector<SpeakerTurn>& turns,
                                          double coveredUntil, bool final) {
    const auto guard = lockForWriting();
    database_->transaction([&] {
        Statement(*database_, "DELETE FROM speaker_turns WHERE meeting_id = ?", {meetingId}).run();
        for (const SpeakerTurn& turn : turns)
            Statement(*database_,
                      "INSERT INTO speaker_turns(meeting_id, start, end, speaker) VALUES (?, ?, ?, ?)",
                      {meetingId, turn.start, turn.end, std::int64_t{turn.speaker}})
                .run();
        Statement(*database_,
                  "INSERT OR REPLACE INTO diarizations(meeting_id, covered_until, final) VALUES (?, ?, ?)",
                  {meetingId, coveredUntil, std::int64_t{final}})
            .run();
    });
}

bool TranscriptStore::setSpeakerNames(std::int64_t meetingId,
                                      const std::map<int, std::optional<std::string>>& names) {
    const auto guard = lockForWriting();
    const auto changed = changedNames(names, readNames(*database_, meetingId));
    if (changed.empty()) return false;
    database_->transaction([&] {
        for (const auto& [speaker, name] : changed) {
            const std::int64_t number = speaker;
            Statement(*database_, "DELETE FROM meeting_speakers WHERE meeting_id = ? AND speaker = ?",
                      {meetingId, number})
                .run();
            if (!name) continue;
            Statement(*database_, "INSERT INTO meeting_speakers(meeting_id, speaker, name) VALUES (?, ?, ?)",
                      {meetingId, number, *name})
                .run();
        }
    });
    return true;
}

std::map<int, std::string> TranscriptStore::speakerNames(std::int64_t meetingId) {
    const auto guard = lock();
    return readNames(*database_, meetingId);
}

MeetingSpeakers TranscriptStore::readSpeakers(std::int64_t meetingId,
                                              const std::vector<Segment>* onlySegments) {
    std::string condition;
    std::vector<Argument> arguments{meetingId};
    std::string ids;
    if (onlySegments) {
        platform::Json::Array list;
        for (const Segment& segment : *onlySegments)
            if (segment.meetingId == meetingId) list.emplace_back(segment.id);
        ids = platform::Json(std::move(list)).write();
        condition = " AND s.id IN (SELECT value FROM json_each(?))";
        arguments.emplace_back(ids);
    }
    const auto guard = lock();
    MeetingSpeakers speakers;
    database_->snapshot([&] {
        Statement turns(*database_,
                        "SELECT start, end, speaker FROM speaker_turns WHERE meeting_id = ? ORDER BY start",
                        {meetingId});
        while (turns.step())
            speakers.turns.push_back({turns.real(0), turns.real(1), static_cast<int>(turns.integer(2))});

        Statement coverage(*database_, "SELECT covered_until FROM diarizations WHERE meeting_id = ?",
                           {meetingId});
        if (coverage.step()) speakers.coveredUntil = coverage.real(0);

        Statement words(
            *database_,
            "SELECT w.segment_id, w.words FROM segment_words w JOIN segments s ON s.id = w.segment_id "
            "WHERE s.meeting_id = ?" +
                condition,
            arguments);
        while (words.step())
            if (auto list = decoded(words.text(1))) speakers.words[words.integer(0)] = std::move(*list);

        speakers.names = readNames(*database_, meetingId);
    });
    return speakers;
}

MeetingSpeakers TranscriptStore::speakers(std::int64_t meetingId, const std::vector<Segment>* onlySegments) {
    try {
        return readSpeakers(meetingId, onlySegments);
    } catch (const StoreError& error) {
        logFailure("Could not read the speakers of meeting " + std::to_string(meetingId), error);
        return {};
    }
}

std::set<std::int64_t> TranscriptStore::diarizedMeetingIds() {
    try {
        const auto guard = lock();
        Statement statement(*database_, "SELECT meeting_id FROM diarizations");
        std::set<std::int64_t> ids;
        while (statement.step()) ids.insert(statement.integer(0));
        return ids;
    } catch (const StoreError& error) {
        logFailure("Could not read the list of diarized meetings", error);
        return {}; // as if there were none
    }
}

} // namespace lavena
