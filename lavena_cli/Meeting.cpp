#include "LavenaAudio/SpeakerAudioBuffer.h"
#include "LavenaCore/Speakers/DiarizationScore.h"
#include "LavenaCore/Storage/TranscriptStore.h"
#include "LavenaCore/Transcripts/TranscriptFormatter.h"
#include "LavenaSpeakers/DiarizationEngine.h"
#include "LavenaSpeakers/MeetingDiarization.h"
#include "LavenaSpeakers/SpeakerDiarizer.h"
#include "LavenaTranscription/SpeechTranscriber.h"
#include "LavenaTranscription/TranscriptionPipeline.h"
#include "Platform/System/Folders.h"
#include "Platform/System/Random.h"
#include "Platform/System/StandardStreams.h"
#include "Platform/Text/Numbers.h"
#include "Platform/Text/WhiteSpace.h"
#include "lavena_cli/Commands.h"
#include "lavena_cli/FileSource.h"
#include "lavena_cli/Recording.h"
#include "lavena_cli/Reference.h"
#include "lavena_cli/Session.h"
#include "lavena_cli/Stopwatch.h"

#include <fmt/format.h>

#include <algorithm>
#include <memory>
#include <mutex>
#include <optional>
#include <set>

namespace lavena::cli {

namespace {

using platform::streams::writeStandardError;

/// A database file that is deleted when the command ends, even if it fails.
class TemporaryDatabase {
public:
    TemporaryDatabase() = default;
    TemporaryDatabase(const TemporaryDatabase&) = delete;
    ~TemporaryDatabase() {
        // SQLite keeps two more files beside the database. If one can't be deleted, it is left to the system,
        // which clears its folder for temporary files.
        std::error_code ignored;
        for (const char* ending : {"", "-wal", "-shm"})
            std::filesystem::remove(path.string() + ending, ignored);
    }

    const platform::Path path =
        platform::folders::temporary() / ("lavena-meeting-" + platform::uuid() + ".sqlite");
};

/// A recogniser that refuses all further utterances once the command is cancelled. The pipeline finishes its
/// queue even then, and would otherwise go on for a long time.
class StoppableTranscriber : public SpeechTranscriber {
public:
    explicit StoppableTranscriber(std::shared_ptr<SpeechTranscriber> transcriber)
        : transcriber_(std::move(transcriber)) {}

    std::string transcribe(std::span<const float> samples) override {
        const platform::CancellationScope scope(cancellation);
        platform::checkCancellation();
        return transcriber_->transcribe(samples);
    }
    RecognisedSpeech transcribeWords(std::span<const float> samples) override {
        const platform::CancellationScope scope(cancellation);
        platform::checkCancellation();
        return transcriber_->transcribeWords(samples);
    }

