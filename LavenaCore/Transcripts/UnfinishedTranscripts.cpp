#include "LavenaCore/Transcripts/UnfinishedTranscripts.h"

#include "Platform/System/Files.h"
#include "Platform/Text/Numbers.h"

#include <string_view>
#include <utility>

namespace lavena {

namespace files = platform::files;
using platform::Path;

namespace {

constexpr std::string_view prefix = "unfinished-transcript-"; // of the names; the meeting's id follows
constexpr char separator = '\0';                              // neither a path nor a title has it

UnfinishedTranscripts::Place placeIn(const std::string& text) {
    const auto end = text.find(separator);
    if (end == text.npos) return {};
    return {text.substr(0, end), text.substr(end + 1)};
}

} // namespace

UnfinishedTranscripts::UnfinishedTranscripts(Path databaseFolder) : folder_(std::move(databaseFolder)) {
    try {
        for (const Path& entry : files::list(folder_)) {
            const std::string name = entry.filename();
            if (!name.starts_with(prefix)) continue;
            if (const auto id = platform::numbers::parseInteger(name.substr(prefix.size())))
                places_.emplace(*id, placeIn(files::read(entry)));
        }
    } catch (const platform::FileError&) {
        // Those that can't be read wait for the next start.
    }
}

std::vector<std::int64_t> UnfinishedTranscripts::meetings() const {
    const std::lock_guard lock(mutex_);
    std::vector<std::int64_t> ids;
    for (const auto& [id, _] : places_) ids.push_back(id);
    return ids;
}

std::optional<UnfinishedTranscripts::Place> UnfinishedTranscripts::find(std::int64_t meetingId) const {
    const std::lock_guard lock(mutex_);
    const auto found = places_.find(meetingId);
    return found != places_.end() ? std::optional(found->second) : std::nullopt;
}

void UnfinishedTranscripts::add(std::int64_t meetingId, const Place& place) {
    const std::lock_guard lock(mutex_);
    if (places_.try_emplace(meetingId, place).second) store(meetingId, place);
}

void UnfinishedTranscripts::set(std::int64_t meetingId, const Place& place) {
    const std::lock_guard lock(mutex_);
    const auto [known, isNew] = places_.try_emplace(meetingId, place);
    if (isNew || std::exchange(known->second, place) != place) store(meetingId, place);
}

void UnfinishedTranscripts::remove(std::int64_t meetingId) {
    const std::lock_guard lock(mutex_);
    if (places_.erase(meetingId) == 0) return;
    try {
        files::remove(file(meetingId));
    } catch (const platform::FileError&) {
        // The next start finds the transcript as it should be.
    }
}

Path UnfinishedTranscripts::file(std::int64_t meetingId) const {
    return folder_ / (std::string(prefix) + std::to_string(meetingId));
}

/// Under the lock.
void UnfinishedTranscripts::store(std::int64_t meetingId, const Place& place) {
    try {
        files::write(file(meetingId),
                     place.folder.empty() ? "" : place.folder.string() + separator + place.title);
    } catch (const platform::FileError&) {
        // The object knows it.
    }
}

} // namespace lavena
