#include "Platform/Json/Json.h"
#include "Platform/Text/Numbers.h"
#include "Platform/Text/Utf8.h"

#include <algorithm>
#include <cmath>

namespace platform {

namespace {

class Writer {
public:
    explicit Writer(Json::Style style) : style_(style) {}

    std::string text;

    void value(const Json& json) {
        if (json.isNull())
            text += "null";
        else if (auto* boolean = json.boolean())
            text += *boolean ? "true" : "false";
        else if (auto* integer = json.integer())
            text += std::to_string(*integer);
        else if (auto* fraction = json.fraction())
            number(*fraction);
        else if (auto* string = json.string())
            quoted(*string);
        else if (auto* array = json.array())
            list(*array, '[', ']', [this](const Json& element) { value(element); });
        else
            object(*json.object());
    }

private:
    void number(double value) {
        if (!std::isfinite(value))
            throw JsonError(JsonError::Case::notFinite, "", "JSON can't represent " + numbers::toText(value));
        text += numbers::toText(value);
    }

    void object(const Json::Object& members) {
        const auto member = [this](const Json::Member& entry) {
            quoted(entry.first);
            text += style_.pretty ? " : " : ":";
            value(entry.second);
        };
        if (!style_.sortedKeys) return list(members, '{', '}', member);
        std::vector<const Json::Member*> sorted;
        for (const Json::Member& entry : members) sorted.push_back(&entry);
        std::sort(sorted.begin(), sorted.end(), [](auto* a, auto* b) { return a->first < b->first; });
        list(sorted, '{', '}', [&](const Json::Member* entry) { member(*entry); });
    }

    template<class Elements, class Write>
    void list(const Elements& elements, char open, char close, Write write) {
        text += open;
        ++level_;
        for (const auto& element : elements) {
            const bool isFirst = &element == elements.data();
            if (!isFirst) text += ',';
            newLine();
            write(element);
        }
        --level_;
        if (!elements.empty()) newLine();
        text += close;
    }

    void newLine() {
        if (!style_.pretty) return;
        text += '\n';
        text.append(2 * level_, ' ');
    }

    void quoted(const std::string& string) {
        if (!utf8::isValid(string)) return quoted(utf8::repaired(string));
        text += '"';
        for (char byte : string) {
            switch (byte) {
            case '"':
                text += "\\\"";
                break;
            case '\\':
                text += "\\\\";
                break;
            case '\n':
                text += "\\n";
                break;
            case '\r':
                text += "\\r";
                break;
            case '\t':
                text += "\\t";
                break;
            case '\b':
                text += "\\b";
                break;
            case '\f':
                text += "\\f";
                break;
            case '/':
                text += style_.escapeSlashes ? "\\/" : "/";
                break;
            default:
                if (static_cast<unsigned char>(byte) < 0x20) {
                    // Other control characters become "\u0000" to "\u001f".
                    text += "\\u00";
                    text += byte < 0x10 ? '0' : '1';
                    text += "0123456789abcdef"[byte & 0xF];
                } else {
                    text += byte;
                }
            }
        }
        text += '"';
    }

    const Json::Style style_;
    std::size_t level_ = 0;
};

} // namespace

std::string Json::write(Style style) const {
    Writer writer(style);
    writer.value(*this);
    return std::move(writer.text);
}

} // namespace platform
