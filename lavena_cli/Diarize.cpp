#include "LavenaCore/Calls/HallucinationFilter.h"
#include "LavenaCore/Speakers/DiarizationScore.h"
#include "LavenaCore/Transcripts/TranscriptFormatter.h"
#include "LavenaSpeakers/SpeakerDiarizer.h"
#include "LavenaTranscription/SpeechTranscriber.h"
#include "Platform/System/Files.h"
#include "Platform/System/StandardStreams.h"
#include "Platform/Tasks/Cancellation.h"
#include "Platform/Text/Numbers.h"
#include "Platform/Text/WhiteSpace.h"
#include "lavena_cli/Commands.h"
#include "lavena_cli/Recording.h"
#include "lavena_cli/Reference.h"
#include "lavena_cli/Session.h"
#include "lavena_cli/Stopwatch.h"

#include <fmt/format.h>

#include <algorithm>
#include <optional>
#include <set>
#include <utility>

namespace lavena::cli {

namespace {

namespace numbers = platform::numbers;
using platform::streams::writeOutput;
using platform::streams::writeStandardError;
using Turns = std::vector<SpeakerTurn>;

constexpr double scoreStep = 0.01; // seconds; the turns are compared in frames of this length

// These two functions return the number in a text, or nothing if there is none.
std::optional<int> speakerCount(const std::optional<std::string>& text) {
    const auto count = text ? numbers::parseInteger(*text, /*allowPlus=*/true) : std::nullopt;
    return count && std::in_range<int>(*count) ? std::optional(int(*count)) : std::nullopt;
}
std::optional<double> clusteringThreshold(const std::optional<std::string>& text) {
    return text ? numbers::parseDecimal(*text, /*allowPlus=*/true) : std::nullopt;
}

void printTurns(const Turns& turns) {
    std::string lines;
    for (const SpeakerTurn& turn : turns)
        lines += fmt::format("{:7.2f} – {:7.2f}  Rozmówca {}\n", turn.start, turn.end, turn.speaker);
    writeOutput(lines);
}

void printTranscript(Session& session, const std::vector<Utterance>& spoken, const Turns& turns) {
    const HallucinationFilter filter(HallucinationFilter::defaultPhrases());
    for (const Utterance& utterance : spoken) {
        const std::string text = session.transcriber->transcribe(utterance.samples);
        if (!filter.accepts(text)) continue;
        const auto speaker = SpeakerTurns::speaker(start(utterance), end(utterance), turns);
        if (!writeOutput(fmt::format("**Rozmówca {}** ({}): {}\n", speaker ? fmt::to_string(*speaker) : "?",
                                     TranscriptFormatter::timestamp(start(utterance)), text)))
            return; // nobody reads the output any more
    }
}

/// Describes how well the turns agree with the reference, and then how well they do if each utterance gets a
/// single speaker.
std::string comparison(const Reference& reference, const DiarizationScore& score, const Turns& turns,
                       const std::vector<Utterance>& spoken) {
    std::vector<std::string> pairs;
    for (const auto& [label, speaker] : score.mapping) pairs.push_back(fmt::format("{}→{}", label, speaker));
    Turns utteranceTurns;
    for (const Utterance& utterance : spoken)
        if (const auto speaker = SpeakerTurns::speaker(start(utterance), end(utterance), turns))
            utteranceTurns.push_back({start(utterance), end(utterance), *speaker});
    const auto utteranceScore = DiarizationScore::compute(reference, utteranceTurns, scoreStep);
    return fmt::format("trafnie {:.1f}% · pomylony rozmówca {:.1f}% · bez rozmówcy {:.1f}% · "
                       "rozmówców: wzorzec {}, wynik {}\n"
                       "przypisanie: {}\n"
                       "jedna etykieta na wypowiedź ({} wypowiedzi): trafnie {:.1f}% · pomylony {:.1f}% · "
                       "bez rozmówcy {:.1f}%\n",
                       score.correct * 100, score.confused * 100, score.missed * 100, score.referenceSpeakers,
                       score.foundSpeakers, platform::text::joined(pairs, ", "), spoken.size(),
                       utteranceScore.correct * 100, utteranceScore.confused * 100,
                       utteranceScore.missed * 100);
}

/// Reports for how many words the speaker is right: first if each utterance gets a single speaker, then if
/// each word gets its own.
void reportWords(Session& session, const Reference& reference, const DiarizationScore& score,
                 const Turns& turns, const std::vector<Utterance>& spoken, double length) {
    const auto isRight = [&](std::optional<int> speaker, std::string_view label) {
        const auto expected = score.mapping.find(std::string(label));
        return expected != score.mapping.end() && speaker == expected->second;
    };

    session.prepareTranscriber();
    int total = 0, rightByUtterance = 0, rightByWord = 0;
    double whisperSeconds = 0;
    for (const Utterance& utterance : spoken) {
        const Stopwatch stopwatch;
        const RecognisedSpeech speech = session.transcriber->transcribeWords(utterance.samples);
        whisperSeconds += stopwatch.seconds();
        const auto utteranceSpeaker = SpeakerTurns::speaker(start(utterance), end(utterance), turns);
        for (const TimedWord& word : speech.words) {
            const double from = start(utterance) + word.start, to = start(utterance) + word.end;
            const double middle = (from + to) / 2;
            const std::string_view label = soleSpeaker(reference, middle);
            if (label.empty()) continue;
            ++total;
            auto speaker = SpeakerTurns::speaker(from, to, turns);
            // If nobody talks during the word, look half a second around it.
            if (!speaker) speaker = SpeakerTurns::speaker(middle - 0.5, middle + 0.5, turns);
            rightByUtterance += isRight(utteranceSpeaker, label);
            rightByWord += isRight(speaker, label);
        }
    }
    const auto percent = [&](int count) { return 100.0 * count / std::max(total, 1); };
    writeStandardError(fmt::format(
        "słowa ({}): jedna etykieta na wypowiedź {:.1f}% · etykieta na słowo {:.1f}% · "
        "Whisper ze znacznikami słów RTF {}\n",
        total, percent(rightByUtterance), percent(rightByWord), numbers::fixed(whisperSeconds / length, 2)));
}

} // namespace

void diarize(Session& session) {
    Arguments& arguments = session.arguments;
    const auto speakers = speakerCount(arguments.option("--speakers"));
    const auto threshold = clusteringThreshold(arguments.option("--threshold"));
    const auto referenceFile = arguments.option("--reference");
    const bool withText = arguments.flag("--transcribe"), withWords = arguments.flag("--words");

    std::vector<float> recording = readRecording(arguments.remainingWord());
    const double length = duration(recording.size());
    std::vector<Utterance> spoken;
    if (withText || referenceFile) spoken = utterances(recording);

    SpeakerDiarizer diarizer(speakers, threshold);
    if (withText) session.prepareTranscriber();
    const Stopwatch loadingStopwatch;
    prepare(diarizer);
    const double loadingSeconds = loadingStopwatch.seconds();
    const Stopwatch diarizationStopwatch;
    const Turns turns = diarizer.diarize(std::move(recording));
    const double diarizationSeconds = diarizationStopwatch.seconds();

    if (withText) {
        try {
            printTranscript(session, spoken, turns);
        } catch (const platform::Error&) {
            if (!platform::isCancelled()) printTurns(turns); // unlike the text, they are complete
            throw;
        }
    } else {
        printTurns(turns);
    }

    std::set<int> found;
    for (const SpeakerTurn& turn : turns) found.insert(turn.speaker);
    // RTF is the real-time factor: how long the work took, divided by the length of the recording.
    const std::string summary =
        fmt::format("\nnagranie {:.1f} s · rozmówców {} · wczytanie modeli {:.1f} s · "
                    "rozpoznawanie rozmówców {:.1f} s · RTF {:.3f}\n",
                    length, found.size(), loadingSeconds, diarizationSeconds,
                    length > 0 ? diarizationSeconds / length : 0);
    if (!referenceFile) return writeStandardError(summary);

    const auto reference = readReference(platform::files::expandingTilde(*referenceFile));
    if (!reference) throw CommandError("nie mogę odczytać " + *referenceFile);
    const auto score = DiarizationScore::compute(*reference, turns, scoreStep);
    writeStandardError(summary + comparison(*reference, score, turns, spoken));
    if (withWords) reportWords(session, *reference, score, turns, spoken, length);
}

} // namespace lavena::cli
