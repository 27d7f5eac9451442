#pragma once

#include "Platform/System/Error.h"
#include "lavena_cli/Arguments.h"

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace lavena {
class SpeakerDiarizer;
class SpeechTranscriber;
} // namespace lavena

namespace lavena::cli {

/// A command can't go on. The user reads `what()`.
class CommandError : public platform::Error {
public:
    using Error::Error;
};

/// What every command finds ready. The user's settings are read, never written.
struct Session {
    /// Reads the settings and the options that hold for all commands. Loads no model.
    static Session start(std::string_view command, std::vector<std::string> words);

    Arguments arguments;
    std::optional<std::string> askModel; ///< the AI program's, for "ask" only
    std::shared_ptr<SpeechTranscriber> transcriber;
    /// Fetches and loads the speech model as far as needed, and tells about it on the standard error.
    std::function<void()> prepareTranscriber;
};

/// Fetches and loads the models that tell speakers apart. Throws CommandError.
void prepare(SpeakerDiarizer& diarizer);

} // namespace lavena::cli
