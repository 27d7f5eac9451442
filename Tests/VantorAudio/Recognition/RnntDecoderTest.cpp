#include "VantorAudio/Recognition/RnntDecoder.h"

#include "Tests/Support/Failure.h"
#include "Tests/VantorAudio/Transducer/ScriptedTransducer.h"

#include <gmock/gmock.h>

using namespace vantor;
using testing::ElementsAre;
using Emission = RnntDecoder::Emission;

namespace {

constexpr int blank = 1026, endOfUtterance = 1024;
constexpr RnntDecoder::Settings settings{
    .blankId = blank, .maxSymbolsPerFrame = 2, .endOfUtteranceId = endOfUtterance, .layers = 1};

/// Returns a decoder with the scripted networks, either separate or fused into one.
RnntDecoder decoderOf(ScriptedTransducer& transducer, bool isFused) {
    transducer.layers = 1;
    transducer.width = 4;
    transducer.blankId = blank;
    RnntDecoder::Networks networks{transducer.decoder(), transducer.joint()};
    if (isFused)
        networks.fused = platform::MLModel({}, [networks](const auto& input, const auto*, const auto&) {
            const platform::MLDictionaryFeatureProvider lastTokenAndState(
                {{"targets", *input.multiArray("targets")},
                 {"target_length", platform::MLMultiArray::ofInts({1}, {1})},
                 {"h_in", *input.multiArray("h_in")},
                 {"c_in", *input.multiArray("c_in")}});
            const auto predicted = networks.decoder.prediction(lastTokenAndState);
            const platform::MLDictionaryFeatureProvider soundAndPrediction(
                {{"encoder_step", *input.multiArray("encoder_step")},
                 {"decoder_step", *predicted->multiArray("decoder")}});
            const auto next = networks.joint.prediction(soundAndPrediction);
            return scripted::features({{"token_id", *next->multiArray("token_id")},
                                       {"h_out", *predicted->multiArray("h_out")},
                                       {"c_out", *predicted->multiArray("c_out")}});
        });
    return {std::move(networks), settings};
}

} // namespace

TEST(RnntDecoder, CarriesItsStateFromTokenToToken) {
    for (const bool isFused : {false, true}) {
        ScriptedTransducer transducer;
        const RnntDecoder decoder = decoderOf(transducer, isFused);
        const auto frames = ScriptedTransducer::frames(5, /*width=*/4);

        // A frame ends after two tokens or a blank. So these are 7 and 8, then 9, then nothing, then 5.
        for (const int token : {7, 8, 9, blank, blank, 5, endOfUtterance, 6})
            transducer.answers.push_back({.token = token, .duration = 0});
        const RnntDecoder::Result first =
            decoder.decode(frames, /*first=*/0, /*end=*/99, decoder.initialState());
        ASSERT_EQ(first.emissions.size(), 4u);
        std::vector<std::pair<int, int>> tokensWithFrames;
        for (const Emission& emission : first.emissions)
            tokensWithFrames.emplace_back(emission.token, emission.frame);
        EXPECT_THAT(tokensWithFrames,
                    ElementsAre(std::pair(7, 0), std::pair(8, 0), std::pair(9, 1), std::pair(5, 3)));
        EXPECT_TRUE(first.endOfUtterance);
        EXPECT_EQ(first.state.lastToken, 5);
        EXPECT_EQ(first.state.hidden[0], 4) << "the network has read the start, 7, 8 and 9, but not yet 5";

        // Decoding continues after the last token, 5. All answers are blanks now. So the network reads the 5,
        // but the new state isn't kept.
        transducer.answers.clear();
        transducer.tokensFed.clear();
        transducer.framesRead.clear();
        const RnntDecoder::Result second = decoder.decode(frames, /*first=*/1, /*end=*/3, first.state);
        EXPECT_EQ(transducer.tokensFed.front(), 5);
        EXPECT_THAT(transducer.framesRead, ElementsAre(1, 2));
        EXPECT_EQ(second.state.hidden[0], 4);
        EXPECT_FALSE(second.endOfUtterance);
        EXPECT_TRUE(decoder.decode(frames, /*first=*/3, /*end=*/3, first.state).emissions.empty());
    }
}

TEST(RnntDecoder, ReportsAMissingOutput) {
    ScriptedTransducer transducer;
    const auto returnNothing = [](const auto&, const auto*, const auto&) { return scripted::features({}); };
    const RnntDecoder::Networks networks{.decoder = transducer.decoder(), .joint = {{}, returnNothing}};
    const auto frames = ScriptedTransducer::frames(1);
    const auto failureWith = [&](const RnntDecoder::Settings& ownSettings) {
        const RnntDecoder decoder(networks, ownSettings);
        return test::failure<platform::Error>(
            [&] { decoder.decode(frames, /*first=*/0, /*end=*/1, decoder.initialState()); });
    };
    EXPECT_EQ(failureWith({}), "RNNT decoder missing expected output: token_id");
    // The settings can replace the message.
    EXPECT_EQ(failureWith({.failures = {.joint = "Joint failed"}}), "ASR processing failed: Joint failed");
}
