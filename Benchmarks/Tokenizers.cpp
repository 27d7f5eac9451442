// A tokenizer of the same size as those of the public Whisper models: 50,000 merges and 1,600 added tokens.
//
//   load.share        time to build it from its file, as a share of the half second allowed
//   load.multiple     the same, as a multiple of the time to read the file as JSON
//   encode.multiple   time to encode a megabyte of text, as a multiple of the time to split it into words
//   encode.timed.multiple     the same for text with a timestamp after every tenth word
//   decode.multiple   the same for decoding the tokens of the first text

#include "Benchmarks/Benchmark.h"
#include "Platform/Json/Json.h"
#include "Platform/Text/Regex.h"
#include "TensylCore/Tokenizers/PreTrainedTokenizer.h"

#include <algorithm>
#include <chrono>
#include <fmt/format.h>
#include <functional>
#include <random>
#include <string>
#include <unordered_set>
#include <vector>

using platform::Json;

namespace {

struct TestData {
    std::string file; ///< "tokenizer.json"
    std::vector<std::string> words;
};

/// Makes words of random syllables, and a tokenizer with merges that build each one letter by letter.
TestData makeTestData() {
    std::mt19937 random(1);
    const auto pick = [&](std::string_view letters) { return letters[random() % letters.size()]; };
    TestData testData;
    Json::Object vocabulary;
    Json::Array merges;
    std::unordered_set<std::string> known;
    const auto add = [&](const std::string& token) {
        if (!known.insert(token).second) return false;
        vocabulary.emplace_back(token, static_cast<std::int64_t>(vocabulary.size()));
        return true;
    };
    for (char letter = '!'; letter <= '~'; ++letter) add(std::string(1, letter));
    add("Ġ");
    while (merges.size() < 50000) {
        std::string word;
        for (auto syllables = 1 + random() % 4; syllables > 0; --syllables)
            word += {pick("bcdfghjklmnprstvwz"), pick("aeiouy")};
        testData.words.push_back(word);
        std::string token = "Ġ";
        for (const char letter : word) {
            const std::string longer = token + letter;
            if (add(longer)) merges.push_back(Json(token + " " + letter));
            token = longer;
        }
    }
    Json::Array added;
    for (int i = 0; i < 1600; ++i)
        added.push_back(Json::object({{"id", static_cast<int>(vocabulary.size()) + i},
                                      {"content", fmt::format("<|{:.2f}|>", i * 0.02)},
                                      {"special", false}}));
    testData.file = Json::object({{"added_tokens", added},
                                  {"pre_tokenizer", Json::object({{"type", "ByteLevel"}})},
                                  {"decoder", Json::object({{"type", "ByteLevel"}})},
                                  {"model", Json::object({{"vocab", vocabulary}, {"merges", merges}})}})
                        .write({.pretty = true});
    return testData;
}

std::string megabyte(const std::vector<std::string>& words, bool timed) {
    std::mt19937 random(2);
    std::string text;
    for (int count = 1; text.size() < 1 << 20; ++count) {
        text += ' ' + words[random() % words.size()];
        if (count % 12 == 0) text += '.';
        if (timed && count % 10 == 0) text += fmt::format("<|{:.2f}|>", random() % 1600 * 0.02);
    }
    return text;
}

/// Returns the seconds of the fastest of three runs: other load on the machine only ever adds time.
double fastestSeconds(const std::function<void()>& run) {
    double best = 1e9;
    for (int i = 0; i < 3; ++i) {
        const auto start = std::chrono::steady_clock::now();
        run();
        best =
            std::min(best, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    }
    return best;
}

void measureTokenizers() {
    using tensyl::Config;
    const TestData testData = makeTestData();
    const Config settings = Config::dictionary({{"tokenizer_class", "WhisperTokenizer"}});
    const auto load = [&] {
        const Json json = Json::parse(testData.file);
        return tensyl::PreTrainedTokenizer(settings, Config::convertToBinaryDistinctKeys(json));
    };
    const double loading = fastestSeconds([&] { load(); });
    report("load.share", loading / 0.5);
    report("load.multiple", loading / fastestSeconds([&] { Json::parse(testData.file); }));

    const auto tokenizer = load();
    const std::string text = megabyte(testData.words, false), timed = megabyte(testData.words, true);
    const platform::Regex word(" ?\\S+");
    const double splitting = fastestSeconds([&] { word.all(text); });
    report("encode.multiple", fastestSeconds([&] { tokenizer.encode(text); }) / splitting);
    report("encode.timed.multiple", fastestSeconds([&] { tokenizer.encode(timed); }) / splitting);
    const auto ids = tokenizer.encode(text);
    if (tokenizer.decode(ids) != text) throw std::runtime_error("the text came back changed");
    report("decode.multiple", fastestSeconds([&] { tokenizer.decode(ids); }) / splitting);
}

const BenchmarkGroup group("tokenizers", measureTokenizers);

} // namespace
