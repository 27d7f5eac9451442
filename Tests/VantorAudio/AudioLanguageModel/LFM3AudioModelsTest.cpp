#include "VantorAudio/AudioLanguageModel/LFM3AudioModels.h"

#include "Platform/Models/Network/LoadedFolder.h"
#include "Tests/Support/Failure.h"
#include "Tests/Support/Resources.h"
#include "Tests/VantorAudio/ModelHub/HubTest.h"
#include "VantorAudio/AudioLanguageModel/LFM3AudioManager.h"

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <gmock/gmock.h>

using namespace vantor;
using platform::Float16;
using platform::Path;
namespace files = platform::files;

namespace {

/// Returns a function in the language of compiled networks.
std::string function(const std::string& name, const std::string& inputs, const std::string& body,
                     const std::string& outputs) {
    return "func " + name + "<ios18>(" + inputs + ") {\n" + body + "\n} -> (" + outputs + ");\n";
}

/// Returns the type of an array in this language.
std::string arrayOf(const std::vector<int>& shape) { return fmt::format("tensor<fp16, {}>", shape); }

/// A stage of the decoder. It passes its rows of 2048 values on, and adds its state, which is always 0.
std::string stage() {
    const std::string row = arrayOf({1, 1, 2048});
    std::string functions;
    for (const auto& [name, rowsPerCall] : {std::pair("decode", 1), {"prefill", 16}}) {
        const std::string rows = arrayOf({1, rowsPerCall, 2048});
        functions += function(
            name, rows + " x, state<" + row + "> cache",
            row + " zeros = read_state(input = cache);\n" + rows + " h = add(x = x, y = zeros);", "h");
    }
    return functions;
}

/// The head reads two candidates for the next token from the row: an ordinary and a special token. The row
/// begins with the two scores, followed by the two tokens. The input "rp" isn't used.
std::string head() {
    const auto readTwo = [](const std::string& name, int first) {
        return fmt::format("{} {} = slice_by_size(begin = tensor<int32, [3]>([0, 0, {}]), "
                           "size = tensor<int32, [3]>([1, 1, 2]), x = h);\n",
                           arrayOf({1, 1, 2}), name, first);
    };
    const std::string reshape =
        fmt::format("{0} topk_v = reshape(shape = tensor<int32, [3]>([1, 2, 1]), x = scores);\n"
                    "{0} column = reshape(shape = tensor<int32, [3]>([1, 2, 1]), x = numbers);\n"
                    "tensor<int32, [1, 2, 1]> topk_i = cast(dtype = string(\"int32\"), x = column);",
                    arrayOf({1, 2, 1}));
    return function("main", arrayOf({1, 1, 2048}) + " h, " + arrayOf({1, 1, 4}) + " rp",
                    readTwo("scores", 0) + readTwo("numbers", 2) + reshape, "topk_v, topk_i");
}

/// An encoder that returns rows in which each value is the loudness of the loudest frame.
std::string encoder() {
    constexpr int earlierTokens = 31; // which it can still see
    std::string functions;
    for (const int tokensPerCall : {12, 96, 375}) { // for 0.96 s, 7.68 s and 30 s of sound
        const int frames = 8 * (1 + tokensPerCall); // 8 per token, after 8 from the previous call
        // "m1" and "m2" tell sound from padding, with a value for every 2 and 4 frames. They aren't used.
        std::string inputs =
            fmt::format("{} mel, {} m1, {} m2, {} mask", arrayOf({1, 128, frames}), arrayOf({frames / 2}),
                        arrayOf({frames / 4}), arrayOf({tokensPerCall, earlierTokens + tokensPerCall}));
        std::string body = fmt::format(
            "{} loud = reduce_max(axes = tensor<int32, [2]>([1, 2]), keep_dims = bool(true), x = mel);\n"
            "{rows} ones = fill(shape = tensor<int32, [3]>([1, {tokens}, 2048]), value = fp16(1));\n"
            "{rows} emb = mul(x = ones, y = loud);\n",
            arrayOf({1, 1, 1}), fmt::arg("rows", arrayOf({1, tokensPerCall, 2048})),
            fmt::arg("tokens", tokensPerCall));
        for (const std::string state : {"conv", "k", "v"}) { // they count the calls, but have no effect
            inputs += ", " + arrayOf({1}) + " " + state;
            body += arrayOf({1}) + " " + state + "_out = add(x = " + state + ", y = fp16(1));\n";
        }
        functions +=
            function("n" + std::to_string(tokensPerCall), inputs, body, "emb, conv_out, k_out, v_out");
    }
    return functions;
}

/// The ordinary tokens. Token 0 is unknown text.
enum Token { lineBreak = 1, hello, world, vocabularySize };
/// The special tokens begin with 124900 (see "chunk_size"), which ends the text. `head` counts from there.
enum SpecialToken { endOfText };

/// Returns the table of the tokens' rows of 2048 values. A prompt ends with a line break, and these rows make
/// the model answer "hello world".
std::string embedding() {
    std::string bytes(std::size_t(vocabularySize) * 2048 * sizeof(Float16), '\0');
    const auto write = [&](int token, int column, int value) {
        reinterpret_cast<Float16*>(bytes.data())[token * 2048 + column] = Float16(float(value));
    };
    const auto setNext = [&](int token, int next, bool isSpecial) {
        const int scoreColumn = isSpecial ? 1 : 0, tokenColumn = scoreColumn + 2; // as `head` reads them
        write(token, scoreColumn, 1);
        write(token, tokenColumn, next);
    };
    setNext(lineBreak, hello, /*isSpecial=*/false);
    setNext(hello, world, /*isSpecial=*/false);
    setNext(world, endOfText, /*isSpecial=*/true);
    return bytes;
}

const platform::Json config = platform::Json::parse(R"({"hidden_size": 2048, "vocab_size": 4, "head_dim": 64,
    "cache_len": 600, "fifo_len": 31, "sliding_window": 32,
    "rope": {"full": {"theta": 10000, "pairs": 32}, "sliding": {"theta": 10000, "pairs": 32}},
    "embedding": {"file": "embed_tokens.f16.bin", "shape": [4, 2048]},
    "stages": [{"package": "LFM3-A-C4160-int8b32.mlpackage", "functions": []},
               {"package": "LFM3-B-C4160-int8b32.mlpackage", "functions": [
                   {"name": "prefill", "q": 16, "role": "prefill"}, {"name": "decode", "q": 1, "role": "decode"}]}],
    "prefill": {"buckets": [16], "pad_first": true}, "topk": {"k": 1, "chunks": 2, "chunk_size": 124900},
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
              "Invalid LFM3-Audio model: embed_tokens.f16.bin is 5 bytes, expected " +
                  std::to_string(embedding().size()));
    EXPECT_EQ(LFM3AudioModels::downloadAndLoad().encoder.size(), 3u) << "for 12, 96 and 375 tokens";
    EXPECT_EQ(transfers(), 1u);
    files::write(folder / "assets/tokenizer.json", R"({"model": {)");
    LFM3AudioModels::downloadAndLoad();
    EXPECT_EQ(transfers(), 1 + 1u);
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

