#pragma once

#include <optional>
#include <string_view>

namespace lavena {

/// Who spoke: the user at the microphone, or anyone heard in the sound that other programs play.
enum class Speaker { me, others };

std::string_view rawValue(Speaker speaker); ///< "me", "others"
std::optional<Speaker> speakerWithRawValue(std::string_view text);

} // namespace lavena
