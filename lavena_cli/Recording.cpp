#include "lavena_cli/Recording.h"

#include "LavenaAudio/AudioFileReader.h"
#include "LavenaAudio/DcOffsetFilter.h"
#include "LavenaCore/Calls/QuietSpeechDetector.h"
#include "Platform/Audio/AudioError.h"
#include "Platform/System/Files.h"
#include "Platform/System/StandardStreams.h"
#include "lavena_cli/CommandLine.h"
#include "lavena_cli/Session.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace lavena::cli {

std::vector<float> readRecording(const std::optional<std::string>& file) {
    if (!file) throw CommandError("podaj plik audio\n\n" + usage());
    try {
        AudioFileReader::Missing missing;
        auto samples = AudioFileReader::samples(platform::files::expandingTilde(*file), &missing);
        if (missing.end)
            platform::streams::writeStandardError("uwaga: " + *file +
                                                  " się urywa, nagranie miało być dłuższe\n");
        if (missing.otherTracks)
            platform::streams::writeStandardError("uwaga: " + *file +
                                                  " ma kilka ścieżek dźwiękowych, czytam tylko jedną\n");
        return amplified(std::move(samples));
    } catch (const platform::AudioError& error) {
        throw CommandError("nie mogę odczytać " + *file + ": " + error.what());
    }
}

std::vector<float> amplified(std::vector<float> recording) {
    DcOffsetFilter().apply(recording);
    const float gain = QuietSpeechDetector::gain(recording);
    for (float& sample : recording) sample *= gain;
    return recording;
}

double duration(std::size_t samples) { return double(samples) / 16'000; }

std::vector<Utterance> utterances(std::span<const float> recording) {
    // The sound is fed minute by minute, because the segmenter copies what it gets. Hours of sound take much
    // memory.
    constexpr std::size_t minute = 60 * 16'000;
    SpeechSegmenter segmenter;
    std::vector<Utterance> utterances;
    while (!recording.empty()) {
        const auto next = recording.first(std::min(minute, recording.size()));
        std::ranges::move(segmenter.feed(next), std::back_inserter(utterances));
        recording = recording.subspan(next.size());
    }
    if (auto last = segmenter.flush()) utterances.push_back(std::move(*last));
    return utterances;
}

double start(const Utterance& utterance) { return double(utterance.startSample) / 16'000; }

double end(const Utterance& utterance) { return start(utterance) + duration(utterance.samples.size()); }

} // namespace lavena::cli
