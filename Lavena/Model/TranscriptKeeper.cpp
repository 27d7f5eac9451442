#include "Lavena/Model/TranscriptKeeper.h"

#include "Lavena/Model/StoredTranscript.h"
#include "LavenaCore/Speakers/SpeakerSection.h"
#include "LavenaCore/Storage/TranscriptStore.h"
#include "LavenaCore/Transcripts/TranscriptFiles.h"
#include "Platform/System/Files.h"
#include "Platform/Tasks/Cancellation.h"
#include "Platform/Text/WhiteSpace.h"

#include <algorithm>
#include <functional>
#include <set>
#include <string>
#include <string_view>

namespace lavena {

namespace files = platform::files;
using platform::Path;
using platform::text::Space;

namespace {

using Names = std::map<int, std::string>;

/// So many of the newest meetings with speakers are watched.
constexpr int watchedMeetings = 30;

std::size_t hashOfTranscript(std::string_view file) {
    return std::hash<std::string>()(SpeakerSection::transcriptPart(file));
}

Meeting titled(Meeting meeting, const std::string& title) {
    meeting.title = title;
    return meeting;
}

/// Known not to be there. Of a disk that doesn't answer nothing is known.
bool isMissing(const Path& path) {
    std::error_code ignored;
    return std::filesystem::status(path, ignored).type() == std::filesystem::file_type::not_found;
}

std::string withoutSpace(std::string_view text) {
    return platform::text::joined(platform::text::splitAtSpace(text, Space::property), "");
}

/// Reads the transcript of a file that this program, or an earlier one, has written at some time. What it
/// holds depends on what was known then.
class EarlierTranscript {
public:
    EarlierTranscript(const StoredTranscript& now, const Names& names) : now_(now), names_(names) {}

    /// Whether nobody has changed anything since: the file is the whole transcript, perhaps from before the
    /// speakers were told apart, or a part of it from before the recording ended.
    bool isUntouched(std::string_view file) const {
        const std::string part = SpeakerSection::transcriptPart(file);
        MeetingSpeakers speakers = now_.formatter.speakers;
        speakers.names = names_;
        return std::ranges::any_of(allLanguages, [&](Language language) {
            return isWhole(part, {language, speakers}) || isWhole(part, {language}) ||
                   isUnfinished(part, language);
        });
    }

private:
    bool isWhole(std::string_view part, const TranscriptFormatter& formatter) const {
        return part == SpeakerSection::transcriptPart(formatter.markdown(now_.meeting, now_.segments));
    }

    /// Some of the utterances in their order, whoever was thought to have said them.
    bool isUnfinished(std::string_view part, Language language) const {
        Meeting meeting = now_.meeting;
        meeting.endedAt.reset();
        const std::string heading =
            SpeakerSection::transcriptPart(TranscriptFormatter{language}.markdown(meeting, {}));
        if (!part.starts_with(heading)) return false;
        const std::string text = spoken(part.substr(heading.size()));
        std::set<std::size_t> ends{0}; // of what the utterances so far may have left in the file
        for (const Segment& segment : now_.segments) {
            const std::string utterance = withoutSpace(segment.text);
            std::set<std::size_t> next = ends;
            for (const std::size_t end : ends)
                if (text.compare(end, utterance.size(), utterance) == 0) next.insert(end + utterance.size());
            ends = std::move(next);
        }
        return ends.contains(text.size());
    }

    /// All that was said, without white space, and what no program puts there.
    std::string spoken(std::string_view lines) const {
        std::string text;
        for (const std::string_view line : platform::text::lines(lines)) {
            std::string_view words = line;
            if (const auto time = line.find("] "); line.starts_with("- [") && time != line.npos)
                words.remove_prefix(time + 2 + labelSize(line.substr(time + 2)));
            text += withoutSpace(words);
        }
        return text;
    }

