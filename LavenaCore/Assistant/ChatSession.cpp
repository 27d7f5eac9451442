#include "LavenaCore/Assistant/ChatSession.h"

#include "Platform/Text/WhiteSpace.h"

#include <fmt/format.h>

#include <algorithm>
#include <tuple>
#include <utility>

namespace lavena {

namespace {

JSONValue textBlock(std::string text) {
    return JSONValue::object({{"type", "text"}, {"text", std::move(text)}});
}

JSONValue message(const char* role, JSONValue::Array content) {
    return JSONValue::object({{"role", role}, {"content", std::move(content)}});
}

bool hasText(const JSONValue& block) {
    const std::string* text = block.findText("text");
    return text && !platform::text::trimmed(*text, platform::text::Space::blanksAndBreaks).empty();
}

/// Formats the segments between tags that the system prompt explains. There must be at least one segment.
std::string transcriptChunk(const std::vector<Segment>& segments, const TranscriptFormatter& formatter) {
    // An earlier segment may end later than the last one.
    const auto byEnd = [](const Segment& a, const Segment& b) { return a.end < b.end; };
    const double end = std::max_element(segments.begin(), segments.end(), byEnd)->end;
    return fmt::format("<transkrypcja od=\"{}\" do=\"{}\">\n{}\n</transkrypcja>",
                       TranscriptFormatter::timestamp(segments.front().start),
                       TranscriptFormatter::timestamp(end), formatter.text(segments));
}

} // namespace

ChatSession::ChatSession(std::int64_t meetingId, TranscriptFormatter transcriptFormatter)
    : formatter(std::move(transcriptFormatter)), meetingId_(meetingId) {}

JSONValue::Array ChatSession::beginTurn(std::string_view question, const std::vector<Segment>& newSegments,
                                        double meetingElapsedSeconds) {
    rollback();
    beforeTurn_ = State{messages_.size(), lastSentSegmentId_};

    std::vector<Segment> segments;
    for (const Segment& segment : newSegments)
        if (segment.meetingId == meetingId_ && segment.id > lastSentSegmentId_) segments.push_back(segment);
    for (const Segment& segment : segments) lastSentSegmentId_ = std::max(lastSentSegmentId_, segment.id);
    std::sort(segments.begin(), segments.end(), [](const Segment& a, const Segment& b) {
        return std::tie(a.start, a.id) < std::tie(b.start, b.id);
    });

    JSONValue::Array content;
    if (!segments.empty()) content.push_back(textBlock(transcriptChunk(segments, formatter)));
    content.push_back(textBlock(fmt::format(
        "Czas spotkania: {}\n\n{}", TranscriptFormatter::timestamp(meetingElapsedSeconds), question)));
    messages_.push_back(message("user", std::move(content)));
    return messages_;
}

bool ChatSession::commit(JSONValue::Array assistantContent) {
    if (!beforeTurn_) return false;
    if (std::none_of(assistantContent.begin(), assistantContent.end(), hasText)) {
        rollback();
        return false;
    }
    // The service may reject an empty text block. It would then reject every later question, too, because
    // each one repeats the conversation.
    std::erase_if(assistantContent,
                  [](const JSONValue& block) { return block.findText("text") && !hasText(block); });
    messages_.push_back(message("assistant", std::move(assistantContent)));
    beforeTurn_.reset();
    return true;
}

void ChatSession::rollback() {
    if (!beforeTurn_) return;
    messages_.resize(beforeTurn_->messageCount);
    lastSentSegmentId_ = beforeTurn_->lastSentSegmentId;
    beforeTurn_.reset();
}

} // namespace lavena
