#include "Platform/Tasks/Task.h"
#include "Tests/VantorAudio/TrainedSpeech.h"
#include "VantorAudio/Transducer/AsrManager.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>
#include <sys/stat.h>

using namespace vantor;
using platform::Json;
using platform::Path;

namespace {

const Path folder = trainedSpeech::folder();

const AsrManager& recognizer() {
    static const AsrManager instance({}, trainedSpeech::models());
    return instance;
}

/// Returns the same networks as the European set, whose windows begin in pauses. Its blank token differs.
AsrModels european(bool hasLadder) {
    AsrModels models = *recognizer().asrModels();
    const int blank = versionInfo(models.version).blankId, otherBlank = 8192;
    const auto replace = [](const platform::MLMultiArray& token, int from, int to) {
        if (token[0] == from) token.set(0, to);
    };
    models.decoder = {models.decoder.modelDescription(),
                      [=, network = models.decoder](const auto& input, const auto*, const auto&) {
                          replace(*input.multiArray("targets"), otherBlank, blank);
                          return network.prediction(input);
                      }};
    models.joint = {models.joint.modelDescription(),
                    [=, network = models.joint](const auto& input, const auto*, const auto&) {
                        auto output = network.prediction(input);
                        replace(*output->multiArray("token_id"), blank, otherBlank);
                        return output;
                    }};
    models.version = AsrModelVersion::v3;
    if (hasLadder) models.encoderLadder = {{15, 1501, *models.encoder}};
    return models;
}

} // namespace

TEST(AsrManager, TranscribesSpeech) {
    const Json expected = Json::parse(platform::files::read(folder / "speech/expected.json"));
    int recordings = 0;
    for (const auto& [name, recording] : *expected.object()) {
        if (name.ends_with(".flac")) continue; // longer than one window
        SCOPED_TRACE(name);
        ++recordings;
        const platform::JsonRecord decoded = platform::JsonRecord(recording).record("decoded");
        TdtDecoderState state(recognizer().decoderLayerCount());
        const std::vector<float> samples = trainedSpeech::recording(name);
        const ASRResult result = recognizer().transcribe(samples, state);
        EXPECT_EQ(result.text, decoded.required<std::string>("text"));
        EXPECT_EQ(result.duration, double(samples.size()) / 16000);
        EXPECT_GT(result.confidence, 0.8f);

        const auto ids = decoded.required<std::vector<int>>("ids");
        const auto frames = decoded.required<std::vector<int>>("frames");
        const auto durations = decoded.required<std::vector<int>>("durations");
        const auto probabilities = decoded.required<std::vector<float>>("probabilities");
        ASSERT_EQ(result.tokenTimings->size(), ids.size());
        for (std::size_t i = 0; i < ids.size(); ++i) {
            const TokenTiming& token = result.tokenTimings->at(i);
            EXPECT_EQ(token.tokenId, ids[i]);
            EXPECT_NEAR(token.startTime, (frames[i] - 1) * 0.08, 1e-9);
            EXPECT_NEAR(token.endTime, (frames[i] - 1 + durations[i]) * 0.08, 1e-9);
            EXPECT_NEAR(token.confidence, probabilities[i], 0.002);
        }
    }
    EXPECT_EQ(recordings, 10);
}

TEST(AsrManager, TranscribesLongRecordings) {
    const AsrManager oneByOne({.parallelChunkConcurrency = 1}, *recognizer().asrModels());
    for (const char* name : {"en-long.flac", "pl-long.flac"}) {
        TdtDecoderState state(recognizer().decoderLayerCount());
        const ASRResult result = recognizer().transcribe(folder / "speech" / name, state);
        EXPECT_EQ(result.text, trainedSpeech::spoken(name));
        EXPECT_EQ(oneByOne.transcribeDiskBacked(folder / "speech" / name).tokenTimings, result.tokenTimings);
        EXPECT_EQ(state.lastToken, std::nullopt);
    }
    // A file may also be shorter than a window.
    EXPECT_EQ(recognizer().transcribeDiskBacked(folder / "speech/pl-four.wav").text,
              trainedSpeech::spoken("pl-four.wav"));
}

TEST(AsrManager, TranscribesRecordingsOfUnknownLength) {
    const platform::TemporaryFolder home("lavena-tests");
    const Path pipe = home / "pipe";
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    for (const char* name : {"en-four.wav", "en-long.flac"}) {
        const platform::Task<> writer([&] {
            std::ofstream(pipe, std::ios::binary) << platform::files::read(folder / "speech" / name);
        });
        TdtDecoderState state(recognizer().decoderLayerCount());
        EXPECT_EQ(recognizer().transcribe(pipe, state).text, trainedSpeech::spoken(name));
        writer.value();
    }
}

TEST(AsrManager, CutsLongRecordingsAtPauses) {
    for (const auto& [hasLadder, arbitrates] : {std::pair(false, false), {true, false}, {false, true}}) {
        const AsrManager pausing({.dualDecodeArbitration = arbitrates}, european(hasLadder));
        for (const char* name : {"en-long.flac", "pl-long.flac"})
            EXPECT_EQ(pausing.transcribeDiskBacked(folder / "speech" / name).text,
                      trainedSpeech::spoken(name))
                << hasLadder << arbitrates;
    }
}

TEST(AsrManager, TranscribesInParallel) {
    const auto hear = [](const char* name) {
        TdtDecoderState state(recognizer().decoderLayerCount());
        return recognizer().transcribe(folder / "speech" / name, state);
    };
    const std::vector names{"en-four.wav", "pl-four.wav", "en-report.wav", "pl-number.wav"};
    platform::TaskGroup<ASRResult> group;
    for (const char* name : names) group.add([&hear, name] { return hear(name); });
    const std::vector<ASRResult> together = group.results();
    for (std::size_t i = 0; i < names.size(); ++i)
        EXPECT_EQ(together[i].tokenTimings, hear(names[i]).tokenTimings) << names[i];
}

TEST(AsrManager, LiveWindowsBecomeOneTranscript) {
    const Json expected = Json::parse(platform::files::read(folder / "speech/expected.json"));
    for (const char* name : {"en-long.flac", "pl-long.flac"}) {
        const std::vector<float> samples = trainedSpeech::recording(name);
        for (const int step : {3, 8, 11}) { // seconds
            std::vector<int> tokens, frames;
            TdtDecoderState state(recognizer().decoderLayerCount());
            int lastWindow = 0;
            for (std::size_t start = 0;; start += std::size_t(step) * 16000) {
                const std::size_t count = std::min<std::size_t>(samples.size() - start, 240'000);
                const bool isLast = start + count == samples.size();
                const int offset = int(start / 1280);
                const auto chunk =
                    recognizer().transcribeChunk({.samples = std::span(samples).subspan(start, count),
                                                  .previousTokens = tokens,
                                                  .previousTokenTimestamps = frames,
                                                  .globalFrameOffset = offset,
                                                  .isLastChunk = isLast,
                                                  .previousWindowTokenStart = lastWindow},
                                                 state);
                tokens.resize(tokens.size() - std::size_t(chunk.droppedPreviousTokens));
                frames.resize(tokens.size());
                lastWindow = int(tokens.size());
                tokens.insert(tokens.end(), chunk.tokens.begin(), chunk.tokens.end());
                for (const int frame : chunk.timestamps) frames.push_back(frame + offset);
                if (isLast) break;
            }
            EXPECT_EQ(recognizer().convertTokensToText(tokens),
                      *expected.find(name)->find("decoded")->find("text")->string())
                << name << " every " << step << " s";
        }
    }
}
