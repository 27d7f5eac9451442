#include "VantorAudio/Foundation/AudioSampleSource.h"

#include "Platform/Audio/AudioError.h"
#include "Platform/Audio/SampleReader.h"
#include "Platform/Audio/WavLength.h"
#include "Platform/System/Date.h"
#include "Platform/System/Folders.h"
#include "Platform/System/Random.h"
#include "Platform/Tasks/Cancellation.h"
#include "Platform/Text/Forms.h"
#include "Platform/Text/Numbers.h"
#include "VantorAudio/Foundation/AppLogger.h"

#include <fmt/format.h>

#include <string>
#include <utility>
#include <vector>

namespace vantor::AudioSourceFactory {

using platform::AudioError;
using platform::AVAudioFormat;
using platform::Path;

namespace {

const AppLogger& logger() {
    static const AppLogger instance("AudioSourceFactory");
    return instance;
}

/// Warns about a file that is shorter than its header says.
void warnAboutTruncation(const Path& file) {
    logger().warning(file.string() + " is truncated; its end is missing");
}

/// Creates a temporary file, and opens it twice: for writing and for reading. Its name is removed at once, so
/// the system deletes it when both are closed.
std::pair<platform::File, platform::File> temporaryFile() {
    const Path path = platform::folders::temporary() / ("vantoraudio-streaming-" + platform::uuid() + ".raw");
    platform::File output(path, platform::File::Mode::create);
    platform::File input(path, platform::File::Mode::read);
    platform::files::remove(path);
    return {std::move(output), std::move(input)};
}

/// Writes all samples of the recording to `output`, as 32-bit floats. Returns their number.
std::int64_t convert(platform::SampleReader& audio, platform::File& output) {
    std::int64_t written = 0;
    std::vector<float> samples;
    while (!audio.isAtEnd()) {
        samples.clear();
        try {
            audio.read(samples);
        } catch (const AudioError& error) {
            throw AudioSourceError(fmt::format("Failed while reading audio: {}", error.what()));
        }
        output.write(samples.data(), samples.size() * sizeof(float));
        written += std::ssize(samples);
    }
    return written;
}

std::shared_ptr<const DiskBackedAudioSampleSource> convertedSource(const Path& file, int targetSampleRate) {
    platform::SampleReader audio(file, targetSampleRate);
    const AVAudioFormat& source = audio.file().processingFormat();
    const auto rate = [](double value) {
        return platform::numbers::toText(value, /*keepsPointZero=*/true); // "16000.0"
    };
    logger().debug(fmt::format("Streaming conversion {}Hz×{}ch → {}Hz×1ch", rate(source.sampleRate),
                               source.channelCount, rate(targetSampleRate)));
    auto [output, input] = temporaryFile();
    const std::int64_t written = convert(audio, output);
    if (audio.isTruncated()) warnAboutTruncation(file);
    output.close();
    logger().debug(
        fmt::format("Streaming audio temp file size={} bytes", written * std::int64_t(sizeof(float))));
    logger().debug(fmt::format("Streaming audio total samples={}", written));
    return std::make_shared<DiskBackedAudioSampleSource>(std::move(input));
}

std::shared_ptr<const DiskBackedAudioSampleSource> makeSource(const Path& file, int targetSampleRate) {
    const auto info = platform::files::info(file);
    if (platform::text::lowercased(file.extension().string()) == ".wav" && info && info->isFile) {
        platform::File wav(file, platform::File::Mode::read);
        // The samples of a WAV file usually begin within the first 64 KB.
        std::string head(1 << 16, '\0');
        head.resize(wav.readAt(0, head.data(), head.size()));
        if (const auto layout = PcmWavLayout::parse(head, wav.size(), targetSampleRate)) {
            if (platform::isWavTruncated(head, wav.size())) warnAboutTruncation(file);
            logger().debug(fmt::format("Mapped PCM wav in place: {} samples", layout->sampleCount));
            return std::make_shared<DiskBackedAudioSampleSource>(std::move(wav), *layout);
        }
    }
    return convertedSource(file, targetSampleRate);
}

} // namespace

Result makeDiskBackedSource(const Path& file, int targetSampleRate) {
    const double start = platform::clocks::steadySeconds();
    try {
        auto source = makeSource(file, targetSampleRate);
        return {std::move(source), platform::clocks::steadySeconds() - start};
    } catch (const AudioSourceError& error) {
        logger().error(fmt::format("Streaming conversion failed before file mapping: {}", error.what()));
        throw;
    } catch (const platform::CancellationError&) {
        throw;
    } catch (const platform::Error& error) {
        const std::string message = fmt::format("Streaming audio source creation failed: {}", error.what());
        logger().error(message);
        throw AudioSourceError(message);
    }
}

} // namespace vantor::AudioSourceFactory
