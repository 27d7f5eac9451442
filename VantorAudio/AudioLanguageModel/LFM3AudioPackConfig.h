#pragma once

#include "Platform/Json/Json.h"
#include "Platform/System/Path.h"

#include <map>
#include <optional>
#include <string>
#include <vector>

namespace vantor {

/// The audio language model's decoder is a pack of several networks. Its "config.json" describes how they fit
/// together. The decoder reads rows, each of which stands for a token or 80 ms of audio, and remembers each
/// row in a slot of its cache. It consists of stages, which run one after the other.
struct LFM3AudioPackConfig {
    /// Settings of a rotary position embedding, see LFM3AudioRope.
    struct Rope {
        double theta = 0;
        int pairs = 0; ///< number of pairs that rotate
        bool operator==(const Rope&) const = default;
    };
    /// The table with a row for each token.
    struct Embedding {
        std::string file;       ///< not used: the table has a fixed path
        std::vector<int> shape; ///< number of rows, and values per row
        bool operator==(const Embedding&) const = default;
    };
    /// One of the networks of a stage (Core ML calls it a function). It reads a fixed number of rows at once.
    struct Function {
        std::string name;
        int q = 0;               ///< how many rows it reads at once ("queries")
        std::optional<int> span; ///< number of cache slots it can use; by default, all
        std::string role;        ///< "decode" or "prefill"; others aren't used
        /// Only used in the last stage: the names of the functions that run together, one for each stage.
        /// Without this list, a function of the last stage runs with those of the same name.
        std::optional<std::vector<std::string>> calls;
        bool operator==(const Function&) const = default;
    };
    /// A part of the decoder, with its model package.
    struct Stage {
        std::string package;
        std::vector<Function> functions;
        bool operator==(const Stage&) const = default;
    };
    /// How to divide a prompt into calls of the decoder. A prompt has a row for each token or 80 ms of audio.
    struct Prefill {
        std::vector<int> buckets; ///< the possible numbers of rows per call
        bool padFirst = false;    ///< adds padding rows to the first call, see LFM3AudioPrefill
        bool operator==(const Prefill&) const = default;
    };
    /// The head scores all tokens of the vocabulary. It returns the `k` best ones of each of the `chunks`
    /// parts of the vocabulary, which have `chunkSize` tokens each.
    struct TopK {
        int k = 0, chunks = 0, chunkSize = 0;
        bool operator==(const TopK&) const = default;
    };
    /// The network that scores the tokens.
    struct Head {
        std::string package;
        bool operator==(const Head&) const = default;
    };

    int hiddenSize = 0; ///< numbers per row; a row stands for a token or 80 ms of audio
    int vocabSize = 0;  ///< number of tokens
    int headDim = 0;    ///< values per attention head
    int cacheLen = 0;   ///< how many rows the decoder can remember
    /// Some layers of the decoder take only the latest rows into account: `slidingWindow` rows, including the
    /// current one. For this, each call also gives them the last `fifoLen` rows of earlier calls.
    int fifoLen = 0;
    int slidingWindow = 0;
    std::map<std::string, Rope> rope; ///< "sliding" for layers with a sliding window, "full" for all others
    Embedding embedding;
    std::vector<Stage> stages;
    Prefill prefill;
    std::optional<TopK> topk;
    Head head;
    bool operator==(const LFM3AudioPackConfig&) const = default;

    /// Throws JsonError, FileError and, if the file is missing or of the wrong kind, LFM3AudioError.
    static LFM3AudioPackConfig load(const platform::Path& file);
    /// Converts from the content of "config.json"; json() converts back.
    static LFM3AudioPackConfig fromJson(const platform::Json& json);
    platform::Json json() const;

    /// Which function (see Function) to run in each stage, so that the decoder reads `q` rows at once.
    struct CallPlan {
        int q = 0;                      ///< rows per call
        int span = 0;                   ///< how many slots of the cache the functions can use
        std::vector<std::string> calls; ///< the name of each stage's function
        bool operator==(const CallPlan&) const = default;
    };
    /// Returns the possible plans, without duplicates.
    std::vector<CallPlan> callPlans() const;
};

} // namespace vantor
