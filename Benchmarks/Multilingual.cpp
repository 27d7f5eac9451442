// The cost of the multilingual live recogniser without its networks. Their replacements take no time and
// return one of 13,088 tokens in every third frame.
//
//   decoding.realTime   time to find the tokens, as a share of the sound's length
//   growth              time for the second half-hour of a recording, as a multiple of that for the first

#include "Benchmarks/Benchmark.h"
#include "Platform/System/Date.h"
#include "Platform/System/Files.h"
#include "VantorAudio/Multilingual/StreamingNemotronMultilingualAsrManager.h"

using namespace vantor;
using platform::MLMultiArray;
using platform::clocks::steadySeconds;

namespace {

constexpr auto float32 = platform::MLMultiArrayDataType::float32;

platform::MLModel::Features features(std::map<std::string, platform::MLFeatureValue> values) {
    return std::make_shared<platform::MLDictionaryFeatureProvider>(std::move(values));
}

SharedNemotronMultilingualModels instantNetworks() {
    SharedNemotronMultilingualModels models;
    const platform::TemporaryFolder folder("lavena-benchmarks");
    platform::files::write(folder / "tokenizer.json", R"({"5": "▁word"})");
    models.tokenizer =
        std::make_shared<NemotronMultilingualTokenizer>(folder / "tokenizer.json", std::set<int>());
    const MLMultiArray encoded({1, 1024, 14}, float32), state({2, 1, 640}, float32);
    const MLMultiArray logits({1, 1, 1, 13088}, float32);
    models.networks.emplace(NemotronNetwork::encoder,
                            platform::MLModel({}, [=](const auto&, const auto*, const auto&) {
                                return features({{"encoded", encoded}});
                            }));
    models.networks.emplace(
        NemotronNetwork::decoderJoint,
        platform::MLModel({}, [=, step = 0](const auto&, const auto*, const auto&) mutable {
            logits.set(13087, ++step % 4 ? 1 : 0);
            logits.set(5, step % 4 ? 0 : 1);
            return features({{"logits", logits}, {"h_out", state}, {"c_out", state}});
        }));
    return models;
}

void measureMultilingual() {
    StreamingNemotronMultilingualAsrManager recognizer;
    recognizer.loadFromShared(instantNetworks());
    recognizer.setPartialCallback([](const std::string&) {});
    std::vector<float> minute(60 * 16000);
    for (std::size_t i = 0; i < minute.size(); ++i) minute[i] = i / 16000 % 4 ? 0.1f : 0;
    double halves[2];
    for (double& half : halves) {
        const double start = steadySeconds();
        for (int i = 0; i < 30; ++i) recognizer.process(minute);
        half = steadySeconds() - start;
    }
    report("decoding.realTime", double(recognizer.decNanos()) / 1e9 / 3600);
    report("growth", halves[1] / halves[0]);
}

const BenchmarkGroup group("multilingual", measureMultilingual);

} // namespace
