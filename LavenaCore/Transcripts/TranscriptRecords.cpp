#include "LavenaCore/Transcripts/TranscriptRecords.h"

#include "Platform/Json/Json.h"
#include "Platform/System/Files.h"
#include "Platform/Text/Numbers.h"

#include <algorithm>

namespace lavena {

namespace {

using platform::Json;

constexpr std::size_t maxRecords = 500;               // the window doesn't list more meetings
constexpr const char* lacksMeetingEndKey = "isBegun"; // what existing files call `lacksMeetingEnd`

/// Returns the record as it is stored. The file of a long meeting is written hundreds of times. Once it is
/// finished, only the digest of its last version is kept. But the record that was changed last keeps all
/// digests, because an editor may still have an earlier version open.
Json toJson(const TranscriptRecord& record, bool isLatest) {
    std::vector<std::string> digests = record.versionDigests;
    if (!record.isUnfinished && !isLatest && !digests.empty()) digests = {digests.back()};
    return Json::object({
        {"meetingId", record.meetingId},
        {"startSeconds", record.startSeconds},
        {"offsetSeconds", record.offsetSeconds},
        {"isUnfinished", record.isUnfinished},
        {"file", record.file.string()},
        {"versions", digests},
        {lacksMeetingEndKey, record.lacksMeetingEnd},
    });
}

TranscriptRecord recordFromJson(const Json& json) {
    const platform::JsonRecord record(json);
    return {.meetingId = record.required<std::int64_t>("meetingId"),
            .startSeconds = record.required<std::int64_t>("startSeconds"),
            .offsetSeconds = record.required<int>("offsetSeconds"),
            .isUnfinished = record.required<bool>("isUnfinished"),
            .file = record.required<std::string>("file"),
            .versionDigests = record.required<std::vector<std::string>>("versions"),
            .lacksMeetingEnd = record.valueOr(lacksMeetingEndKey, false)};
}

std::vector<TranscriptRecord> read(const platform::Path& file) {
    std::vector<TranscriptRecord> records;
    try {
        const Json json = Json::parse(platform::files::read(file));
        if (json.array())
            for (const Json& record : *json.array()) records.push_back(recordFromJson(record));
    } catch (const platform::Error&) {
        // At the first start, there are no records. Without them, transcript files are found by their names.
    }
    return records;
}

} // namespace

TranscriptRecords::TranscriptRecords(const platform::Path& databaseFolder)
    : file_(databaseFolder / "transcript-files.json"), records_(read(file_)) {}

TranscriptRecord TranscriptRecords::find(const Meeting& meeting) const {
    const std::lock_guard lock(mutex_);
    return recordOf(meeting);
}

void TranscriptRecords::set(const TranscriptRecord& record) {
    const std::lock_guard lock(mutex_);
    store(record);
}

bool TranscriptRecords::markFileNeeded(const Meeting& meeting) {
    const std::lock_guard lock(mutex_);
    TranscriptRecord record = recordOf(meeting);
    record.isUnfinished = record.lacksMeetingEnd = true;
    store(record);
    // Only a full disk is reported, because the caller can wait for space. After any other failure, the
    // record in memory must do.
    const bool isDiskFull = failure_ == platform::FileError::Case::noSpace;
    return !isDiskFull;
}

void TranscriptRecords::markUnfinished(std::int64_t meetingId, const platform::Path& folder) {
    const std::lock_guard lock(mutex_);
    const auto stored = std::ranges::find(records_, meetingId, &TranscriptRecord::meetingId);
    if (stored == records_.end() || !stored->wasIn(folder)) return;
    TranscriptRecord record = *stored;
    record.isUnfinished = true;
    store(record);
}

void TranscriptRecords::remove(std::int64_t meetingId) {
    const std::lock_guard lock(mutex_);
    if (std::erase_if(records_, [&](const auto& record) { return record.meetingId == meetingId; }) > 0)
        write();
}

std::vector<std::int64_t> TranscriptRecords::unfinishedMeetings() {
    const std::lock_guard lock(mutex_);
    if (failure_) write(); // tries again
    std::vector<std::int64_t> ids;
    for (const TranscriptRecord& record : records_)
        if (record.isUnfinished) ids.push_back(record.meetingId);
    return ids;
}

// Private functions: the caller holds the lock

TranscriptRecord TranscriptRecords::recordOf(const Meeting& meeting) const {
    TranscriptRecord record{meeting.id,
                            platform::numbers::truncated(meeting.startedAt.secondsSince1970).value_or(0),
                            platform::calendar::local(meeting.startedAt).offsetSeconds};
    record.lacksMeetingEnd = meeting.isOngoing();
    const auto stored = std::ranges::find(records_, meeting.id, &TranscriptRecord::meetingId);
    // A record with another start belongs to a meeting from an earlier database.
    if (stored != records_.end() && stored->startSeconds == record.startSeconds) return *stored;
    // When clocks are put back in autumn, two meetings may start at the same local time. Each needs a file of
    // its own, and files are named after this time. So the later meeting shows its times a second late.
    const auto showsSameTime = [&](const TranscriptRecord& other) {
        return other.startSeconds + other.offsetSeconds == record.startSeconds + record.offsetSeconds;
    };
    while (std::ranges::any_of(records_, showsSameTime)) ++record.offsetSeconds;
    return record;
}

void TranscriptRecords::store(const TranscriptRecord& record) {
    if (!failure_ && std::ranges::find(records_, record) != records_.end()) return;
    std::erase_if(records_, [&](const auto& stored) { return stored.meetingId == record.meetingId; });
    records_.push_back(record);
    if (records_.size() > maxRecords) records_.erase(records_.begin());
    write();
}

void TranscriptRecords::write() {
    Json::Array array;
    for (const TranscriptRecord& record : records_) {
        const bool isLatest = &record == &records_.back();
        array.push_back(toJson(record, isLatest));
    }
    try {
        platform::files::write(file_, Json(std::move(array)).write({.pretty = true}));
        failure_.reset();
    } catch (const platform::FileError& failure) {
        failure_ = failure.kind; // the records are still in memory, and the next call tries again
    }
}

} // namespace lavena
