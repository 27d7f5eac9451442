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

/// Returns the English networks disguised as the European ones, for which long recordings are cut at pauses.
/// Only the blank token has another number there.
AsrModels europeanModels() {
    AsrModels models = *recognizer().asrModels();
    const int englishBlank = versionInfo(models.version).blankId,
              europeanBlank = versionInfo(AsrModelVersion::v3).blankId;
    const auto replace = [](const platform::MLMultiArray& token, int from, int to) {
        if (token[0] == from) token.set(0, to);
    };
    models.decoder = {models.decoder.modelDescription(),
                      [=, network = models.decoder](const auto& input, const auto*, const auto&) {
                          replace(*input.multiArray("targets"), europeanBlank, englishBlank);
                          return network.prediction(input);
                      }};
    models.joint = {models.joint.modelDescription(),
                    [=, network = models.joint](const auto& input, const auto*, const auto&) {
                        auto output = network.prediction(input);
                        replace(*output->multiArray("token_id"), englishBlank, europeanBlank);
                        return output;
                    }};
    models.version = AsrModelVersion::v3;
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
            const int firstFrame = frames[i] - 1; // the network reports a token one frame late
            EXPECT_EQ(token.tokenId, ids[i]);
            EXPECT_NEAR(token.startTime, firstFrame * 0.08, 1e-9);
            EXPECT_NEAR(token.endTime, (firstFrame + durations[i]) * 0.08, 1e-9);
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
        EXPECT_EQ(state.lastToken, std::nullopt) << "long recordings don't use the state";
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
    const AsrModels models = europeanModels();
    // If there are encoders for several lengths, each window ends in its last pause. This way, it may be
    // short enough for a faster encoder.
    AsrModels withChoice = models;
    withChoice.encoderLadder = {{.seconds = 15, .melFrames = 1501, .model = *models.encoder}};
    const AsrManager standard({}, models), endingInPauses({}, withChoice),
        comparingWaysToCut({.dualDecodeArbitration = true}, models);
    for (const AsrManager* european : {&standard, &endingInPauses, &comparingWaysToCut})
        for (const char* name : {"en-long.flac", "pl-long.flac"})
            EXPECT_EQ(european->transcribeDiskBacked(folder / "speech" / name).text,
                      trainedSpeech::spoken(name));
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
        for (const int strideSeconds : {3, 8, 11}) { // between the starts of two windows
            std::vector<int> tokens, frames;
            TdtDecoderState state(recognizer().decoderLayerCount());
            int previousWindowStart = 0; // index of its first token
            for (std::size_t start = 0;; start += std::size_t(strideSeconds) * 16000) {
                const std::size_t count =
                    std::min<std::size_t>(samples.size() - start, ASRConstants::maxModelSamples);
                const bool isLast = start + count == samples.size();
                const int firstFrame = int(start / ASRConstants::samplesPerEncoderFrame);
                const auto chunk =
                    recognizer().transcribeChunk({.samples = std::span(samples).subspan(start, count),
                                                  .previousTokens = tokens,
                                                  .previousTokenTimestamps = frames,
                                                  .globalFrameOffset = firstFrame,
                                                  .isLastChunk = isLast,
                                                  .previousWindowTokenStart = previousWindowStart},
                                                 state);
                tokens.resize(tokens.size() - std::size_t(chunk.droppedPreviousTokens));
                frames.resize(tokens.size());
                previousWindowStart = int(tokens.size());
                tokens.insert(tokens.end(), chunk.tokens.begin(), chunk.tokens.end());
                for (const int frame : chunk.timestamps) frames.push_back(firstFrame + frame);
                if (isLast) break;
            }
            EXPECT_EQ(recognizer().convertTokensToText(tokens),
                      *expected.find(name)->find("decoded")->find("text")->string())
                << name << " every " << strideSeconds << " s";
        }
    }
}
