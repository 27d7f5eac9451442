#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace lavena {

/// A Whisper model that the user may choose.
struct SpeechModelOption {
    enum class Note { recommended, accurate, fast };

    std::string id; ///< the end of the model folder's name
    int approxSizeMB = 0;
    Note note = Note::recommended;

    bool operator==(const SpeechModelOption&) const = default;

    static const std::vector<SpeechModelOption>& all();
    static constexpr std::string_view defaultId = "large-v3-v20240930_turbo_632MB";
};

} // namespace lavena