    // Functions that read 16 rows at once ("q") are loaded only on first use.
    const LFM3AudioModels models = LFM3AudioModels::load(folder);
    const auto inMemory = platform::network::LoadedFolder::open(package);
    EXPECT_EQ(inMemory.use_count(), 1 + 1) << "used by this test and \"embed\", but not yet by \"predict\"";
    const platform::MLModel late =
        std::get<std::function<platform::MLModel()>>(models.stages.at("0:predict"))();
    EXPECT_EQ(inMemory.use_count(), 1 + 2) << "used by this test and both functions";
    EXPECT_EQ(late.configuration().computeUnits, platform::MLComputeUnits::cpuAndGPU);
    EXPECT_EQ(models.encoder.at(/*tokensPerCall=*/12).configuration().computeUnits,
              platform::MLComputeUnits::cpuAndNeuralEngine);

    // Weights that both functions use are in memory only once.
    const auto weightsOf = [&](const char* name) {
        constexpr std::size_t smallest = 1000; // smaller constants are settings, such as the size of a result
        std::set<const void*> weights;
        for (const auto& value : inMemory->function(name).values)
            if (value.constant && value.constant->byteCount > smallest)
                weights.insert(value.constant->data.get());
        return weights;
    };
    std::vector<const void*> common;
    const auto embed = weightsOf("embed"), predict = weightsOf("predict");
    std::set_intersection(embed.begin(), embed.end(), predict.begin(), predict.end(),
                          std::back_inserter(common));
    EXPECT_FALSE(common.empty());
}

TEST_F(LFM3AudioModelsTest, RejectsForeignAndMissingPackages) {
    install();
    platform::Json changed = config;
    changed.set("head", platform::Json::object({{"package", "../../other"}}));
    files::write(folder / "assets/config.json", changed.write());
    EXPECT_EQ(failure([&] { LFM3AudioModels::load(folder); }),
              "Invalid LFM3-Audio model: package ../../other");
    files::remove(folder / "coreml/LFM3-A-C4160-int8b32.mlmodelc"); // this one is loaded before the head
    EXPECT_EQ(failure([&] { LFM3AudioModels::load(folder); }),
              "LFM3-Audio model not found: coreml/LFM3-A-C4160-int8b32.mlmodelc");
}
