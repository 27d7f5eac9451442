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

/// How many files are watched for speakers' names that people type into them. The newest meetings come first.
constexpr int maxWatchedFiles = 30;

/// Returns a digest of a file's text without its speaker section, where people may type names.
std::string digest(std::string_view fileText) {
    constexpr std::string_view byteOrderMark = "\uFEFF"; // some editors add it
    if (fileText.starts_with(byteOrderMark)) fileText.remove_prefix(byteOrderMark.size());
    return platform::Digest::hex(platform::Digest::Kind::sha1, SpeakerSection::transcriptPart(fileText));
}

/// Remembers that Lavena wrote a file with this digest, so that later it isn't taken for the user's own text.
void rememberVersion(const std::string& version, TranscriptRecord& record) {
    std::erase(record.versionDigests, version);
    record.versionDigests.push_back(version); // the last one is the latest, which is remembered longest
}

/// Returns the meeting with the UTC offset in which its file was created. So the times in the file stay the
/// same when the computer moves to another time zone.
///
/// If the computer's time zone has the same offset, `offsetSeconds` stays empty. Then the times follow
/// daylight saving time, which may begin or end during the meeting.
Meeting withRecordedUtcOffset(Meeting meeting, const TranscriptRecord& record) {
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
    const bool hadFile = record.file.has_filename();
    if (const Path last = folder / record.file.filename(); hadFile && files::exists(last)) return last;
    const Path named = TranscriptFiles::file(withRecordedUtcOffset(meeting, record), folder);
    return files::exists(named) ? std::optional(named) : std::nullopt;
}

/// Returns whether Lavena wrote this text and nobody has changed it, except for the speaker section. Usually,
/// its digest is in the record. If not, for example in a folder copied from another computer, compares the
/// text with the stored transcript. If they are equal, adds the digest to the record.
bool TranscriptKeeper::wasWrittenByLavena(std::string_view fileText, const Meeting& meeting,
                                          TranscriptRecord& record) {
    const std::string version = digest(fileText);
    if (std::ranges::find(record.versionDigests, version) != record.versionDigests.end()) return true;
    auto transcript = StoredTranscript::read(*store_, meeting.id);
    if (!transcript) return false;
    transcript->meeting = withRecordedUtcOffset(meeting, record);
    const bool isStored = std::ranges::any_of(allLanguages, [&](Language language) {
        transcript->formatter.language = language;
        return digest(transcript->markdown()) == version;
    });
    if (isStored) rememberVersion(version, record);
    return isStored;
}

TranscriptKeeper::FileKind TranscriptKeeper::kindOf(std::string_view fileText, const Meeting& meeting,
                                                    TranscriptRecord& record) {
    if (wasWrittenByLavena(fileText, meeting, record) && !SpeakerSection::hasNotes(fileText))
        return FileKind::unedited;
    // If a finished meeting merely has no record, `file` is empty, too, but `lacksMeetingEnd` is false.
    const bool hasNoFileYet = record.lacksMeetingEnd && record.file.empty();
    if (hasNoFileYet) return FileKind::unrelated; // it only happens to have the name of the meeting's file
    // `editedPartial` leads to a second file with the complete transcript. That waits for the meeting's end.
    const bool lacksMeetingEnd = record.lacksMeetingEnd || TranscriptFormatter::lacksMeetingEnd(fileText);
    return lacksMeetingEnd && !meeting.isOngoing() ? FileKind::editedPartial : FileKind::edited;
}

/// Returns the file's text. Also records that this is the meeting's file, because it can't be found by its
/// name after the meeting's title or time zone has changed.
std::string TranscriptKeeper::readAndRecord(const Path& file, const Meeting& meeting) {
    TranscriptRecord record = records_.find(meeting);
    std::string text = files::readIfPossible(file);
    if (kindOf(text, meeting, record) != FileKind::unrelated) record.file = file;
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
    meeting = withRecordedUtcOffset(meeting, record);

    Path file = find(meeting, folder).value_or(TranscriptFiles::file(meeting, folder));
    auto oldText = files::readIfPresent(file);
    const FileKind kind = oldText ? kindOf(*oldText, meeting, record) : FileKind::unedited;
    // kindOf() may have recognised the text by comparing it with the stored transcript, and noted it in the
    // record. Store that now: new names change the transcript, so after a crash the comparison would fail.
    records_.set(record);
    const bool hadNewNames = oldText && kind != FileKind::unrelated &&
                             store_->setSpeakerNames(meetingId, SpeakerSection::names(*oldText));
    if (hadNewNames) transcript->formatter.speakers.names = store_->speakerNames(meetingId);

    if (kind == FileKind::editedPartial || kind == FileKind::unrelated) {
        // The complete transcript gets another file. Its name begins with the start time, which depends on
        // the recorded UTC offset. So adding seconds to the offset leads to a name that no file has yet.
        file = TranscriptFiles::file(meeting, folder);
        while (files::exists(file)) {
            ++record.offsetSeconds;
            meeting = withRecordedUtcOffset(meeting, record);
            file = TranscriptFiles::file(meeting, folder);
        }
        record.file.clear(); // the new file doesn't exist yet
        oldText.reset();
    }
    if (kind != FileKind::edited) {
        const std::string newText = transcript->markdown();
        rememberVersion(digest(newText), record);
        records_.set(record); // first, so that after a crash the old and the new text count as Lavena's own
        const auto written = oldText == newText ? file : TranscriptFiles::write(newText, file, oldText);
        if (!written) return {file, hadNewNames}; // somebody has just saved it: retry later
        file = *written;
        record.lacksMeetingEnd = meeting.isOngoing();
    }
    record.file = TranscriptFiles::rename(file, meeting);
    // On a slow disk, writing takes a while. If the meeting was renamed meanwhile, the file must be, too.
    const auto now = store_->meeting(meetingId);
    record.isUnfinished = meeting.isOngoing() || (now && now->title != meeting.title);
    records_.set(record);
    return {record.file, hadNewNames};
}

