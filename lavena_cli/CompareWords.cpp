#include "LavenaAudio/AudioFileReader.h"
#include "LavenaTranscription/SpeechTranscriber.h"
#include "Platform/System/Files.h"
#include "Platform/System/StandardStreams.h"
#include "Platform/Tasks/Cancellation.h"
#include "Platform/Text/WhiteSpace.h"
#include "lavena_cli/Commands.h"
#include "lavena_cli/Recording.h"
#include "lavena_cli/Session.h"

#include <fmt/format.h>

#include <optional>

namespace lavena::cli {

namespace {

/// Returns the result of `recognise`, or nothing if recognition fails. compareWords() then prints "<błąd>".
template<class Recognise>
auto attempt(const Recognise& recognise) -> std::optional<decltype(recognise())> {
    try {
        return recognise();
    } catch (const platform::CancellationError&) {
        throw;
    } catch (const platform::Error&) {
        return std::nullopt;
    }
}

bool haveSameWords(std::string_view a, std::string_view b) {
    using platform::text::Space, platform::text::splitAtSpace;
    return splitAtSpace(a, Space::unicode) == splitAtSpace(b, Space::unicode);
}

} // namespace

/// Prints the utterances whose text differs if it is recognised together with word times.
void compareWords(Session& session) {
    const auto file = session.arguments.remainingWord();
    if (!file) throw CommandError("podaj plik audio");
    const auto recording = amplified(AudioFileReader::samples(platform::files::expandingTilde(*file)));
    session.prepareTranscriber();
    for (const Utterance& utterance : utterances(recording)) {
        const auto plain = attempt([&] { return session.transcriber->transcribe(utterance.samples); });
        const auto timed = attempt([&] { return session.transcriber->transcribeWords(utterance.samples); });
        if (plain && timed && haveSameWords(*plain, timed->text)) continue;
        std::string words;
        if (timed)
            for (const TimedWord& word : timed->words) words += word.text;
        constexpr const char* failed = "<błąd>"; // printed instead of the text if recognition has failed
        const int wordCount = timed ? int(timed->words.size()) : -1; // -1 if the words weren't recognised
        if (!platform::streams::writeOutput(
                fmt::format("[{:.1f} s, {:.1f} s długości, słów: {}]\n  bez:  {}\n  ze:   {}\n  słowa:{}\n",
                            start(utterance), duration(utterance.samples.size()), wordCount,
                            plain.value_or(failed), timed ? timed->text : failed, words)))
            return; // nobody reads the output any more
    }
}

} // namespace lavena::cli
