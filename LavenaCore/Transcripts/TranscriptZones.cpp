#include "LavenaCore/Transcripts/TranscriptZones.h"

#include "Platform/System/Files.h"
#include "Platform/Text/Numbers.h"
#include "Platform/Text/WhiteSpace.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace lavena {

namespace files = platform::files;
namespace numbers = platform::numbers;

namespace {

std::int64_t startOf(const Meeting& meeting) {
    return numbers::truncated(std::floor(meeting.startedAt.secondsSince1970)).value_or(0);
}

int offsetHere(const Meeting& meeting) { return platform::calendar::local(meeting.startedAt).offsetSeconds; }

} // namespace

TranscriptZones::TranscriptZones(const platform::Path& databaseFolder)
    : file_(databaseFolder / "transcript-zones") {
    read();
}

Meeting TranscriptZones::placed(Meeting meeting) const {
    const std::lock_guard lock(mutex_);
    const auto found = offsets_.find(startOf(meeting));
    if (found != offsets_.end() && found->second != offsetHere(meeting))
        meeting.offsetSeconds = found->second;
    return meeting;
}

Meeting TranscriptZones::keep(const Meeting& meeting) {
    {
        const std::lock_guard lock(mutex_);
        const std::int64_t start = startOf(meeting);
        if (!offsets_.contains(start)) {
            read();
            int offset = offsetHere(meeting);
            const auto isTaken = [&](const auto& other) {
                return other.first + other.second == start + offset;
            };
            // Clocks that were put back show the same time again, and each meeting has a file of its own.
            while (std::ranges::any_of(offsets_, isTaken)) ++offset;
            offsets_.emplace(start, offset);
            write();
        }
    }
    return placed(meeting);
}

void TranscriptZones::remove(const Meeting& meeting) {
    const std::lock_guard lock(mutex_);
    read();
    if (offsets_.erase(startOf(meeting)) > 0) write();
}

/// Under the lock. Adds what others have written meanwhile.
void TranscriptZones::read() {
    try {
        const std::string text = files::readIfPresent(file_).value_or("");
        for (const std::string_view line : platform::text::lines(text)) {
            const auto space = line.find(' ');
            if (space == line.npos) continue;
            const auto start = numbers::parseInteger(line.substr(0, space));
            const auto offset = numbers::parseInteger(line.substr(space + 1));
            if (start && offset && std::abs(*offset) < 86400) offsets_.emplace(*start, int(*offset));
        }
    } catch (const platform::FileError&) {
        // Known are those of this run.
    }
}

/// Under the lock.
void TranscriptZones::write() const {
    std::string text;
    for (const auto& [start, offset] : offsets_) text += fmt::format("{} {}\n", start, offset);
    try {
        files::write(file_, text);
    } catch (const platform::FileError&) {
        // The object knows them, and tries again with the next one.
    }
}

} // namespace lavena
