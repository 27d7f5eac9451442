#pragma once

#include "Platform/Json/Json.h"
#include "Platform/System/Path.h"

#include <map>
#include <optional>
#include <string>
#include <vector>

namespace vantor {

/// Describes how the networks of the audio language model's decoder fit together, as stated in its
/// "config.json". The decoder reads rows, and remembers each in a slot of its cache. It consists of stages,
/// which run one after the other.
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
    /// A stage's network for a certain number of rows per call.
    struct Function {
        std::string name;
        int q = 0;                                     ///< rows per call
        std::optional<int> span;                       ///< number of cache slots it can use; by default, all
        std::string role;                              ///< "decode" or "prefill"; others aren't used
        std::optional<std::vector<std::string>> calls; ///< function to run in each stage; by default `name`
        bool operator==(const Function&) const = default;
    };
    /// A part of the decoder, with its model package.
    struct Stage {
        std::string package;
        std::vector<Function> functions;
        bool operator==(const Stage&) const = default;
    };
    /// How to divide a prompt into calls.
    struct Prefill {
        std::vector<int> buckets; ///< possible numbers of rows per call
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

    int hiddenSize = 0, vocabSize = 0, headDim = 0; ///< values per row, tokens, values per attention head
    int cacheLen = 0;                               ///< slots in the cache, one per row
    int fifoLen = 0;                                ///< earlier slots that layers with a sliding window get
    int slidingWindow = 0;                          ///< how many slots a row sees in these layers
    std::map<std::string, Rope> rope;               ///< "full" and "sliding"
    Embedding embedding;
    std::vector<Stage> stages;
    Prefill prefill;
    std::optional<TopK> topk;
    Head head;
    bool operator==(const LFM3AudioPackConfig&) const = default;

    /// Throws LFM3AudioError if the file is missing or of the wrong kind, JsonError and FileError.
    static LFM3AudioPackConfig load(const platform::Path& file);
    /// Convert from and to the content of "config.json".
    static LFM3AudioPackConfig fromJson(const platform::Json& json);
    platform::Json json() const;

    /// The functions to call, stage by stage, to read `q` rows. They can use the first `span` slots of the
    /// cache.
    struct CallPlan {
        int q = 0, span = 0;
        std::vector<std::string> calls; ///< the function of each stage
        bool operator==(const CallPlan&) const = default;
    };
    /// Returns the possible plans, without duplicates.
    std::vector<CallPlan> callPlans() const;
};

} // namespace vantor
