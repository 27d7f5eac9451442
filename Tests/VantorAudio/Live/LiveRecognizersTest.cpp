#include "Tests/VantorAudio/Live/ScriptedLiveNetworks.h"
#include "Tests/VantorAudio/SoundBuffer.h"
#include "VantorAudio/EndOfUtterance/StreamingEouAsrManager.h"
#include "VantorAudio/Live/StreamingModelVariant.h"
#include "VantorAudio/NemotronStreaming/StreamingNemotronAsrManager.h"
#include "VantorAudio/Recognition/ASRError.h"
#include "VantorAudio/UnifiedStreaming/StreamingUnifiedAsrManager.h"
#include "VantorAudio/UnifiedStreaming/UnifiedAsrManager.h"

#include <gmock/gmock.h>

#include <thread>

using namespace vantor;
using scripted::Array;
using testing::ElementsAre;

namespace {

/// Clicks at both ends, at the borders of windows, and in neighbouring frames.
const std::vector<int> clickFrames{0, 1, 6, 7, 27, 28, 29, 55, 56, 60, 61, 90, 111, 112, 140, 153};
const std::vector<float> sound = ScriptedLiveNetworks::clicks(clickFrames, 154 * 1280 - 500);

StreamingEouModels eouModels(ScriptedLiveNetworks& networks, StreamingChunkSize size) {
    const StreamingChunkGeometry shape = geometry(size);
    return {
        {{},
         [&networks, shape](const auto& input, const auto*, const auto&) {
             networks.failRandomly();
             ++networks.encoderRuns;
             const Array mel = *input.multiArray("audio_signal"),
                         length = *input.multiArray("cache_last_channel_len");
             EXPECT_EQ(mel.shape(), (Array::Shape{1, 128, shape.melFrames}));
             EXPECT_EQ((*input.multiArray("audio_length"))[0], shape.melFrames);
             EXPECT_EQ(input.multiArray("pre_cache")->shape(), (Array::Shape{1, 128, shape.preCacheSize}));
             EXPECT_EQ((*input.multiArray("cache_last_channel"))[0], length[0]);
             EXPECT_EQ((*input.multiArray("cache_last_time"))[0], length[0]);
             const Array channel({17, 1, 70, 512}, scripted::float32);
             const Array time({17, 1, 512, 8}, scripted::float32);
             channel.set(0, length[0] + 1);
             time.set(0, length[0] + 1);
             const int columns = int(shape.shiftSamples) / 160 / shape.validOutputLen;
             return scripted::features(
                 {{"encoded_output", networks.frames(mel, 0, columns, shape.validOutputLen + 1, -8)},
                  {"new_cache_last_channel", channel},
                  {"new_cache_last_time", time},
                  {"new_cache_last_channel_len", Array::ofInts({1}, {int(length[0]) + 1})}});
         }},
        networks.decoder({}, 1026),
        ScriptedLiveNetworks::vocabulary()};
}

StreamingNemotronModels nemotronModels(ScriptedLiveNetworks& networks,
                                       const NemotronStreamingConfig& config) {
    return {config,
            {{},
             [&networks, config](const auto& input, const auto*, const auto&) {
                 networks.failRandomly();
                 ++networks.encoderRuns;
                 const Array mel = *input.multiArray("mel"), length = *input.multiArray("cache_len");
                 EXPECT_EQ(mel.shape(), (Array::Shape{1, 128, config.totalMelFrames}));
                 EXPECT_EQ((*input.multiArray("mel_length"))[0], config.totalMelFrames);
                 EXPECT_EQ((*input.multiArray("cache_channel"))[0], length[0] - 1);
                 const Array channel(config.cacheChannelShape, scripted::float32);
                 channel.set(0, length[0]);
                 return scripted::features({{"encoded", networks.frames(mel, int(config.preEncodeCache), 8,
                                                                        int(config.chunkMelFrames) / 8, -8)},
                                            {"cache_channel_out", channel},
                                            {"cache_len_out", Array::ofInts({1}, {int(length[0]) + 1})}});
             }},
            networks.decoder({.token = "token",
                              .tokenLength = "token_length",
                              .encoderStep = "encoder",
                              .decoderStep = "decoder",
                              .decoderOutput = "decoder_out",
                              .jointOutput = "logits"},
                             1024, 1025),
            ScriptedLiveNetworks::vocabulary()};
}

UnifiedModels unifiedModels(ScriptedLiveNetworks& networks, std::int64_t windowSamples) {
    return {{{},
             [&networks, windowSamples](const auto& input, const auto*, const auto&) {
                 networks.failRandomly();
                 ++networks.encoderRuns;
                 const Array mel = *input.multiArray("mel");
                 const int length = int((*input.multiArray("mel_length"))[0]);
                 EXPECT_EQ(mel.shape(), (Array::Shape{1, 128, windowSamples / 160 + 1}));
                 EXPECT_FALSE(input.multiArray("prompt_id"));
                 return scripted::features(
                     {{"encoder", networks.frames(mel, 0, 8, int(windowSamples / 1280), 1)},
                      {"encoder_length", Array::ofInts({1}, {(length + 7) / 8})}});
             }},
            networks.decoder({}, 1024),
            ScriptedLiveNetworks::vocabulary()};
}

NemotronStreamingConfig nemotronConfig() {
    NemotronStreamingConfig config;
    config.chunkMelFrames = 56;
    config.totalMelFrames = 65;
    config.cacheChannelShape = config.cacheTimeShape = {1, 2};
    return config;
}

/// Feeds the sound in pieces of random length, decodes now and then, and retries after failures.
std::string recognise(StreamingAsrManager& recognizer, std::span<const float> samples, int longestPiece) {
    std::mt19937 random{5};
    while (!samples.empty()) {
        const std::size_t count = std::min<std::size_t>(samples.size(), random() % std::size_t(longestPiece));
        recognizer.appendAudio(bufferOf(samples.first(count)));
        samples = samples.subspan(count);
        try {
            if (random() % 3 > 0) recognizer.processBufferedAudio();
        } catch (const std::runtime_error&) {
        }
    }
    while (true) try {
            return recognizer.finish();
        } catch (const std::runtime_error&) {
        }
}

/// A recogniser of each kind, with the times of its tokens in frames of 80 ms.
struct Subject {
    std::string name;
    std::shared_ptr<StreamingAsrManager> recognizer;
    std::function<std::vector<int>()> frames;
};
std::vector<Subject> subjects(ScriptedLiveNetworks& networks) {
    const auto frameOf = [](double seconds) { return int(seconds / 0.08 + 0.5); };
    std::vector<Subject> all;
    for (const StreamingChunkSize size :
         {StreamingChunkSize::ms160, StreamingChunkSize::ms320, StreamingChunkSize::ms1280}) {
        auto eou =
            std::make_shared<StreamingEouAsrManager>(StreamingEouAsrManager::Settings{.chunkSize = size});
        eou->loadModels(eouModels(networks, size));
        all.push_back({eou->displayName(), eou, {}});
    }
    auto nemotron = std::make_shared<StreamingNemotronAsrManager>();
    nemotron->loadModels(nemotronModels(networks, nemotronConfig()));
    all.push_back({nemotron->displayName(), nemotron, {}});
    for (const auto& [chunk, right] : {std::pair(13, 13), {7, 1}, {2, 2}}) {
        const UnifiedConfig config{.chunkFrames = chunk, .rightFrames = right};
        auto unified = std::make_shared<StreamingUnifiedAsrManager>(config);
        unified->loadModels(unifiedModels(networks, config.windowSamples()));
        all.push_back({unified->displayName(), unified, [unified, frameOf] {
                           std::vector<int> frames;
                           for (const auto& token : unified->consumeTokenTimings())
                               frames.push_back(frameOf(token.startTime));
                           return frames;
                       }});
    }
    auto offline = std::make_shared<UnifiedAsrManager>();
    offline->loadModels(unifiedModels(networks, 240'000));
    all.push_back({offline->displayName(), offline, {}});
    return all;
}

} // namespace

TEST(LiveRecognizers, RecogniseEachWordExactlyOnce) {
    ScriptedLiveNetworks networks;
    const std::string expected = ScriptedLiveNetworks::words(clickFrames.size());
    for (const Subject& subject : subjects(networks)) {
        SCOPED_TRACE(subject.name);
        // All at once, with no processing before the end; then in pieces; then with failures.
        for (const auto& [piece, failureRate] : {std::pair(10'000'000, 0.0), {30'000, 0.0}, {9000, 0.02}}) {
            networks.failureRate = failureRate;
            EXPECT_EQ(recognise(*subject.recognizer, sound, piece), expected) << piece;
            networks.failureRate = 0;
            if (subject.frames) {
                EXPECT_EQ(subject.frames(), clickFrames);
            }
            subject.recognizer->reset();
            EXPECT_EQ(subject.recognizer->getPartialTranscript(), "");
        }
        EXPECT_GT(std::exchange(networks.failures, 0), 0);
        EXPECT_EQ(subject.recognizer->finish(), "");
        subject.recognizer->cleanup();
        subject.recognizer->appendAudio(bufferOf(sound));
        EXPECT_THROW(subject.recognizer->finish(), ASRError);
    }
}

TEST(LiveRecognizers, AcceptSoundWhileDecoding) {
    ScriptedLiveNetworks networks;
    for (const Subject& subject : subjects(networks)) {
        StreamingAsrManager& recognizer = *subject.recognizer;
        std::vector<std::string> texts;
        recognizer.setPartialTranscriptCallback([&](const std::string& text) {
            EXPECT_EQ(recognizer.getPartialTranscript(), text);
            if (texts.empty()) recognizer.appendAudio(bufferOf(std::vector<float>(100)));
            texts.push_back(text);
        });
        recognizer.appendAudio(bufferOf(sound));
        EXPECT_EQ(recognizer.finish(), ScriptedLiveNetworks::words(clickFrames.size())) << subject.name;
        EXPECT_EQ(texts.back(), ScriptedLiveNetworks::words(clickFrames.size()));
    }
}

TEST(LiveRecognizers, KeepTheSoundOfACancelledCall) {
    ScriptedLiveNetworks networks;
    const platform::Cancellation cancellation;
    cancellation.cancel();
    const auto processCancelled = [&](StreamingAsrManager& recognizer) {
        const platform::CancellationScope scope(cancellation);
        EXPECT_THROW(dynamic_cast<LiveRecognizer&>(recognizer).process(bufferOf(sound)),
                     platform::CancellationError);
    };
    for (const Subject& subject : subjects(networks)) {
        processCancelled(*subject.recognizer);
        EXPECT_EQ(subject.recognizer->finish(), ScriptedLiveNetworks::words(clickFrames.size()))
            << subject.name;
    }
    StreamingNemotronAsrManager recognizer;
    processCancelled(recognizer);
    recognizer.loadModels(nemotronModels(networks, nemotronConfig()));
    EXPECT_EQ(recognizer.finish(), "") << "kept sound without models";
}

TEST(StreamingEouAsrManager, ReportsTimesOfTokensAndEndsOfUtterances) {
    for (const auto& [size, confirmedAt] : {std::pair(StreamingChunkSize::ms160, 1360),
                                            {StreamingChunkSize::ms320, 1600},
                                            {StreamingChunkSize::ms1280, 2560}}) {
        ScriptedLiveNetworks networks;
        StreamingEouAsrManager recognizer({.chunkSize = size});
        recognizer.loadModels(eouModels(networks, size));
        std::vector<std::string> ends;
        recognizer.setEouCallback([&](const std::string& text) { ends.push_back(text); });
        networks.endsUtterance = true;
        for (const double seconds : {-1.0, double(NAN), double(INFINITY), 1e300})
            recognizer.injectSilence(seconds);
        recognizer.injectSilence(6);
        recognizer.processBufferedAudio();
        EXPECT_TRUE(recognizer.eouDetected());
        EXPECT_THAT(recognizer.getEouTimestampsMs(), ElementsAre(confirmedAt));
        EXPECT_THAT(ends, ElementsAre(""));

        networks.endsUtterance = false;
        recognizer.reset();
        recognizer.appendAudio(bufferOf(ScriptedLiveNetworks::clicks({2, 5}, 60000)));
        recognizer.processBufferedAudio();
        EXPECT_FALSE(recognizer.eouDetected());
        EXPECT_THAT(recognizer.getTokenTimestampsMs(), ElementsAre(160, 400));
        EXPECT_THAT(recognizer.getRawTokenStrings(), ElementsAre("▁w1", "▁w2"));
    }
    // 5120 samples fill three windows, and 1280 samples are left over.
    ScriptedLiveNetworks networks;
    StreamingEouAsrManager recognizer({});
    recognizer.appendAudio(bufferOf(std::vector<float>(2000)));
    recognizer.processBufferedAudio(); // works without models if there is nothing to decode
    recognizer.loadModels(eouModels(networks, StreamingChunkSize::ms160));
    recognizer.appendAudio(bufferOf(std::vector<float>(5120)));
    recognizer.processBufferedAudio();
    EXPECT_EQ(networks.encoderRuns, 3);
    recognizer.finish();
    EXPECT_EQ(networks.encoderRuns, 4);
}

TEST(StreamingNemotronAsrManager, ReportsTokenTimesAndEncoderOutput) {
    ScriptedLiveNetworks networks;
    StreamingNemotronAsrManager recognizer;
    EXPECT_EQ(recognizer.displayName(), "Nemotron 0.6B (2240ms)");
    EXPECT_THROW(recognizer.processBufferedAudio(), ASRError);
    NemotronStreamingConfig config;
    config.cacheChannelShape = config.cacheTimeShape = {1, 2};
    recognizer.loadModels(nemotronModels(networks, config));
    EXPECT_EQ(recognizer.config(), config);
    networks.encoderRuns = 0;
    std::vector<std::int64_t> offsets;
    recognizer.setEncoderOutputCallback([&](const LiveRecognizer::EncoderOutput& output) {
        EXPECT_EQ(output.arrays.size(), 1u);
        EXPECT_EQ(output.arrays.at("encoded").shape()[2], output.endFrame);
        offsets.push_back(output.frameOffset);
    });
    recognizer.appendAudio(bufferOf(ScriptedLiveNetworks::clicks({20}, 35839)));
    recognizer.processBufferedAudio();
    EXPECT_EQ(networks.encoderRuns, 0);
    recognizer.appendAudio(bufferOf(std::vector<float>(1)));
    recognizer.processBufferedAudio();
    EXPECT_EQ(networks.encoderRuns, 1);
    recognizer.appendAudio(bufferOf(ScriptedLiveNetworks::clicks({3}, 10000)));
    const auto [text, timings] = recognizer.finishWithTokenTimings();
    EXPECT_EQ(text, "w1 w2");
    ASSERT_EQ(timings.size(), 2u);
    EXPECT_NEAR(timings[1].startTime, 2.48, 1e-9);
    EXPECT_NEAR(timings[1].endTime, 2.56, 1e-9);
    // If models are loaded in between, the times continue.
    recognizer.loadModels(nemotronModels(networks, config));
    recognizer.appendAudio(bufferOf(std::vector<float>(35840)));
    recognizer.processBufferedAudio();
    EXPECT_THAT(offsets, ElementsAre(0, 28, 56));

    // Sizes that no chunk can have, and an encoder that computes nothing.
    config.chunkMelFrames = 0;
    EXPECT_THROW(recognizer.loadModels(nemotronModels(networks, config)), ASRError);
    StreamingNemotronModels dead = nemotronModels(networks, nemotronConfig());
    dead.encoder = {{}, [](const auto&, const auto*, const auto&) {
                        return scripted::features({{"encoded", Array({1, 1024, 1}, scripted::float32)}});
                    }};
    try {
        recognizer.loadModels(dead);
        ADD_FAILURE() << "took a dead encoder";
    } catch (const ASRError& error) {
        EXPECT_EQ(error.kind, ASRError::Case::encoderInstantiationFailed);
    }
}

TEST(StreamingUnifiedAsrManager, RecoversAfterManyFailures) {
    ScriptedLiveNetworks networks;
    const UnifiedConfig config;
    StreamingUnifiedAsrManager recognizer(config);
    recognizer.loadModels(unifiedModels(networks, config.windowSamples()));
    const std::vector<float> clicks = ScriptedLiveNetworks::clicks({5, 140}, 200 * 1280);
    for (int window = 0; window < 14; ++window) {
        networks.failureRate = window >= 3 && window < 9 ? 1 : 0;
        const std::size_t start = window == 0 ? 0 : std::size_t((13 + 13 * window) * 1280);
        recognizer.appendAudio(bufferOf(std::span(clicks).subspan(start, (window == 0 ? 26 : 13) * 1280)));
        if (networks.failureRate > 0)
            EXPECT_THROW(recognizer.processBufferedAudio(), std::runtime_error);
        else
            recognizer.processBufferedAudio();
    }
    EXPECT_EQ(recognizer.finish(), "w1 w2");
}

TEST(StreamingUnifiedAsrManager, PassesFinishedSegmentsToTheVocabulary) {
    ScriptedLiveNetworks networks;
    const UnifiedConfig config;
    StreamingUnifiedAsrManager recognizer(config);
    recognizer.loadModels(unifiedModels(networks, config.windowSamples()));
    const std::vector<float> samples = ScriptedLiveNetworks::clicks({5, 100, 200, 300}, 320 * 1280);
    std::vector<std::string> segments;
    recognizer.configureVocabularyBoosting([&](const ASRResult& heard, std::span<const float> audio) {
        segments.push_back(heard.text);
        // Each token's time matches its click in the sound that comes with it.
        for (const TokenTiming& token : *heard.tokenTimings)
            EXPECT_NE(audio[std::size_t(token.startTime * 16000 + 300.5)], 0);
        std::string text = heard.text.substr(1);
        std::ranges::replace(text, 'w', 'W');
        return std::optional(
            heard.withRescoring(text, {}, {}, std::vector<RescoringResult>{{.originalWord = "w"}}));
    });
    for (std::size_t i = 0; i < samples.size(); i += 12800) {
        recognizer.appendAudio(bufferOf(std::span(samples).subspan(i, 12800)));
        recognizer.processBufferedAudio();
    }
    EXPECT_THAT(recognizer.getPartialTranscript(), testing::StartsWith("W1 W2"));
    EXPECT_EQ(recognizer.finish(), "W1 W2 W3 W4");
    EXPECT_GE(segments.size(), 2u);
    EXPECT_EQ(recognizer.consumeVocabularyReplacements().size(), segments.size());
    EXPECT_EQ(recognizer.consumeWordTimings().size(), 4u);
}

TEST(UnifiedAsrManager, JoinsTheWindowsOfALongRecording) {
    ScriptedLiveNetworks networks;
    UnifiedAsrManager recognizer;
    recognizer.loadModels(unifiedModels(networks, 240'000));
    // The second window begins at frame 162, and the first ends at 187: both contain the third click.
    for (const int shared : {164, 170, 180, 185}) {
        const std::vector<int> frames{0, 100, shared, 250, 299};
        const ASRResult result =
            recognizer.transcribeDetailed(ScriptedLiveNetworks::clicks(frames, 300 * 1280));
        std::vector<int> heard;
        for (const TokenTiming& token : *result.tokenTimings)
            heard.push_back(int(token.startTime / 0.08 + 0.5));
        EXPECT_EQ(heard, frames);
        EXPECT_EQ(result.confidence, 0.75f);
        EXPECT_EQ(result.duration, 24);
    }
    EXPECT_EQ(networks.encoderRuns, 8);
    EXPECT_EQ(recognizer.transcribeDetailed({}).confidence, 0.1f);
    const auto [text, timings] =
        recognizer.transcribeWithTimings(ScriptedLiveNetworks::clicks({1, 9}, 20 * 1280));
    EXPECT_EQ(text, "w1 w2");
    EXPECT_EQ(timings.size(), 2u);
}

TEST(UnifiedConfig, PlansItsWindows) {
    using Plan = UnifiedStreamingWindower::Plan;
    UnifiedStreamingWindower windower{UnifiedConfig{}};
    EXPECT_EQ(windower.nextWindow(33279, false), std::nullopt);
    EXPECT_EQ(windower.nextWindow(1'000'000, false), (Plan{0, 33280, 0, 13}));
    EXPECT_EQ(windower.nextWindow(1'000'000, false), (Plan{0, 49920, 0, 13}));
    for (int i = 0; i < 4; ++i) windower.nextWindow(1'000'000, false);
    EXPECT_EQ(windower.nextWindow(1'000'000, false), (Plan{10240, 133120, 8, 13}));

    windower = {{.chunkFrames = 7, .rightFrames = 1}};
    EXPECT_EQ(windower.nextWindow(0, true), std::nullopt);
    EXPECT_EQ(windower.nextWindow(20000, true), (Plan{0, 10240, 0, 1}));
    EXPECT_EQ(windower.nextWindow(20000, true), (Plan{0, 19200, 0, 1}));
    EXPECT_EQ(windower.nextWindow(20000, true), (Plan{0, 20000, 0, 0}));
    EXPECT_EQ(windower.nextWindow(90000, true), std::nullopt);

    const UnifiedBatchLayout layout{UnifiedConfig{}};
    EXPECT_THAT(layout.chunkStarts(0), testing::IsEmpty());
    EXPECT_THAT(layout.chunkStarts(239360), ElementsAre(0));
    EXPECT_THAT(layout.chunkStarts(239361), ElementsAre(0, 207360));
    EXPECT_THAT(layout.chunkStarts(960000), ElementsAre(0, 207360, 414720, 622080, 829440));
}

TEST(StreamingModelVariant, OffersElevenRecognizers) {
    EXPECT_EQ(StreamingModelVariant::allCases().size(), 11u);
    for (const StreamingModelVariant& variant : StreamingModelVariant::allCases()) {
        const auto recognizer = variant.createManager();
        // These two name the length of the window, and that of the loaded models.
        if (variant.eouChunkSize != StreamingChunkSize::ms320 && !variant.nemotronChunkSize) {
            EXPECT_EQ(recognizer->displayName(), variant.displayName);
        }
        EXPECT_EQ(StreamingModelVariant::of(variant.rawValue), &variant);
        EXPECT_EQ(engineFamily(rawValue(variant.engineFamily)), variant.engineFamily);
    }
    EXPECT_EQ(StreamingModelVariant::of("parakeet-unified-640ms")->unifiedConfig->rightFrames, 1);
    EXPECT_EQ(StreamingModelVariant::of("Parakeet-EOU-160ms"), nullptr);
    EXPECT_EQ(engineFamily("Nemotron"), std::nullopt);
    const auto offline = StreamingModelVariant::of("parakeet-unified-offline-15s")->createManager();
    EXPECT_EQ(dynamic_cast<const UnifiedAsrManager&>(*offline).config(), UnifiedConfig{});
    const UnifiedModelFamily german{*NemotronUnifiedLanguage::of("de")};
    EXPECT_EQ(german.displayName(), "Nemotron Unified ASR 0.6B (de)");
    EXPECT_EQ(german.offlineEncoderFile(UnifiedEncoderPrecision::fp16), "nemotron_unified_encoder.mlmodelc");
    EXPECT_EQ(UnifiedModelFamily{}.streamingEncoderFile(UnifiedEncoderPrecision::int8, "70_13_13"),
              "parakeet_unified_encoder_streaming_70_13_13_int8.mlmodelc");
}
