#include "VantorAudio/AudioLanguageModel/LFM3AudioModels.h"

#include "Platform/Models/Network/LoadedFolder.h"
#include "Tests/Support/Failure.h"
#include "Tests/Support/Resources.h"
#include "Tests/VantorAudio/ModelHub/HubTest.h"
#include "VantorAudio/AudioLanguageModel/LFM3AudioManager.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

using namespace vantor;
using platform::Float16;
using platform::Path;
namespace files = platform::files;

namespace {

constexpr int vocab = 4;

std::string function(const std::string& name, const std::string& inputs, const std::string& body,
                     const std::string& outputs) {
    return "func " + name + "<ios18>(" + inputs + ") {\n" + body + "\n} -> (" + outputs + ");\n";
}

/// Passes its rows on, and adds its state, which is always 0.
std::string stage() {
    std::string functions;
    for (const auto& [name, q] : {std::pair("decode", 1), {"prefill", 16}}) {
        const std::string type = fmt::format("tensor<fp16, [1, {}, 2048]>", q);
        functions += function(name, type + " x, state<tensor<fp16, [1, 1, 2048]>> seen",
                              "tensor<fp16, [1, 1, 2048]> old = read_state(input = seen);\n" + type +
                                  " h = add(x = x, y = old);",
                              "h");
    }
    return functions;
}

/// Reads the scores and token numbers of three candidates from the row.
std::string head() {
    const auto part = [](const std::string& name, int first) {
        return fmt::format(
            "tensor<fp16, [1, 1, 3]> {0} = slice_by_size(begin = tensor<int32, [3]>([0, 0, {1}]), "
            "size = tensor<int32, [3]>([1, 1, 3]), x = h);\n",
            name, first);
    };
    const std::string shape = "shape = tensor<int32, [3]>([1, 3, 1])";
    return function(
        "main", "tensor<fp16, [1, 1, 2048]> h, tensor<fp16, [1, 1, 4]> rp",
        part("scores", 0) + part("numbers", 3) + "tensor<fp16, [1, 3, 1]> topk_v = reshape(" + shape +
            ", x = scores);\ntensor<fp16, [1, 3, 1]> column = reshape(" + shape +
            ", x = numbers);\ntensor<int32, [1, 3, 1]> topk_i = cast(dtype = string(\"int32\"), x = column);",
        "topk_v, topk_i");
}

std::string encoder() {
    std::string functions;
    for (const int n : {12, 96, 375}) {
        const std::string rows = fmt::format("tensor<fp16, [1, {}, 2048]>", n);
        std::string inputs =
            fmt::format("tensor<fp16, [1, 128, {}]> mel, tensor<fp16, [{}]> m1, tensor<fp16, [{}]> "
                        "m2, tensor<fp16, [{}, {}]> mask",
                        8 * (n + 1), 4 * (n + 1), 2 * (n + 1), n, n + 31);
        std::string body =
            "tensor<fp16, [1, 1, 1]> loud = reduce_max(axes = tensor<int32, [2]>([1, 2]), keep_dims = "
            "bool(true), "
            "x = mel);\n" +
            rows +
            fmt::format(" ones = fill(shape = tensor<int32, [3]>([1, {}, 2048]), value = fp16(1));\n", n) +
            rows + " emb = mul(x = ones, y = loud);\n";
        for (const std::string state : {"conv", "k", "v"}) {
            inputs += ", tensor<fp16, [1]> " + state;
            body += "tensor<fp16, [1]> " + state + "_out = add(x = " + state + ", y = fp16(1));\n";
        }
        functions += function("n" + std::to_string(n), inputs, body, "emb, conv_out, k_out, v_out");
    }
    return functions;
}

/// These rows make the model continue a line break with "hello world".
std::string embedding() {
    std::string bytes(std::size_t(vocab) * 2048 * sizeof(Float16), '\0');
    const auto write = [&](int id, int column, float value) {
        reinterpret_cast<Float16*>(bytes.data())[id * 2048 + column] = Float16(value);
    };
    for (const int id : {1, 2}) {
        write(id, 0, 1);
        write(id, 3, float(id + 1));
    }
    write(3, 2, 1); // the first token of the third block ends the text
    return bytes;
}

const platform::Json config = platform::Json::parse(R"({"hidden_size": 2048, "vocab_size": 4, "head_dim": 64,
    "cache_len": 600, "fifo_len": 31, "sliding_window": 32,
    "rope": {"full": {"theta": 10000, "pairs": 32}, "sliding": {"theta": 10000, "pairs": 32}},
    "embedding": {"file": "embed_tokens.f16.bin", "shape": [4, 2048]},
    "stages": [{"package": "LFM3-A-C4160-int8b32.mlpackage", "functions": []},
               {"package": "LFM3-B-C4160-int8b32.mlpackage", "functions": [
                   {"name": "prefill", "q": 16, "role": "prefill"}, {"name": "decode", "q": 1, "role": "decode"}]}],
    "prefill": {"buckets": [16], "pad_first": true}, "topk": {"k": 1, "chunks": 3, "chunk_size": 62450},
    "head": {"package": "LFM3-Head-int8b32.mlpackage"}})");

