#pragma once

#include "LavenaCore/Texts/Text.h"

#include <string>
#include <string_view>
#include <vector>

namespace lavena {

/// A Whisper model that the user may choose.
struct SpeechModelOption {
    std::string id; ///< the end of the model folder's name
    std::string name;
    int approxSizeMB;
    Text note; ///< what it is good for

    static const std::vector<SpeechModelOption>& all();
    /// Returns a null pointer for an unknown id.
    static const SpeechModelOption* option(std::string_view id);
    static constexpr std::string_view defaultId = "large-v3-v20240930_turbo_632MB";
};

} // namespace lavena