    /// Of the speaker and the colon; 0 for a speaker that nobody knows.
    std::size_t labelSize(std::string_view line) const {
        std::size_t size = 0;
        const auto consider = [&](const std::string& label) {
            if (line.starts_with(label + ": ")) size = std::max(size, label.size() + 2);
        };
        for (const auto& [_, name] : names_) consider(name);
        for (const Language language : allLanguages) {
            const TranscriptFormatter formatter{language};
            for (const Speaker speaker : {Speaker::me, Speaker::others})
                consider(formatter.label(speaker, std::nullopt));
            const std::string numbered = std::string(SpeakerSection::speaker.in(language)) + " ";
            if (!line.starts_with(numbered)) continue;
            const std::size_t end = line.find_first_not_of("0123456789", numbered.size());
            consider(std::string(line.substr(0, end)));
        }
        return size;
    }

    const StoredTranscript& now_;
    const Names& names_;
};

} // namespace

TranscriptKeeper::TranscriptKeeper(std::shared_ptr<TranscriptStore> store,
                                   std::shared_ptr<UnfinishedTranscripts> unfinished)
    : store_(std::move(store)), unfinished_(std::move(unfinished)), zones_(store_->path().parent_path()) {}

std::optional<TranscriptKeeper::Stamp> TranscriptKeeper::stamp(const Path& file) {
    const auto info = files::info(file);
    if (!info) return std::nullopt;
    return Stamp(info->modified.secondsSince1970, info->size, info->inode);
}

bool TranscriptKeeper::isAsWritten(const Path& file) const {
    const auto written = written_.find(file);
    return written != written_.end() && written->second.stamp == stamp(file);
}

/// Stores the names in the file. Tells whether the file may be written: nobody else has.
bool TranscriptKeeper::takeIn(StoredTranscript& transcript, const Path& file, Result& result) {
    if (isAsWritten(file)) return true;
    const auto text = files::readIfPresent(file);
    if (!text) return true;
    Names& names = transcript.formatter.speakers.names;
    const Names before = names;
    if (store_->setSpeakerNames(transcript.meeting.id, SpeakerSection::names(*text))) {
        result.hadNewNames = true;
        names = store_->speakerNames(transcript.meeting.id);
    }
    if (SpeakerSection::hasNotes(*text)) return false;
    const auto written = written_.find(file);
    if (written != written_.end()) return written->second.transcripts.contains(hashOfTranscript(*text));
    return EarlierTranscript(transcript, before).isUntouched(*text);
}

Path TranscriptKeeper::put(const std::string& text, const Meeting& meeting, const Path& folder) {
    Path file = TranscriptFiles::file(meeting, folder);
    if (!files::exists(file) || files::readIfPresent(file) != text)
        file = TranscriptFiles::write(text, meeting, folder);
    if (const auto now = stamp(file)) {
        Written& written = written_[file];
        written.stamp = *now;
        written.transcripts.insert(hashOfTranscript(text));
    }
    return file;
}

/// Gives the file that was written for another title its new name, if it is there.
void TranscriptKeeper::rename(StoredTranscript& transcript, const std::string& title, const Path& folder,
                              Result& result) {
    const Meeting now = transcript.meeting, before = titled(now, title);
    const Path old = TranscriptFiles::file(before, folder);
    if (!files::exists(old)) return;
    transcript.meeting = before; // as the file has it
    const bool isOurs = takeIn(transcript, old, result);
    transcript.meeting = now;
    // First the heading: a file with an old one would count as its reader's own.
    if (isOurs) put(transcript.markdown(), before, folder);
    TranscriptFiles::rename(before, now, folder);
    if (files::exists(old)) return; // another file has the name already: each stays as it is
    if (auto written = written_.extract(old)) {
        written.key() = TranscriptFiles::file(now, folder);
        written_.insert(std::move(written));
    }
}

TranscriptKeeper::Result TranscriptKeeper::bringUpToDate(StoredTranscript& transcript, const Path& folder) {
    Result result;
    const auto last = unfinished_->find(transcript.meeting.id);
    if (last && last->folder == folder && last->title != transcript.meeting.title)
        rename(transcript, last->title, folder, result);
    result.file = TranscriptFiles::file(transcript.meeting, folder);
    while (true) {
        const auto found = stamp(*result.file);
        if (!takeIn(transcript, *result.file, result)) return result;
        const std::string text = transcript.markdown();
        if (stamp(*result.file) != found) continue; // somebody saved it in this moment
        result.file = put(text, transcript.meeting, folder);
        return result;
    }
}

TranscriptKeeper::Result TranscriptKeeper::write(std::int64_t meetingId, const Path& folder) {
    auto transcript = StoredTranscript::read(*store_, meetingId);
    if (!transcript || transcript->segments.empty()) {
        unfinished_->remove(meetingId);
        return {};
    }
    const Meeting meeting = transcript->meeting = zones_.keep(transcript->meeting);
    const UnfinishedTranscripts::Place place{folder, meeting.title};
    try {
        Result result = bringUpToDate(*transcript, folder);
        meeting.isOngoing() ? unfinished_->set(meetingId, place) : unfinished_->remove(meetingId);
        return result;
    } catch (const platform::FileError&) {
        const Path file = TranscriptFiles::file(meeting, folder);
        if (written_.contains(file) || files::exists(file))
            unfinished_->set(meetingId, place);
        else
            unfinished_->add(meetingId, {});
        throw;
    }
}

TranscriptKeeper::Result TranscriptKeeper::update(std::int64_t meetingId, const Path& folder) {
    const auto meeting = store_->meeting(meetingId);
    if (!meeting) return write(meetingId, folder);
    const auto last =
        unfinished_->find(meetingId).value_or(UnfinishedTranscripts::Place{folder, meeting->title});
    const Meeting before = titled(zones_.placed(*meeting), last.title);
    if (!last.folder.empty() && isMissing(TranscriptFiles::file(before, last.folder))) {
        const bool isDeleted = files::isFolder(last.folder);
        if (isDeleted) unfinished_->remove(meetingId);
        // Where the folder is missing, too, its disk may come back, unless the user has chosen another.
        if (isDeleted || last.folder == folder) return {};
    }
    return write(meetingId, folder);
}

std::vector<std::int64_t> TranscriptKeeper::unfinishedMeetings() const {
    auto ids = unfinished_->meetings();
    std::erase_if(ids, [this](std::int64_t id) {
        const auto meeting = store_->meeting(id);
        return meeting && meeting->isOngoing();
    });
    return ids;
}

std::vector<std::int64_t> TranscriptKeeper::meetingsWithNewNames(const std::vector<Meeting>& meetings,
                                                                 const Path& folder) {
    const std::set<std::int64_t> identified = store_->diarizedMeetingIds();
    std::vector<std::int64_t> found;
    int watched = 0;
    for (const Meeting& meeting : meetings) {
        if (!identified.contains(meeting.id)) continue;
        if (++watched > watchedMeetings) break;
        platform::checkCancellation(); // a slow disk takes its time over each
        const Path file = TranscriptFiles::file(zones_.placed(meeting), folder);
        const auto now = stamp(file);
        if (now) zones_.keep(meeting);
        const auto last = examined_.find(file);
        if (!now || (last != examined_.end() && last->second == *now) || isAsWritten(file)) continue;
        examined_.insert_or_assign(file, *now);
        try {
            const Names stored = store_->speakerNames(meeting.id);
            for (const auto& [speaker, name] : SpeakerSection::names(files::read(file))) {
                const auto known = stored.find(speaker);
                if (name == (known != stored.end() ? std::optional(known->second) : std::nullopt)) continue;
                found.push_back(meeting.id);
                break;
            }
        } catch (const platform::FileError&) {
            // Its next change brings it back here.
        }
    }
    return found;
}

std::optional<Path> TranscriptKeeper::find(const Meeting& meeting, const Path& folder) const {
    const Path file = TranscriptFiles::file(zones_.placed(meeting), folder);
    return files::exists(file) ? std::optional(file) : std::nullopt;
}

} // namespace lavena
