#include "LavenaCore/Assistant/StreamAccumulator.h"

#include "LavenaCore/Assistant/ClaudeError.h"
#include "Platform/Text/WhiteSpace.h"

#include <algorithm>
#include <utility>

namespace lavena {

namespace {

std::optional<std::string> textAt(const JSONValue* object, std::string_view key) {
    const std::string* text = object ? object->findText(key) : nullptr;
    return text ? std::optional(*text) : std::nullopt;
}

std::optional<std::int64_t> indexOf(const JSONValue& event) {
    const JSONValue* index = event.find("index");
    return index ? index->intValue() : std::nullopt;
}

bool isOfType(const JSONValue& block, std::string_view type) {
    const std::string* text = block.findText("type");
    return text && *text == type;
}

} // namespace

std::optional<std::string> StreamAccumulator::apply(const JSONValue& event) {
    const std::string type = textAt(&event, "type").value_or("");
    if (type == "content_block_delta") return applyDelta(event);

    if (type == "message_start") {
        const JSONValue* message = event.find("message");
        model_ = textAt(message, "model");
        messageId_ = textAt(message, "id");
        if (message) mergeUsage(message->find("usage"));
    } else if (type == "content_block_start") {
        const auto index = indexOf(event);
        const JSONValue* block = event.find("content_block");
        if (index && block && block->objectValue())
            blocksByIndex_.insert_or_assign(*index, *block->objectValue());
    } else if (type == "message_delta") {
        const JSONValue* delta = event.find("delta");
        if (auto reason = textAt(delta, "stop_reason")) stopReason_ = std::move(reason);
        const JSONValue* details = delta ? delta->find("stop_details") : nullptr;
        if (details && !details->isNull()) stopDetails_ = *details;
        mergeUsage(event.find("usage"));
    } else if (type == "message_stop") {
        finished_ = true;
    } else if (type == "error") {
        const JSONValue* error = event.find("error");
        throw ClaudeError::stream(textAt(error, "type").value_or("error"),
                                  textAt(error, "message").value_or(""));
    }
    return std::nullopt;
}

std::optional<std::string> StreamAccumulator::applyDelta(const JSONValue& event) {
    const auto index = indexOf(event);
    const auto found = index ? blocksByIndex_.find(*index) : blocksByIndex_.end();
    const JSONValue* delta = event.find("delta");
    if (found == blocksByIndex_.end() || !delta) return std::nullopt;
    JSONValue::Object& block = found->second;

    if (const JSONValue* citation = delta->find("citation");
        citation && isOfType(*delta, "citations_delta")) {
        JSONValue& citations = block["citations"];
        if (!citations.arrayValue()) citations = JSONValue::Array();
        citations.arrayValue()->push_back(*citation);
    }
    // A delta of the type "text_delta" continues the block's member "text", and so on.
    for (const std::string member : {"text", "thinking", "signature"}) {
        if (!isOfType(*delta, member + "_delta")) continue;
        std::string piece = textAt(delta, member).value_or("");
        JSONValue& whole = block[member];
        if (!whole.stringValue()) whole = "";
        *whole.stringValue() += piece;
        if (member == "text") return piece;
    }
    return std::nullopt;
}

void StreamAccumulator::mergeUsage(const JSONValue* figures) {
    if (!figures || !figures->objectValue()) return;
    for (const auto& [key, figure] : *figures->objectValue())
        if (!figure.isNull()) usage_.insert_or_assign(key, figure);
}

std::int64_t StreamAccumulator::usageFigure(std::string_view key) const {
    const auto figure = usage_.find(key);
    return figure != usage_.end() ? figure->second.intValue().value_or(0) : 0;
}

JSONValue::Array StreamAccumulator::content() const {
    JSONValue::Array blocks;
    for (const auto& [_, block] : blocksByIndex_) blocks.emplace_back(block);
    return blocks;
}

std::string StreamAccumulator::text() const {
    std::string text;
    for (const JSONValue& block : content())
        if (isOfType(block, "text")) text += textAt(&block, "text").value_or("");
    if (!isCutOff()) return text;
    const auto trimmedText = platform::text::trimmedEnd(text, platform::text::Space::blanksAndBreaks);
    return trimmedText.empty() ? "" : std::string(trimmedText) + "…";
}

/// The "echo" is the answer on its way back to the service, together with the next question.
JSONValue::Array StreamAccumulator::sanitizeForEcho(JSONValue::Array blocks) {
    // A "fallback" block marks where another model took over. Before the last such mark, keep only the marks
    // and the text.
    const auto isFallback = [](const JSONValue& block) { return isOfType(block, "fallback"); };
    const auto last = std::find_if(blocks.rbegin(), blocks.rend(), isFallback).base();
    const auto kept = std::remove_if(blocks.begin(), last, [&](const JSONValue& block) {
        return !isFallback(block) && !isOfType(block, "text");
    });
    blocks.erase(kept, last);
    return blocks;
}

} // namespace lavena
