#include "VantorAudio/Recognition/RnntDecoder.h"

#include "Tests/VantorAudio/Transducer/ScriptedTransducer.h"

#include <gmock/gmock.h>

using namespace vantor;
using testing::ElementsAre;
using Emission = RnntDecoder::Emission;

namespace {

constexpr RnntDecoder::Settings settings{
    .blankId = 1026, .maxSymbolsPerFrame = 2, .endOfUtteranceId = 1024, .layers = 1};

/// Returns a decoder with the scripted networks, either separate or fused into one.
RnntDecoder decoderOf(ScriptedTransducer& networks, bool isFused) {
    networks.layers = 1;
    networks.width = 4;
    networks.blankId = 1026;
    RnntDecoder::Networks pair{networks.decoder(), networks.joint()};
    if (isFused)
        pair.fused = platform::MLModel({}, [pair](const auto& input, const auto*, const auto&) {
            const platform::MLDictionaryFeatureProvider memory(
                {{"targets", *input.multiArray("targets")},
                 {"target_length", platform::MLMultiArray::ofInts({1}, {1})},
                 {"h_in", *input.multiArray("h_in")},
                 {"c_in", *input.multiArray("c_in")}});
            const auto heard = pair.decoder.prediction(memory);
            const auto choice = pair.joint.prediction(
                platform::MLDictionaryFeatureProvider({{"encoder_step", *input.multiArray("encoder_step")},
                                                       {"decoder_step", *heard->multiArray("decoder")}}));
            return scripted::features({{"token_id", *choice->multiArray("token_id")},
                                       {"h_out", *heard->multiArray("h_out")},
                                       {"c_out", *heard->multiArray("c_out")}});
        });
    return {std::move(pair), settings};
}

} // namespace

TEST(RnntDecoder, CarriesItsStateFromTokenToToken) {
    for (const bool isFused : {false, true}) {
        ScriptedTransducer networks;
        const RnntDecoder decoder = decoderOf(networks, isFused);
        const auto frames = ScriptedTransducer::frames(5, 4);

        // At most two tokens per frame; the third is requested again with the next frame.
        networks.answers = {{7, 0}, {8, 0}, {9, 0}, {1026, 0}, {1026, 0}, {5, 0}, {1024, 0}, {6, 0}};
        const RnntDecoder::Result first = decoder.decode(frames, 0, 99, decoder.initialState());
        ASSERT_EQ(first.emissions.size(), 4u);
        std::vector<std::pair<int, int>> heard;
        for (const Emission& emission : first.emissions) heard.emplace_back(emission.token, emission.frame);
        EXPECT_THAT(heard, ElementsAre(std::pair(7, 0), std::pair(8, 0), std::pair(9, 1), std::pair(5, 3)));
        EXPECT_TRUE(first.endOfUtterance);
        EXPECT_EQ(first.state.lastToken, 5);
        EXPECT_EQ(first.state.hidden[0], 4);

        // Decoding continues after the last token, and a blank changes nothing.
        networks.answers.clear();
        networks.tokensFed.clear();
        networks.framesRead.clear();
        const RnntDecoder::Result second = decoder.decode(frames, 1, 3, first.state);
        EXPECT_EQ(networks.tokensFed.front(), 5);
        EXPECT_THAT(networks.framesRead, ElementsAre(1, 2));
        EXPECT_EQ(second.state.hidden[0], 4);
        EXPECT_FALSE(second.endOfUtterance);
        EXPECT_TRUE(decoder.decode(frames, 3, 3, first.state).emissions.empty());
    }
}

TEST(RnntDecoder, ReportsAMissingOutput) {
    ScriptedTransducer networks;
    RnntDecoder::Networks pair{networks.decoder(), {{}, [](const auto&, const auto*, const auto&) {
                                                        return scripted::features({});
                                                    }}};
    const auto frames = ScriptedTransducer::frames(1);
    const auto failure = [&](const RnntDecoder::Settings& wanted) -> std::string {
        const RnntDecoder decoder(pair, wanted);
        try {
            decoder.decode(frames, 0, 1, decoder.initialState());
        } catch (const platform::Error& error) {
            return error.what();
        }
        return "";
    };
    EXPECT_EQ(failure({}), "RNNT decoder missing expected output: token_id");
    EXPECT_EQ(failure({.failures = {.joint = "Joint failed"}}), "ASR processing failed: Joint failed");
}
