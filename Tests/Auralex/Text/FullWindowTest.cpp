#include "Tests/Auralex/Text/SpeechMini.h"

#include "Platform/Json/Json.h"
#include "Platform/System/Files.h"

#include <gtest/gtest.h>

using namespace auralex;
using platform::Json;
using platform::MLMultiArray;
using platform::MLMultiArrayDataType;

namespace {

/// The small model's decoder, with room for only a few sentences per window.
struct DecoderWithSmallCache : TextDecoder {
    static constexpr std::int64_t cacheColumns = 50;

    DecodingInputs prepareDecoderInputs(const std::vector<int>& initialPrompt) override {
        DecodingInputs inputs = TextDecoder::prepareDecoderInputs(initialPrompt);
        inputs.kvCacheUpdateMask = MLMultiArray({1, cacheColumns}, MLMultiArrayDataType::int32);
        inputs.reset(cacheColumns);
        return inputs;
    }
    std::optional<TextDecoderOutput> predictLogits(const TextDecoderInput& input) override {
        // The network's own cache is larger, and needs a mask of its length, which marks the column to fill.
        TextDecoderInput withFullMask = input;
        withFullMask.kv_cache_update_mask =
            MLMultiArray(input.decoder_key_padding_mask.shape(), MLMultiArrayDataType::int32);
        withFullMask.kv_cache_update_mask.set(static_cast<std::int64_t>(input.cache_length[0]), 1);
        return TextDecoder::predictLogits(withFullMask);
    }
};

} // namespace

TEST(FullWindowTest, TheNextWindowGetsTheTextThatDoesNotFit) {
    const SpeechMini& model = SpeechMini::shared();
    const auto decoder = std::make_shared<DecoderWithSmallCache>();
    decoder->loadModel(speechMini / "TextDecoder.mlmodelc", platform::MLComputeUnits::all);
    decoder->tokenizer = model.tokenizer;
    decoder->isModelMultilingual = true;

    const Json expected = Json::parse(platform::files::read(speechMini / "speech" / "expected.json"));
    const auto& spoken = *expected.find("en-long.wav")->find("spokenSegments")->array();
    const std::vector<float> samples = samplesOf("en-long.wav");
    for (const bool withoutTimestamps : {false, true}) {
        SCOPED_TRACE(withoutTimestamps ? "without timestamps" : "with timestamps");
        auto task = model.task(decoder);
        const auto result = task.run(samples, DecodingOptions{.skipSpecialTokens = true,
                                                              .withoutTimestamps = withoutTimestamps,
                                                              .wordTimestamps = true});
        EXPECT_GE(task.timings.totalEncodingRuns, 4)
            << "with room for more text, two are enough for the 45 s";
        const std::string text = result->text.get();
        const std::vector<WordTiming> words = result->allWords();
        EXPECT_TRUE(std::is_sorted(words.begin(), words.end(),
                                   [](const auto& a, const auto& b) { return a.start < b.start; }));
        std::size_t wrongSentences = 0;
        for (const Json& sentence : spoken) {
            const std::string& said = *sentence.find("text")->string();
            const double start = *sentence.find("start")->number(), end = *sentence.find("end")->number();
            EXPECT_TRUE(std::any_of(words.begin(), words.end(),
                                    [&](const WordTiming& word) {
                                        return word.start > start && word.end < end + 0.3 &&
                                               word.word.ends_with('.');
                                    }))
                << "no sentence ends when this one does: " << said;
            wrongSentences += text.find(said) == std::string::npos;
        }
        // The small model makes a few mistakes, such as an extra full stop, but no sentence is lost or
        // written twice.
        EXPECT_LE(wrongSentences, 2) << text;
        EXPECT_LE(std::count(text.begin(), text.end(), '.'), std::ssize(spoken) + 1) << text;
    }
}