class LFM3AudioModelsTest : public HubTest {
protected:
    const test::ScopedEnvironment dataFolder{"XDG_DATA_HOME", root.path().string()};
    const Path folder = root / "VantorAudio/Models/lfm3-audio-2b";
    std::map<std::string, std::string> contents{
        {"assets/config.json", config.write()},
        {"assets/embed_tokens.f16.bin", embedding()},
        {"assets/tokenizer.json",
         R"({"model": {"vocab": {"Ċ": 1, "hello": 2, "Ġworld": 3}}, "added_tokens": []})"},
    };

    void SetUp() override {
        for (const auto& [name, functions] : {std::pair("LFM3-A-C4160-int8b32", stage()),
                                              {"LFM3-B-C4160-int8b32", stage()},
                                              {"LFM3-Head-int8b32", head()},
                                              {"AudioEncoder-fp16", encoder()}}) {
            const std::string model = "coreml/" + std::string(name) + ".mlmodelc/";
            contents[model + "model.mil"] = "program(1.3)\n{\n" + functions + "}\n";
            contents[model + "coremldata.bin"] = "data";
        }
    }
    void install() const {
        for (const auto& [name, content] : contents) {
            files::createFolder((folder / name).parent_path());
            files::write(folder / name, content);
        }
    }
};

constexpr auto failure = test::failure<platform::Error>;

} // namespace

TEST_F(LFM3AudioModelsTest, DownloadsModelsAndTranscribes) {
    server.add("VantorInference/lfm3-audio-2b-coreml", contents);
    LFM3AudioManager recognizer = LFM3AudioManager::downloadAndLoad();
    EXPECT_FALSE(logged("on first use"));
    EXPECT_EQ(recognizer.transcribe(std::vector<float>(16'000)).text, "hello world");
    EXPECT_TRUE(logged("Loading backbone LFM3-A-C4160-int8b32 prefill on first use"));
    EXPECT_EQ(failure([] { LFM3AudioManager::downloadAndLoad({.backend = *lfm3AudioBackend("coreai")}); }),
              "The LFM3-Audio Core AI backend needs macOS 27 / iOS 27 (Core AI); use .coreML");
}

TEST_F(LFM3AudioModelsTest, DownloadsTruncatedFilesAgain) {
    server.add("VantorInference/lfm3-audio-2b-coreml", contents);
    install();
    files::write(folder / "assets/embed_tokens.f16.bin", "short");
    EXPECT_EQ(failure([&] { LFM3AudioModels::load(folder); }),
              "Invalid LFM3-Audio model: embed_tokens.f16.bin is 5 bytes, expected 16384");
    EXPECT_EQ(LFM3AudioModels::downloadAndLoad().encoder.size(), 3u);
    EXPECT_EQ(transfers(), 1u);
    files::write(folder / "assets/tokenizer.json", R"({"model": {)");
    LFM3AudioModels::downloadAndLoad();
    EXPECT_EQ(transfers(), 2u);
}

TEST_F(LFM3AudioModelsTest, DeferredFunctionsShareTheLoadedPackage) {
    install();
    const Path package = folder / "coreml/LFM3-A-C4160-int8b32.mlpackage";
    files::remove(folder / "coreml/LFM3-A-C4160-int8b32.mlmodelc");
    files::copy(test::testData() / "Platform/Models/Converted/two-functions/two-functions.mlpackage",
                package);
    platform::Json changed = config;
    changed.set("stages",
                platform::Json::parse(R"([{"package": "LFM3-A-C4160-int8b32.mlpackage", "functions": [
        {"name": "predict", "q": 16, "role": "prefill"}, {"name": "embed", "q": 1, "role": "decode"}]}])"));
    files::write(folder / "assets/config.json", changed.write());

    const LFM3AudioModels models = LFM3AudioModels::load(folder);
    const auto inMemory = platform::network::LoadedFolder::open(package);
    EXPECT_EQ(inMemory.use_count(), 2) << "one function is loaded";
    const platform::MLModel late =
        std::get<std::function<platform::MLModel()>>(models.stages.at("0:predict"))();
    EXPECT_EQ(inMemory.use_count(), 3) << "and now another one of the same package";
    EXPECT_EQ(late.configuration().computeUnits, platform::MLComputeUnits::cpuAndGPU);
    EXPECT_EQ(models.encoder.at(12).configuration().computeUnits,
              platform::MLComputeUnits::cpuAndNeuralEngine);

    // Weights that both functions use are in memory only once.
    const auto weightsOf = [&](const char* name) {
        std::set<const void*> weights;
        for (const auto& value : inMemory->function(name).values)
            if (value.constant && value.constant->byteCount > 1000)
                weights.insert(value.constant->data.get());
        return weights;
    };
    std::vector<const void*> common;
    const auto embed = weightsOf("embed"), predict = weightsOf("predict");
    std::set_intersection(embed.begin(), embed.end(), predict.begin(), predict.end(),
                          std::back_inserter(common));
    EXPECT_FALSE(common.empty());

    files::remove(package);
    EXPECT_EQ(failure([&] { LFM3AudioModels::load(folder); }),
              "LFM3-Audio model not found: coreml/LFM3-A-C4160-int8b32.mlmodelc");
    changed.set("head", platform::Json::object({{"package", "../../other"}}));
    changed.set("stages", platform::Json::parse(R"([{"package": "x", "functions": []}])"));
    files::write(folder / "assets/config.json", changed.write());
    EXPECT_EQ(failure([&] { LFM3AudioModels::load(folder); }),
              "Invalid LFM3-Audio model: package ../../other");
}