TranscriptKeeper::Result TranscriptKeeper::update(std::int64_t meetingId, const Path& folder) {
    const auto meeting = store_->meeting(meetingId);
    // For a deleted meeting, write() only forgets the file.
    if (!meeting || find(*meeting, folder)) return write(meetingId, folder);
    TranscriptRecord record = records_.find(*meeting);
    if (!record.wasIn(folder)) return record.isUnfinished ? write(meetingId, folder) : Result();
    // The file isn't where it was. Usually the user has deleted it, so it isn't written again. But it may be
    // on a disk that comes back later, or has come back since find() looked for it. Then the record stays
    // unfinished, and the next update tries again.
    const bool isFolderMissing = !files::isFolder(folder);
    const bool isFileBack = !isFolderMissing && files::readIfPresent(record.file); // throws if unreadable
    record.isUnfinished = isFolderMissing || isFileBack;
    records_.set(record);
    return {};
}

TranscriptKeeper::Result TranscriptKeeper::rename(const Meeting& before, const Path& folder) {
    // Records which file it is, while it can still be found by its old name.
    if (const auto file = find(before, folder)) readAndRecord(*file, before);
    return update(before.id, folder);
}

void TranscriptKeeper::markFileNeeded(std::int64_t meetingId) {
    const auto meeting = store_->meeting(meetingId);
    if (meeting && !records_.markFileNeeded(*meeting)) throw StoreError(StoreError::Case::full);
}

std::vector<std::int64_t> TranscriptKeeper::unfinishedMeetings() {
    auto ids = records_.unfinishedMeetings();
    std::erase_if(ids, [this](std::int64_t id) {
        const auto meeting = store_->meeting(id);
        return meeting && meeting->isOngoing();
    });
    return ids;
}

// Noticing edited files

std::vector<std::int64_t> TranscriptKeeper::changedMeetings(const std::vector<Meeting>& meetings,
                                                            const Path& folder) {
    // A file is watched if its meeting has speakers, who can be named. Those of the five newest meetings are
    // watched in any case once the meeting is over. An editor may still have an old version of such a file
    // open, and save it over the complete transcript.
    const auto isWatched = [&, ids = store_->diarizedMeetingIds()](const Meeting& meeting) {
        const bool isAmongNewest = &meeting - meetings.data() < 5;
        return ids.contains(meeting.id) || (isAmongNewest && !meeting.isOngoing());
    };
    std::vector<std::int64_t> changed;
    for (const Meeting& meeting :
         meetings | std::views::filter(isWatched) | std::views::take(maxWatchedFiles)) {
        platform::checkCancellation(); // on a slow disk, each file takes a while
        const auto file = find(meeting, folder);
        if (!file || !hasChanged(*file)) continue;
        const std::string text = readAndRecord(*file, meeting);
        const bool hasNewNames =
            !changedNames(SpeakerSection::names(text), store_->speakerNames(meeting.id)).empty();
        const bool isOldVersion = !meeting.isOngoing() && TranscriptFormatter::lacksMeetingEnd(text);
        if (hasNewNames || isOldVersion) changed.push_back(meeting.id);
    }
    return changed;
}

/// Returns whether the file has changed since this function last examined it.
bool TranscriptKeeper::hasChanged(const Path& file) {
    const auto info = files::info(file);
    if (!info) return false;
    const Stamp now(info->modified.secondsSince1970, info->size, info->inode);
    return std::exchange(examined_[file], now) != now;
}

} // namespace lavena
