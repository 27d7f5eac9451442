#include "LavenaCore/Calls/HallucinationFilter.h"
#include "LavenaCore/Transcripts/TranscriptFormatter.h"
#include "LavenaTranscription/SpeechTranscriber.h"
#include "Platform/System/StandardStreams.h"
#include "lavena_cli/Commands.h"
#include "lavena_cli/Recording.h"
#include "lavena_cli/Session.h"
#include "lavena_cli/Stopwatch.h"

#include <fmt/format.h>

#include <algorithm>

void lavena::cli::transcribe(Session& session) {
    std::vector<float> recording = readRecording(session.arguments.remainingWord());
    const double length = duration(recording.size());
    const std::vector<Utterance> spoken = utterances(recording);
    recording = std::vector<float>(); // frees hours of sound before the model needs the memory
    const Stopwatch preparationStopwatch;
    session.prepareTranscriber();
    const double preparationSeconds = preparationStopwatch.seconds();

    const HallucinationFilter filter(HallucinationFilter::defaultPhrases());
    int kept = 0;
    double recognitionSeconds = 0, longestSeconds = 0;
    for (const Utterance& utterance : spoken) {
        const Stopwatch stopwatch;
        const std::string text = session.transcriber->transcribe(utterance.samples);
        const double seconds = stopwatch.seconds();
        recognitionSeconds += seconds;
        longestSeconds = std::max(longestSeconds, seconds);
        if (!filter.accepts(text)) continue;
        ++kept;
        // If the reader of the output has gone, as when the user quits "less", nobody needs the rest.
        if (!platform::streams::writeOutput(
                fmt::format("[{}] {}\n", TranscriptFormatter::timestamp(start(utterance)), text)))
            break;
    }
    // RTF is the real-time factor: how long the recognition took, divided by the length of the recording.
    platform::streams::writeStandardError(
        fmt::format("\nnagranie {:.1f} s · wypowiedzi {} (zapisane {}) · wczytanie modelu {:.1f} s · "
                    "rozpoznawanie {:.1f} s · RTF {:.2f} · najdłuższa wypowiedź {:.1f} s\n",
                    length, spoken.size(), kept, preparationSeconds, recognitionSeconds,
                    length > 0 ? recognitionSeconds / length : 0, longestSeconds));
}
