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

/// The number of newest meetings whose files are watched.
constexpr int watchedMeetings = 30;

/// Leaves out the speaker section, where people may type names.
std::string digest(std::string_view file) {
    constexpr std::string_view byteOrderMark = "\uFEFF"; // some editors add it
    if (file.starts_with(byteOrderMark)) file.remove_prefix(byteOrderMark.size());
    return platform::Digest::hex(platform::Digest::Kind::sha1, SpeakerSection::transcriptPart(file));
}

/// Remembers that Lavena wrote the text with this digest.
void rememberVersion(const std::string& version, TranscriptRecord& record) {
    std::erase(record.versions, version); // the latest comes last
    record.versions.push_back(version);
}

/// Sets the UTC offset with which the meeting's file was created, unless it is this computer's own: then
/// daylight saving time may still begin or end during the meeting.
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

/// Returns whether Lavena wrote this text: either it is in the record, or it equals the stored transcript, as
/// in a folder copied from another computer. In the second case it is added to the record.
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
    if (record.isPartial && record.file.empty())
        return Owner::stranger; // the meeting's own is yet to be made
    const bool isPartial = record.isPartial || TranscriptFormatter::isPartial(file);
    return isPartial && !meeting.isOngoing() ? Owner::userPartial : Owner::user;
}

/// Returns the file's text, and records where the meeting's file is in case its title or time zone changes.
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
    record.isUnfinished = true; // until all is done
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
        // The complete transcript gets another file, named after the next free second.
        while (files::exists(file = TranscriptFiles::file(meeting, folder))) {
            ++record.offsetSeconds;
            meeting = withRecordedOffset(meeting, record);
        }
        record.file.clear(); // until it exists
        found.reset();
    }
    if (owner != Owner::user) {
        const std::string text = transcript->markdown();
        rememberVersion(digest(text), record);
        records_.set(record); // before the file: after a crash in between, both versions are known
        const auto written = found == text ? file : TranscriptFiles::write(text, file, found);
        if (!written) return {file, hadNewNames}; // somebody has just saved it: retry next time
        file = *written;
        record.isPartial = meeting.isOngoing();
    }
    record.file = TranscriptFiles::rename(file, meeting);
    // On a slow disk this takes a while, and the meeting may have been renamed meanwhile.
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
    // The user has deleted it, unless the folder is missing as well or can't be read (which throws): then its
    // disk may come back.
    record.isUnfinished = !files::isFolder(folder) || files::readIfPresent(record.file);
    records_.set(record);
    return {};
}

TranscriptKeeper::Result TranscriptKeeper::rename(const Meeting& before, const Path& folder) {
    if (const auto file = find(before, folder)) examine(*file, before); // found by its old name
    return update(before.id, folder);
}

void TranscriptKeeper::requireFile(std::int64_t meetingId) {
    if (const auto meeting = store_->meeting(meetingId); meeting && !records_.requireFile(*meeting))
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
    // Even without speakers, the files of the latest meetings may be open in an editor.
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
            (!meeting.isOngoing() && TranscriptFormatter::isPartial(text))) // an editor saved an old text
            found.push_back(meeting.id);
    }
    return found;
}

/// Whether the file has changed since the last call.
bool TranscriptKeeper::hasChanged(const Path& file) {
    const auto info = files::info(file);
    if (!info) return false;
    const Stamp now(info->modified.secondsSince1970, info->size, info->inode);
    return std::exchange(examined_[file], now) != now;
}

} // namespace lavena
