#include "Lavena/Model/StoredTranscript.h"

#include "LavenaCore/Storage/TranscriptStore.h"

#include <algorithm>

namespace lavena {

std::vector<Segment> StoredTranscript::readSegments(TranscriptStore& store, std::int64_t meetingId) {
    std::vector<Segment> segments = store.segments(meetingId);
    std::ranges::stable_sort(segments, {}, &Segment::start); // the store returns them by id
    return segments;
}

std::optional<StoredTranscript> StoredTranscript::read(TranscriptStore& store, std::int64_t meetingId) {
    auto meeting = store.meeting(meetingId);
    if (!meeting) return std::nullopt;
    auto segments = readSegments(store, meetingId);
    auto speakers = store.readSpeakers(meetingId);
    return StoredTranscript{.meeting = std::move(*meeting),
                            .segments = std::move(segments),
                            .formatter = {.language = preferredLanguage(), .speakers = std::move(speakers)}};
}

} // namespace lavena
