#include "Tests/VantorAudio/Live/ScriptedLiveNetworks.h"
#include "Tests/VantorAudio/SoundBuffer.h"
#include "VantorAudio/EndOfUtterance/StreamingEouAsrManager.h"
#include "VantorAudio/Live/StreamingModelVariant.h"
#include "VantorAudio/NemotronStreaming/StreamingNemotronAsrManager.h"
#include "VantorAudio/Recognition/ASRError.h"
#include "VantorAudio/UnifiedStreaming/StreamingUnifiedAsrManager.h"
#include "VantorAudio/UnifiedStreaming/UnifiedAsrManager.h"

#include <gmock/gmock.h>

#include <cmath>

using namespace vantor;
using scripted::Array;
using testing::ElementsAre;

namespace {

constexpr std::int64_t frameSamples = 1280, melFrameSamples = 160; // 80 ms and 10 ms

/// Clicks at both ends, at the borders of windows, and in neighbouring frames. The last frame is incomplete.
const std::vector<int> clickFrames{0, 1, 6, 7, 27, 28, 29, 55, 56, 60, 61, 90, 111, 112, 140, 153};
const std::vector<float> sound = ScriptedLiveNetworks::clicks(clickFrames, 154 * frameSamples - 500);

// With each window, the next two encoders return caches that hold the number of windows so far. On the next
// call, they check that they get these caches back.

StreamingEouModels eouModels(ScriptedLiveNetworks& networks, StreamingChunkSize size) {
    const StreamingChunkGeometry shape = geometry(size);
    return {
        {/*description=*/{},
         [&networks, shape](const auto& input, const auto*, const auto&) {
             networks.failRandomly(); // only if the test has set a `failureRate`
             ++networks.encoderRuns;
             const Array mel = *input.multiArray("audio_signal");
             const int windowsBefore = int((*input.multiArray("cache_last_channel_len"))[0]);
             EXPECT_EQ(mel.shape(), (Array::Shape{1, 128, shape.melFrames}));
             EXPECT_EQ((*input.multiArray("audio_length"))[0], shape.melFrames);
             EXPECT_EQ(input.multiArray("pre_cache")->shape(), (Array::Shape{1, 128, shape.preCacheSize}));
             EXPECT_EQ((*input.multiArray("cache_last_channel"))[0], windowsBefore);
             EXPECT_EQ((*input.multiArray("cache_last_time"))[0], windowsBefore);
             const Array channel({17, 1, 70, 512}, scripted::float32);
             const Array time({17, 1, 512, 8}, scripted::float32);
             const int windowCount = windowsBefore + 1; // identifies the new caches
             channel.set(0, windowCount);
             time.set(0, windowCount);
             const Array frames =
                 networks.frames(mel, {.frameCount = shape.validOutputLen + 1, // the last one must be ignored
                                       .melFramesPerFrame =
                                           int(shape.shiftSamples / melFrameSamples) / shape.validOutputLen});
             return scripted::features({{"encoded_output", frames},
                                        {"new_cache_last_channel", channel},
                                        {"new_cache_last_time", time},
                                        {"new_cache_last_channel_len", Array::ofInts({1}, {windowCount})}});
         }},
        networks.decoder({}, /*blankId=*/1026),
        ScriptedLiveNetworks::vocabulary()};
}

StreamingNemotronModels nemotronModels(ScriptedLiveNetworks& networks,
                                       const NemotronStreamingConfig& config) {
    return {config,
            {/*description=*/{},
             [&networks, config](const auto& input, const auto*, const auto&) {
                 networks.failRandomly(); // only if the test has set a `failureRate`
                 ++networks.encoderRuns;
                 const Array mel = *input.multiArray("mel");
                 const int cacheLength = int((*input.multiArray("cache_len"))[0]); // 1 for the first window
                 const int windowsBefore = cacheLength - 1;
                 EXPECT_EQ(mel.shape(), (Array::Shape{1, 128, config.totalMelFrames}));
                 EXPECT_EQ((*input.multiArray("mel_length"))[0], config.totalMelFrames);
                 EXPECT_EQ((*input.multiArray("cache_channel"))[0], windowsBefore);
                 const Array channel(config.cacheChannelShape, scripted::float32);
                 channel.set(0, windowsBefore + 1); // identifies the new cache
                 const Array frames = networks.frames(mel, {.frameCount = int(config.chunkMelFrames) / 8,
                                                            .firstMelFrame = int(config.preEncodeCache)});
                 return scripted::features({{"encoded", frames},
                                            {"cache_channel_out", channel},
                                            {"cache_len_out", Array::ofInts({1}, {cacheLength + 1})}});
             }},
            networks.decoder({.token = "token",
                              .tokenLength = "token_length",
                              .encoderStep = "encoder",
                              .decoderStep = "decoder",
                              .decoderOutput = "decoder_out",
                              .jointOutput = "logits"},
                             /*blankId=*/1024, /*scoreCount=*/1025),
            ScriptedLiveNetworks::vocabulary()};
}

UnifiedModels unifiedModels(ScriptedLiveNetworks& networks, std::int64_t windowSamples) {
    return {{/*description=*/{},
             [&networks, windowSamples](const auto& input, const auto*, const auto&) {
                 networks.failRandomly(); // only if the test has set a `failureRate`
                 ++networks.encoderRuns;
                 const Array mel = *input.multiArray("mel");
                 const int length = int((*input.multiArray("mel_length"))[0]);
                 EXPECT_EQ(mel.shape(), (Array::Shape{1, 128, windowSamples / melFrameSamples + 1}));
                 EXPECT_FALSE(input.multiArray("prompt_id")) << "only multilingual models get a language";
                 return scripted::features(
                     {{"encoder", networks.frames(mel, {.frameCount = int(windowSamples / frameSamples)})},
                      {"encoder_length", Array::ofInts({1}, {(length + 7) / 8})}});
             }},
            networks.decoder({}, /*blankId=*/1024),
            ScriptedLiveNetworks::vocabulary()};
}

NemotronStreamingConfig nemotronConfig() {
    NemotronStreamingConfig config;
    config.chunkMelFrames = 56;
    config.totalMelFrames = config.preEncodeCache + config.chunkMelFrames;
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
    for (;;) {
        try {
            return recognizer.finish();
        } catch (const std::runtime_error&) {
        }
    }
}

int frameOf(const TokenTiming& token) { return int(std::lround(token.startTime / 0.08)); }

/// A recogniser to test.
struct Subject {
    std::string name;
    std::shared_ptr<StreamingAsrManager> recognizer;
    std::function<std::vector<int>()> tokenFrames; ///< when the words were said; unset for some recognisers
};
/// Returns recognisers of each kind and window length.
std::vector<Subject> subjects(ScriptedLiveNetworks& networks) {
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
    // Windows exist in several sizes: frames to decode, and frames of later context.
    for (const auto& [chunkFrames, rightFrames] : {std::pair(13, 13), {7, 1}, {2, 2}}) {
        const UnifiedConfig config{.chunkFrames = chunkFrames, .rightFrames = rightFrames};
        auto unified = std::make_shared<StreamingUnifiedAsrManager>(config);
        unified->loadModels(unifiedModels(networks, config.windowSamples()));
        all.push_back({unified->displayName(), unified, [unified] {
                           std::vector<int> frames;
                           for (const TokenTiming& token : unified->consumeTokenTimings())
                               frames.push_back(frameOf(token));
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
        for (const auto& [longestPiece, failureRate] :
             {std::pair(10'000'000, 0.0), {30'000, 0.0}, {9000, 0.02}}) {
            networks.failureRate = failureRate;
            EXPECT_EQ(recognise(*subject.recognizer, sound, longestPiece), expected) << longestPiece;
            networks.failureRate = 0;
            if (subject.tokenFrames) {
                EXPECT_EQ(subject.tokenFrames(), clickFrames);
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
            const bool isFirst = texts.empty();
            if (isFirst) recognizer.appendAudio(bufferOf(std::vector<float>(100)));
            texts.push_back(text);
        });
        recognizer.appendAudio(bufferOf(sound));
        EXPECT_EQ(recognizer.finish(), ScriptedLiveNetworks::words(clickFrames.size())) << subject.name;
        EXPECT_EQ(texts.back(), ScriptedLiveNetworks::words(clickFrames.size()));
    }
}

TEST(LiveRecognizers, KeepTheSoundIfProcessingIsCancelled) {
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
    // Without models, it isn't kept.
    StreamingNemotronAsrManager recognizer;
    processCancelled(recognizer);
    recognizer.loadModels(nemotronModels(networks, nemotronConfig()));
    EXPECT_EQ(recognizer.finish(), "");
}

TEST(StreamingEouAsrManager, ReportsTheEndOfAnUtterance) {
    // From one window to the next, there are 80, 320 or 1280 ms of new sound. The rest of a window overlaps
    // with the one before it.
    for (const auto& [size, newMilliseconds] : {std::pair(StreamingChunkSize::ms160, 80),
                                                {StreamingChunkSize::ms320, 320},
                                                {StreamingChunkSize::ms1280, 1280}}) {
        ScriptedLiveNetworks networks;
        networks.silenceEndsUtterance = true;
        StreamingEouAsrManager recognizer({.chunkSize = size});
        recognizer.loadModels(eouModels(networks, size));
        std::vector<std::string> utterances;
        recognizer.setEouCallback([&](const std::string& text) { utterances.push_back(text); });
        for (const double impossible : {-1.0, double(NAN), double(INFINITY), 1e300})
            recognizer.injectSilence(impossible); // has no effect
        recognizer.injectSilence(/*seconds=*/6);
        recognizer.processBufferedAudio();
        EXPECT_TRUE(recognizer.eouDetected());
        // The first window detects the end, and 1280 ms more of silence confirm it.
        EXPECT_THAT(recognizer.getEouTimestampsMs(), ElementsAre(newMilliseconds + 1280));
        EXPECT_THAT(utterances, ElementsAre(""));
        recognizer.reset();
        EXPECT_FALSE(recognizer.eouDetected());
    }
}

TEST(StreamingEouAsrManager, ReportsTimesOfTokens) {
    for (const StreamingChunkSize size :
         {StreamingChunkSize::ms160, StreamingChunkSize::ms320, StreamingChunkSize::ms1280}) {
        ScriptedLiveNetworks networks;
        StreamingEouAsrManager recognizer({.chunkSize = size});
        recognizer.loadModels(eouModels(networks, size));
        recognizer.injectSilence(/*seconds=*/6);
        recognizer.processBufferedAudio();
        recognizer.reset(); // the times begin at 0 again
        recognizer.appendAudio(bufferOf(ScriptedLiveNetworks::clicks({2, 5}, 40 * frameSamples)));
        recognizer.processBufferedAudio();
        EXPECT_THAT(recognizer.getTokenTimestampsMs(), ElementsAre(2 * 80, 5 * 80));
        EXPECT_THAT(recognizer.getRawTokenStrings(), ElementsAre("▁w1", "▁w2"));
        EXPECT_FALSE(recognizer.eouDetected()) << "the networks haven't reported an end, only silence";
    }
}

TEST(StreamingEouAsrManager, DecodesOnlyFullWindowsBeforeTheEnd) {
    ScriptedLiveNetworks networks;
    StreamingEouAsrManager recognizer({});
    recognizer.appendAudio(bufferOf(std::vector<float>(2000)));
    recognizer.processBufferedAudio(); // needs no models, because this doesn't fill a window
    recognizer.loadModels(eouModels(networks, StreamingChunkSize::ms160)); // discards the sound
    // A window has two frames, and shares the second one with the next window.
    recognizer.appendAudio(bufferOf(std::vector<float>(4 * frameSamples)));
    recognizer.processBufferedAudio();
    EXPECT_EQ(networks.encoderRuns, 3);
    recognizer.finish();
    EXPECT_EQ(networks.encoderRuns, 4);
}

TEST(StreamingNemotronAsrManager, DecodesAWindowAsSoonAsItIsFull) {
    ScriptedLiveNetworks networks;
    StreamingNemotronAsrManager recognizer;
    EXPECT_EQ(recognizer.displayName(), "Nemotron 0.6B (2240ms)");
    EXPECT_THROW(recognizer.processBufferedAudio(), ASRError);
    NemotronStreamingConfig config;
    config.cacheChannelShape = config.cacheTimeShape = {1, 2};
    recognizer.loadModels(nemotronModels(networks, config));
    EXPECT_EQ(recognizer.config(), config);
    networks.encoderRuns = 0;                        // loading has run it, too
    constexpr int windowSamples = 28 * frameSamples; // 2240 ms
    recognizer.appendAudio(bufferOf(std::vector<float>(windowSamples - 1)));
    recognizer.processBufferedAudio();
    EXPECT_EQ(networks.encoderRuns, 0);
    recognizer.appendAudio(bufferOf(std::vector<float>(1)));
    recognizer.processBufferedAudio();
    EXPECT_EQ(networks.encoderRuns, 1);
}

TEST(StreamingNemotronAsrManager, ReportsTokenTimesAndEncoderOutput) {
    ScriptedLiveNetworks networks;
    StreamingNemotronAsrManager recognizer;
    recognizer.loadModels(nemotronModels(networks, nemotronConfig()));
    constexpr int windowFrames = 7;
    std::vector<std::int64_t> windowStarts;
    recognizer.setEncoderOutputCallback([&](const LiveRecognizer::EncoderOutput& output) {
        EXPECT_EQ(output.arrays.size(), 1u);
        EXPECT_EQ(output.arrays.at("encoded").shape()[2], output.endFrame); // all frames are decoded
        windowStarts.push_back(output.frameOffset);
    });
    recognizer.appendAudio(bufferOf(ScriptedLiveNetworks::clicks({2, windowFrames + 3}, 12 * frameSamples)));
    const auto [text, timings] = recognizer.finishWithTokenTimings();
    EXPECT_EQ(text, "w1 w2");
    ASSERT_EQ(timings.size(), 2u);
    EXPECT_NEAR(timings[1].startTime, (windowFrames + 3) * 0.08, 1e-9);
    EXPECT_NEAR(timings[1].endTime, (windowFrames + 4) * 0.08, 1e-9);
    // If models are loaded in between, the times continue.
    recognizer.loadModels(nemotronModels(networks, nemotronConfig()));
    recognizer.appendAudio(bufferOf(std::vector<float>(windowFrames * frameSamples)));
    recognizer.processBufferedAudio();
    EXPECT_THAT(windowStarts, ElementsAre(0, windowFrames, 2 * windowFrames));
}

TEST(StreamingNemotronAsrManager, RefusesUnusableModels) {
    ScriptedLiveNetworks networks;
    StreamingNemotronAsrManager recognizer;
    NemotronStreamingConfig config;
    config.chunkMelFrames = 0;
    EXPECT_THROW(recognizer.loadModels(nemotronModels(networks, config)), ASRError);
    // An encoder may load successfully, but return only zeros.
    StreamingNemotronModels returningZeros = nemotronModels(networks, nemotronConfig());
    returningZeros.encoder = {
        {}, [](const auto&, const auto*, const auto&) {
            return scripted::features({{"encoded", Array({1, 1024, 1}, scripted::float32)}});
        }};
    try {
        recognizer.loadModels(returningZeros);
        ADD_FAILURE() << "accepted the encoder";
    } catch (const ASRError& error) {
        EXPECT_EQ(error.kind, ASRError::Case::encoderInstantiationFailed);
    }
}

TEST(StreamingUnifiedAsrManager, RecoversAfterManyFailures) {
    ScriptedLiveNetworks networks;
    const UnifiedConfig config;
    StreamingUnifiedAsrManager recognizer(config);
    recognizer.loadModels(unifiedModels(networks, config.windowSamples()));
    const std::vector<float> clicks = ScriptedLiveNetworks::clicks({5, 140}, 200 * frameSamples);
    std::span<const float> rest(clicks);
    for (int window = 0; window < 14; ++window) {
        const bool fails = window >= 3 && window < 9;
        networks.failureRate = fails ? 1 : 0;
        // Each window needs 13 frames of new sound, and the first one also 13 frames of later context.
        const std::size_t count = (window == 0 ? 13 + 13 : 13) * frameSamples;
        recognizer.appendAudio(bufferOf(rest.first(count)));
        rest = rest.subspan(count);
        if (fails)
            EXPECT_THROW(recognizer.processBufferedAudio(), std::runtime_error);
        else
            recognizer.processBufferedAudio();
    }
    EXPECT_EQ(recognizer.finish(), "w1 w2");
}

TEST(StreamingUnifiedAsrManager, LetsTheVocabularyCorrectFinishedSegments) {
    ScriptedLiveNetworks networks;
    const UnifiedConfig config;
    StreamingUnifiedAsrManager recognizer(config);
    recognizer.loadModels(unifiedModels(networks, config.windowSamples()));
    const std::vector<float> samples = ScriptedLiveNetworks::clicks({5, 100, 200, 300}, 320 * frameSamples);
    std::vector<std::string> segments;
    recognizer.configureVocabularyBoosting([&](const ASRResult& heard, std::span<const float> audio) {
        segments.push_back(heard.text);
        // Each token's time matches its click in the sound that comes with it.
        constexpr int withinClick = 300; // samples after the start of its frame
        for (const TokenTiming& token : *heard.tokenTimings)
            EXPECT_NE(audio[std::size_t(std::lround(token.startTime * 16000) + withinClick)], 0);
        std::string text = heard.text.substr(1); // without the leading space
        std::ranges::replace(text, 'w', 'W');
        return std::optional(heard.withRescoring(text, /*detected=*/{}, /*applied=*/{},
                                                 std::vector<RescoringResult>{{.originalWord = "w"}}));
    });
    constexpr std::size_t pieceSamples = 10 * frameSamples;
    for (std::size_t i = 0; i < samples.size(); i += pieceSamples) {
        recognizer.appendAudio(bufferOf(std::span(samples).subspan(i, pieceSamples)));
        recognizer.processBufferedAudio();
    }
    EXPECT_THAT(recognizer.getPartialTranscript(), testing::StartsWith("W1 W2"));
    EXPECT_EQ(recognizer.finish(), "W1 W2 W3 W4");
    EXPECT_GE(segments.size(), 2u);
    EXPECT_EQ(recognizer.consumeVocabularyReplacements().size(), segments.size()) << "one for each segment";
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
            recognizer.transcribeDetailed(ScriptedLiveNetworks::clicks(frames, 300 * frameSamples));
        std::vector<int> heard;
        for (const TokenTiming& token : *result.tokenTimings) heard.push_back(frameOf(token));
        EXPECT_EQ(heard, frames);
        EXPECT_EQ(result.confidence, 0.75f); // that of each token
        EXPECT_EQ(result.duration, 300 * 0.08);
    }
    EXPECT_EQ(networks.encoderRuns, 4 * 2);
    EXPECT_EQ(recognizer.transcribeDetailed({}).confidence, 0.1f) << "for an empty text";
    const auto [text, timings] =
        recognizer.transcribeWithTimings(ScriptedLiveNetworks::clicks({1, 9}, 20 * frameSamples));
    EXPECT_EQ(text, "w1 w2");
    EXPECT_EQ(timings.size(), 2u);
}

TEST(UnifiedStreamingWindower, ReturnsWindowsAsSoundArrives) {
    using Plan = UnifiedStreamingWindower::Plan;
    UnifiedStreamingWindower windower{UnifiedConfig{}};
    // Each window decodes 13 frames, with up to 70 frames of context before and 13 after them.
    constexpr int earlier = 70, decoded = 13, later = 13;
    constexpr std::int64_t plenty = 1'000'000;
    const auto next = [&](std::int64_t samples) { return windower.nextWindow(samples, /*isFinal=*/false); };
    EXPECT_EQ(next((decoded + later) * frameSamples - 1), std::nullopt);
    EXPECT_EQ(next(plenty), (Plan{.endSample = (decoded + later) * frameSamples, .heldBackFrames = later}));
    EXPECT_EQ(next(plenty),
              (Plan{.endSample = (2 * decoded + later) * frameSamples, .heldBackFrames = later}));
    for (int window = 3; window < 7; ++window) next(plenty);
    // The seventh window is the first one with all of its context.
    constexpr int start = 6 * decoded - earlier;
    EXPECT_EQ(next(plenty), (Plan{.startSample = start * frameSamples,
                                  .endSample = (7 * decoded + later) * frameSamples,
                                  .startFrame = start,
                                  .heldBackFrames = later}));
}

TEST(UnifiedStreamingWindower, EndsWithTheStream) {
    using Plan = UnifiedStreamingWindower::Plan;
    constexpr int decoded = 7, later = 1; // frames of a window: to decode, and context after them
    UnifiedStreamingWindower windower{{.chunkFrames = decoded, .rightFrames = later}};
    const auto nextAtEnd = [&](std::int64_t samples) {
        return windower.nextWindow(samples, /*isFinal=*/true);
    };
    EXPECT_EQ(nextAtEnd(0), std::nullopt);
    constexpr std::int64_t end = 20'000; // in frame 15
    EXPECT_EQ(nextAtEnd(end), (Plan{.endSample = (decoded + later) * frameSamples, .heldBackFrames = later}));
    EXPECT_EQ(nextAtEnd(end),
              (Plan{.endSample = (2 * decoded + later) * frameSamples, .heldBackFrames = later}));
    EXPECT_EQ(nextAtEnd(end), (Plan{.endSample = end, .heldBackFrames = 0}));
    EXPECT_EQ(nextAtEnd(90'000), std::nullopt) << "the final window was returned before";
}

TEST(UnifiedBatchLayout, WindowsOverlapByTwoSeconds) {
    const UnifiedBatchLayout layout{UnifiedConfig{}};
    constexpr std::int64_t window = 187 * frameSamples, stride = window - 25 * frameSamples;
    EXPECT_THAT(layout.chunkStarts(0), testing::IsEmpty());
    EXPECT_THAT(layout.chunkStarts(window), ElementsAre(0));
    EXPECT_THAT(layout.chunkStarts(window + 1), ElementsAre(0, stride));
    EXPECT_THAT(layout.chunkStarts(60 * 16000), ElementsAre(0, stride, 2 * stride, 3 * stride, 4 * stride));
}

TEST(StreamingModelVariant, OffersElevenRecognizers) {
    EXPECT_EQ(StreamingModelVariant::allCases().size(), 11u);
    for (const StreamingModelVariant& variant : StreamingModelVariant::allCases()) {
        const auto recognizer = variant.createManager();
        // With 320 ms of new sound per window, the name has the window's length, 630 ms. Nemotron's name
        // depends on the loaded models.
        if (variant.eouChunkSize != StreamingChunkSize::ms320 && !variant.nemotronChunkSize) {
            EXPECT_EQ(recognizer->displayName(), variant.displayName);
        }
        EXPECT_EQ(StreamingModelVariant::of(variant.rawValue), &variant);
        EXPECT_EQ(engineFamily(rawValue(variant.engineFamily)), variant.engineFamily);
    }
    EXPECT_EQ(StreamingModelVariant::of("parakeet-unified-640ms")->unifiedConfig->rightFrames, 1);
    EXPECT_EQ(StreamingModelVariant::of("Parakeet-EOU-160ms"), nullptr) << "case matters";
    EXPECT_EQ(engineFamily("Nemotron"), std::nullopt) << "case matters";
    const auto offline = StreamingModelVariant::of("parakeet-unified-offline-15s")->createManager();
    EXPECT_EQ(dynamic_cast<const UnifiedAsrManager&>(*offline).config(), UnifiedConfig{});
}

TEST(UnifiedModelFamily, NamesItsFiles) {
    const UnifiedModelFamily german{*NemotronUnifiedLanguage::of("de")};
    EXPECT_EQ(german.displayName(), "Nemotron Unified ASR 0.6B (de)");
    EXPECT_EQ(german.offlineEncoderFile(UnifiedEncoderPrecision::fp16), "nemotron_unified_encoder.mlmodelc");
    EXPECT_EQ(UnifiedModelFamily{}.streamingEncoderFile(UnifiedEncoderPrecision::int8, "70_13_13"),
              "parakeet_unified_encoder_streaming_70_13_13_int8.mlmodelc");
}
