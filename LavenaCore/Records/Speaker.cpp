#include "LavenaCore/Records/Speaker.h"

namespace lavena {

std::string_view rawValue(Speaker speaker) {
    switch (speaker) {
    case Speaker::me:
        return "me";
    case Speaker::others:
        break;
    }
    return "others";
}

std::optional<Speaker> speakerWithRawValue(std::string_view text) {
    if (text == "me") return Speaker::me;
    if (text == "others") return Speaker::others;
    return std::nullopt;
}

} // namespace lavena
