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

/// A failure that ends a command. The user reads `what()`.
class CommandError : public platform::Error {
public:
    using Error::Error;
};

/// The arguments and the speech recogniser, which every command gets. The user's settings are read, but never
/// written.
struct Session {
    /// Reads the settings and the options that all commands share. Loads no model.
    static Session start(std::string_view command, std::vector<std::string> words);

    Arguments arguments;
    std::optional<std::string> askModel; ///< the model of the AI program, for "ask" only
    std::shared_ptr<SpeechTranscriber> transcriber;
    /// Downloads and loads the speech model if needed, and reports that on standard error.
    std::function<void()> prepareTranscriber;
};

/// Downloads and loads the models that tell speakers apart. Throws CommandError.
void prepare(SpeakerDiarizer& diarizer);

} // namespace lavena::cli
