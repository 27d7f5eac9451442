#include "Lavena/Model/TranscriptKeeper.h"

#include "Lavena/Model/StoredTranscript.h"
#include "LavenaCore/Speakers/SpeakerSection.h"
#include "LavenaCore/Storage/TranscriptStore.h"
#include "LavenaCore/Transcripts/TranscriptFiles.h"
#include "Platform/System/Digest.h"
#include "Platform/System/Files.h"
#include "Platform/Tasks/Cancellation.h"

#include <algorithm>
#include <ranges>
#include <string>
#include <string_view>
#include <utility>

namespace lavena {

namespace files = platform::files;
using platform::Path;

namespace {

/// The largest number of files that are watched for names. The newest meetings come first.
constexpr int watchedMeetings = 30;

/// Returns a digest of a file without its speaker section, where people may type names.
std::string digest(std::string_view file) {
    constexpr std::string_view byteOrderMark = "\uFEFF"; // some editors add it
    if (file.starts_with(byteOrderMark)) file.remove_prefix(byteOrderMark.size());
    return platform::Digest::hex(platform::Digest::Kind::sha1, SpeakerSection::transcriptPart(file));
}

/// Remembers that Lavena wrote a file with this digest, so that later it isn't taken for the user's own text.
void rememberVersion(const std::string& version, TranscriptRecord& record) {
    std::erase(record.versions, version); // if it is there already, it moves to the end
    record.versions.push_back(version);
}

/// Returns the meeting with the time zone in which its file was created. So the times in the file stay the
/// same when the computer moves to another time zone.
///
/// If the computer is still in that time zone, the offset stays empty. Then the times follow daylight saving
/// time, which may begin or end during the meeting.
Meeting withRecordedOffset(Meeting meeting, const TranscriptRecord& record) {
    if (record.offsetSeconds != platform::calendar::local(meeting.startedAt).offsetSeconds)
        meeting.offsetSeconds = record.offsetSeconds;
    return meeting;
}

} // namespace

TranscriptKeeper::TranscriptKeeper(std::shared_ptr<TranscriptStore> store)
    : store_(std::move(store)), records_(store_->path().parent_path()) {}

// Finding a meeting's file

std::optional<Path> TranscriptKeeper::find(const Meeting& meeting, const Path& folder) const {
    const TranscriptRecord record = records_.find(meeting);
    if (const Path last = folder / record.file.filename(); last.has_filename() && files::exists(last))
        return last;
    const Path named = TranscriptFiles::file(withRecordedOffset(meeting, record), folder);
    return files::exists(named) ? std::optional(named) : std::nullopt;
}

/// Returns whether Lavena wrote this text and nobody has changed it, except for the speaker section. Usually,
/// its digest is in the record. In a folder that was copied from another computer there is no record, so the
/// text is compared with the stored transcript and, if they are equal, added to the record.
bool TranscriptKeeper::wasWrittenByLavena(std::string_view file, const Meeting& meeting,
                                          TranscriptRecord& record) {
    const std::string version = digest(file);
    if (std::ranges::find(record.versions, version) != record.versions.end()) return true;
    auto transcript = StoredTranscript::read(*store_, meeting.id);
    if (!transcript) return false;
    transcript->meeting = withRecordedOffset(meeting, record);
    const bool isStored = std::ranges::any_of(allLanguages, [&](Language language) {
        transcript->formatter.language = language;
        return digest(transcript->markdown()) == version;
    });
    if (isStored) rememberVersion(version, record);
    return isStored;
}

TranscriptKeeper::Owner TranscriptKeeper::ownerOf(std::string_view file, const Meeting& meeting,
                                                  TranscriptRecord& record) {
    if (wasWrittenByLavena(file, meeting, record) && !SpeakerSection::hasNotes(file)) return Owner::lavena;
    if (record.lacksEnd && record.file.empty())
        return Owner::stranger; // the meeting's own file doesn't exist yet
    const bool lacksEnd = record.lacksEnd || TranscriptFormatter::lacksEnd(file);
    return lacksEnd && !meeting.isOngoing() ? Owner::userPartial : Owner::user;
}

/// Returns the file's text. Also records that this is the meeting's file, because it can't be found by its
/// name after the meeting's title or time zone has changed.
std::string TranscriptKeeper::examine(const Path& file, const Meeting& meeting) {
    TranscriptRecord record = records_.find(meeting);
    std::string text = files::readIfPossible(file);
    if (ownerOf(text, meeting, record) != Owner::stranger) record.file = file;
    records_.set(record);
    return text;
}

// Writing

TranscriptKeeper::Result TranscriptKeeper::write(std::int64_t meetingId, const Path& folder) {
    auto transcript = StoredTranscript::read(*store_, meetingId);
    if (!transcript || transcript->segments.empty()) {
        forget(meetingId);
        return {};
    }
    Meeting& meeting = transcript->meeting;
    TranscriptRecord record = records_.find(meeting);
    record.isUnfinished = true; // until everything below is done
    records_.set(record);
    meeting = withRecordedOffset(meeting, record);

    Path file = find(meeting, folder).value_or(TranscriptFiles::file(meeting, folder));
    auto found = files::readIfPresent(file);
    const Owner owner = found ? ownerOf(*found, meeting, record) : Owner::lavena;
    records_.set(record); // before the new names are stored, because they change the transcript
    const bool hadNewNames = found && owner != Owner::stranger &&
                             store_->setSpeakerNames(meetingId, SpeakerSection::names(*found));
    if (hadNewNames) transcript->formatter.speakers.names = store_->speakerNames(meetingId);

    if (owner == Owner::userPartial || owner == Owner::stranger) {
        // The complete transcript gets another file. The name begins with the start time, which is moved by a
        // second until no file has that name.
        while (files::exists(file = TranscriptFiles::file(meeting, folder))) {
            ++record.offsetSeconds;
            meeting = withRecordedOffset(meeting, record);
        }
        record.file.clear(); // the new file doesn't exist yet
        found.reset();
    }
    if (owner != Owner::user) {
        const std::string text = transcript->markdown();
        rememberVersion(digest(text), record);
        records_.set(record); // stored first: after a crash, both the old and the new text are known
        const auto written = found == text ? file : TranscriptFiles::write(text, file, found);
        if (!written) return {file, hadNewNames}; // somebody has just saved it: retry later
        file = *written;
        record.lacksEnd = meeting.isOngoing();
    }
    record.file = TranscriptFiles::rename(file, meeting);
    // On a slow disk, writing takes a while. If the meeting was renamed meanwhile, the file isn't finished.
    const auto now = store_->meeting(meetingId);
    record.isUnfinished = meeting.isOngoing() || (now && now->title != meeting.title);
    records_.set(record);
    return {record.file, hadNewNames};
}

TranscriptKeeper::Result TranscriptKeeper::update(std::int64_t meetingId, const Path& folder) {
    const auto meeting = store_->meeting(meetingId);
    if (!meeting || find(*meeting, folder)) return write(meetingId, folder);
    TranscriptRecord record = records_.find(*meeting);
    if (!record.wasIn(folder)) return record.isUnfinished ? write(meetingId, folder) : Result();
    // The file isn't where it was. Usually the user has deleted it, so it isn't written again. But if its
    // whole folder is missing, the disk may come back, and the file stays unfinished. If the file is there
    // but can't be read, readIfPresent() throws.
    record.isUnfinished = !files::isFolder(folder) || files::readIfPresent(record.file);
    records_.set(record);
    return {};
}

TranscriptKeeper::Result TranscriptKeeper::rename(const Meeting& before, const Path& folder) {
    // Records which file it is, while it can still be found by its old name.
    if (const auto file = find(before, folder)) examine(*file, before);
    return update(before.id, folder);
}

void TranscriptKeeper::markFileNeeded(std::int64_t meetingId) {
    if (const auto meeting = store_->meeting(meetingId); meeting && !records_.markFileNeeded(*meeting))
        throw StoreError(StoreError::Case::full);
}

std::vector<std::int64_t> TranscriptKeeper::unfinishedMeetings() {
    auto ids = records_.unfinishedMeetings();
    std::erase_if(ids, [this](std::int64_t id) {
        const auto meeting = store_->meeting(id);
        return meeting && meeting->isOngoing();
    });
    return ids;
}

// What people save

std::vector<std::int64_t> TranscriptKeeper::changedMeetings(const std::vector<Meeting>& meetings,
                                                            const Path& folder) {
    // A file is watched if its meeting has speakers, who can be named. Among the five newest meetings, the
    // files of all that are over are watched, because an editor may still have an old version open.
    const auto isWatched = [&, ids = store_->diarizedMeetingIds()](const Meeting& meeting) {
        return ids.contains(meeting.id) || (!meeting.isOngoing() && &meeting - meetings.data() < 5);
    };
    std::vector<std::int64_t> found;
    for (const Meeting& meeting :
         meetings | std::views::filter(isWatched) | std::views::take(watchedMeetings)) {
        platform::checkCancellation(); // on a slow disk, each file takes a while
        const auto file = find(meeting, folder);
        if (!file || !hasChanged(*file)) continue;
        const std::string text = examine(*file, meeting);
        if (!changedNames(SpeakerSection::names(text), store_->speakerNames(meeting.id)).empty() ||
            (!meeting.isOngoing() && TranscriptFormatter::lacksEnd(text))) // an old version
            found.push_back(meeting.id);
    }
    return found;
}

/// Returns whether the file has changed since this function last examined it.
bool TranscriptKeeper::hasChanged(const Path& file) {
    const auto info = files::info(file);
    if (!info) return false;
    const Stamp now(info->modified.secondsSince1970, info->size, info->inode);
    return std::exchange(examined_[file], now) != now;
}

} // namespace lavena