    const platform::Cancellation cancellation = platform::Cancellation::current().child();

private:
    const std::shared_ptr<SpeechTranscriber> transcriber_;
};

/// Transcribes the recording like a live meeting. Reports how many utterances couldn't be recognised.
void transcribe(std::vector<float> recording, const std::shared_ptr<TranscriptStore>& store,
                std::int64_t meetingId, const std::shared_ptr<SpeechTranscriber>& sessionTranscriber,
                const std::shared_ptr<SpeakerAudioBuffer>& speakerAudio) {
    const auto transcriber = std::make_shared<StoppableTranscriber>(sessionTranscriber);
    const auto source = std::make_shared<FileSource>(std::move(recording));
    std::mutex mutex; // protects the next three variables
    int unrecognised = 0;
    std::string reason;
    std::exception_ptr storeFailure;

    // Create the pipeline last, because its clock starts here. Anything slow between this and start() would
    // shift all of the sound.
    TranscriptionPipeline pipeline(store, meetingId, platform::Date::now(), transcriber,
                                   HallucinationFilter(HallucinationFilter::defaultPhrases()),
                                   /*echoSuppression=*/false, speakerAudio);
    pipeline.onError = [&](const std::exception_ptr& failure) {
        const std::lock_guard lock(mutex);
        try {
            std::rethrow_exception(failure);
        } catch (const StoreError&) {
            storeFailure = failure;
            transcriber->cancellation.cancel(); // the rest couldn't be stored either
        } catch (const std::exception& error) {
            ++unrecognised;
            reason = error.what();
        }
    };
    pipeline.start({source}); // returns when the whole recording has been played
    pipeline.stop();
    pipeline.drain();

    platform::checkCancellation();
    if (storeFailure) std::rethrow_exception(storeFailure);
    if (unrecognised > 0)
        writeStandardError(fmt::format("wypowiedzi nierozpoznane: {} ({})\n", unrecognised, reason));
}

/// Returns whether the words make up the text, apart from the spacing.
bool wordsMatchText(const std::vector<TimedWord>& words, std::string_view text) {
    using platform::text::Space, platform::text::splitAtSpace;
    std::string joined;
    for (const TimedWord& word : words) joined += word.text; // includes the space before the word
    return splitAtSpace(joined, Space::unicode) == splitAtSpace(text, Space::unicode);
}

std::string statistics(const std::vector<Segment>& segments, const MeetingSpeakers& speakers) {
    int withWords = 0, differing = 0;
    for (const Segment& segment : segments) {
        const auto words = speakers.words.find(segment.id);
        if (words == speakers.words.end()) continue;
        ++withWords;
        if (!wordsMatchText(words->second, segment.text)) ++differing;
    }
    std::set<int> numbers;
    for (const SpeakerTurn& turn : speakers.turns) numbers.insert(turn.speaker);
    return fmt::format("wypowiedzi: {}, ze słowami: {}, rozmówców: {}\n"
                       "wypowiedzi, w których słowa nie składają się na tekst: {}\n",
                       segments.size(), withWords, numbers.size(), differing);
}

/// Describes how often the transcript names the right speaker.
std::string comparison(const std::vector<Segment>& segments, const MeetingSpeakers& speakers,
                       const Reference& reference) {
    std::vector<SpeakerTurn> found;
    for (const Segment& segment : segments)
        for (const MeetingSpeakers::Piece& piece : speakers.pieces(segment))
            if (piece.speaker) found.push_back({piece.start, piece.end, *piece.speaker});
    // Speakers are compared in frames of 0.01 s.
    const auto score = DiarizationScore::compute(reference, found, 0.01);

    int correct = 0, confused = 0, unlabelled = 0;
    for (const Segment& segment : segments) {
        const auto words = speakers.words.find(segment.id);
        if (words == speakers.words.end()) continue;
        const auto pieces = speakers.pieces(segment);
        for (const TimedWord& word : words->second) {
            const std::string label(soleSpeaker(reference, (word.start + word.end) / 2));
            if (label.empty()) continue;
            // Find the piece that contains the word. Its bounds may differ by a rounding error.
            const auto piece = std::ranges::find_if(pieces, [&](const MeetingSpeakers::Piece& each) {
                return each.start <= word.start + 0.001 && word.end <= each.end + 0.001;
            });
            const auto expected = score.mapping.find(label);
            if (piece == pieces.end() || !piece->speaker)
                ++unlabelled;
            else if (expected != score.mapping.end() && expected->second == *piece->speaker)
                ++correct;
            else
                ++confused;
        }
    }
    const int words = correct + confused + unlabelled;
    const auto percent = [&](int count) { return 100.0 * count / std::max(words, 1); };
    return fmt::format("plik vs wzorzec: właściwy rozmówca {:.1f}%, pomylony {:.1f}%, bez etykiety {:.1f}% "
                       "(mowy ze wzorca)\n"
                       "słowa (w mowie ze wzorca): właściwy rozmówca {:.1f}%, pomylony {:.1f}%, "
                       "bez etykiety {:.1f}% ({} słów)\n",
                       score.correct * 100, score.confused * 100, score.missed * 100, percent(correct),
                       percent(confused), percent(unlabelled), words);
}

} // namespace

void meeting(Session& session) {
    const auto referenceFile = session.arguments.option("--reference");
    const bool withSpeakers = !session.arguments.flag("--no-speakers");
    std::vector<float> recording = readRecording(session.arguments.remainingWord());
    const double length = duration(recording.size());
    const auto reference = referenceFile ? readReference(*referenceFile) : std::nullopt;
    if (referenceFile && !reference)
        writeStandardError("nie mogę odczytać " + *referenceFile + ", nie będzie oceny trafności\n");
    session.prepareTranscriber();
    // The diarizer, which tells the speakers apart, is needed only after the recognition. But if its models
    // can't be loaded, the user should learn that now, and not hours later.
    const auto diarizer = std::make_shared<SpeakerDiarizer>();
    if (withSpeakers) prepare(*diarizer);

    const TemporaryDatabase database;
    const auto store = std::make_shared<TranscriptStore>(database.path);
    Meeting meeting = store->createMeeting("Próba", platform::Date::now());
    std::optional<MeetingDiarization> diarization; // stores the speakers that the diarizer finds
    if (withSpeakers) diarization.emplace(std::make_shared<DiarizationEngine>(diarizer), store, meeting.id);

    const Stopwatch transcriptionStopwatch;
    transcribe(std::move(recording), store, meeting.id, session.transcriber,
               diarization ? diarization->audio : nullptr);
    const double transcriptionSeconds = transcriptionStopwatch.seconds();
    // Speakers are told apart only in the sound that `diarization` has kept, which is three hours at most.
    const double diarizedLength =
        diarization ? duration(std::size_t(diarization->audio->endPosition())) : length;
    const Stopwatch speakerStopwatch;
    std::optional<CommandError> diarizationFailure;
    try {
        if (diarization) diarization->finish();
    } catch (const platform::CancellationError&) {
        throw;
    } catch (const platform::Error& error) {
        diarizationFailure.emplace(std::string("rozpoznawanie rozmówców: ") + error.what());
    }
    const double speakerSeconds = speakerStopwatch.seconds();

    std::vector<Segment> segments = store->segments(meeting.id);
    const MeetingSpeakers speakers = store->speakers(meeting.id);
    try {
        store->endMeeting(meeting.id, platform::Date::now());
        meeting = store->meeting(meeting.id).value_or(meeting);
    } catch (const StoreError&) {
        // The transcript is complete; only its end time is missing.
    }
    std::ranges::stable_sort(segments, {}, &Segment::start);
    platform::streams::writeOutput(
        TranscriptFormatter{Language::polish, speakers}.markdown(meeting, segments) + "\n");
    if (diarizationFailure) throw *diarizationFailure;
    if (!segments.empty() && segments.back().start > diarizedLength)
        writeStandardError("uwaga: nagranie jest za długie, od " +
                           TranscriptFormatter::timestamp(diarizedLength) + " rozmówcy nie są rozróżniani\n");

    writeStandardError(
        fmt::format("nagranie {:.1f} s; transkrypcja {:.1f} s (RTF {}, {}); "
                    "rozpoznawanie rozmówców {:.1f} s\n",
                    length, transcriptionSeconds, platform::numbers::fixed(transcriptionSeconds / length, 3),
                    withSpeakers ? "ze znacznikami słów" : "bez znaczników słów", speakerSeconds) +
        statistics(segments, speakers) + (reference ? comparison(segments, speakers, *reference) : ""));
}

} // namespace lavena::cli
