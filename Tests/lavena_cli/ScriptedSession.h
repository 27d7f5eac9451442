#pragma once

#include "LavenaTranscription/SpeechTranscriber.h"
#include "lavena_cli/Session.h"

#include <functional>
#include <gtest/gtest.h>

namespace test {

/// Given instead of a text, makes the recognition of an utterance fail.
constexpr std::nullopt_t failure = std::nullopt;

/// Recognises the given texts, one for each utterance: those in `timed` if a command wants to know when each
/// word was said, otherwise those in `plain`.
class ScriptedTranscriber : public lavena::SpeechTranscriber {
public:
    using Texts = std::vector<std::optional<lavena::RecognisedSpeech>>;
    ScriptedTranscriber(Texts plain, Texts timed) : plain_(std::move(plain)), timed_(std::move(timed)) {}

    std::string transcribe(std::span<const float>) override { return next(plain_).text; }
    lavena::RecognisedSpeech transcribeWords(std::span<const float>) override { return next(timed_); }

private:
    static lavena::RecognisedSpeech next(Texts& texts) {
        auto text = std::move(texts.at(0));
        texts.erase(texts.begin());
        return text ? *text : throw platform::Error("no text");
    }
    Texts plain_, timed_;
};

struct Printed {
    std::string output, errors;
};
/// Runs a command in this process.
inline Printed run(void (*command)(lavena::cli::Session&), std::vector<std::string> arguments,
                   ScriptedTranscriber::Texts plain, ScriptedTranscriber::Texts timed = {}) {
    lavena::cli::Session session{
        .arguments = lavena::cli::Arguments(std::move(arguments)),
        .askModel = {},
        .transcriber = std::make_shared<ScriptedTranscriber>(std::move(plain), std::move(timed)),
        .prepareTranscriber = [] {}};
    testing::internal::CaptureStdout();
    testing::internal::CaptureStderr();
    std::string failure;
    try {
        command(session);
    } catch (const platform::Error& error) {
        failure = error.what();
    }
    return {testing::internal::GetCapturedStdout(), testing::internal::GetCapturedStderr() + failure};
}

} // namespace test
