#pragma once

#include "Platform/Json/Json.h"
#include "Platform/System/Path.h"

#include <map>
#include <optional>
#include <string>
#include <vector>

namespace vantor {

/// How the networks of the audio language model's decoder fit together: its "config.json".
struct LFM3AudioPackConfig {
    struct Rope {
        double theta = 0;
        int pairs = 0; ///< that rotate
        bool operator==(const Rope&) const = default;
    };
    struct Embedding {
        std::string file;       ///< carried; the table has a fixed place
        std::vector<int> shape; ///< rows, values of a row
        bool operator==(const Embedding&) const = default;
    };
    struct Function {
        std::string name;
        int q = 0;                                     ///< rows a call
        std::optional<int> span;                       ///< slots of the cache that it reaches
        std::string role;                              ///< "decode" and "prefill" are used
        std::optional<std::vector<std::string>> calls; ///< the function of each stage; this one by default
        bool operator==(const Function&) const = default;
    };
    struct Stage {
        std::string package;
        std::vector<Function> functions;
        bool operator==(const Stage&) const = default;
    };
    struct Prefill {
        std::vector<int> buckets; ///< rows a call
        bool padFirst = false;    ///< an empty cache begins with a call that is padded
        bool operator==(const Prefill&) const = default;
    };
    struct TopK {
        int k = 0, chunks = 0, chunkSize = 0;
        bool operator==(const TopK&) const = default;
    };
    struct Head {
        std::string package;
        bool operator==(const Head&) const = default;
    };

    int hiddenSize = 0, vocabSize = 0, headDim = 0;
    int cacheLen = 0;                 ///< slots
    int fifoLen = 0;                  ///< earlier slots that layers with a sliding window are given
    int slidingWindow = 0;            ///< slots that they see
    std::map<std::string, Rope> rope; ///< "full" and "sliding"
    Embedding embedding;
    std::vector<Stage> stages;
    Prefill prefill;
    std::optional<TopK> topk;
    Head head;
    bool operator==(const LFM3AudioPackConfig&) const = default;

    /// Throws LFM3AudioError for a file that is missing or describes another kind of decoder, JsonError and
    /// FileError.
    static LFM3AudioPackConfig load(const platform::Path& file);
    static LFM3AudioPackConfig fromJson(const platform::Json& json);
    platform::Json json() const;

    /// A way through all stages for so many rows.
    struct CallPlan {
        int q = 0, span = 0;
        std::vector<std::string> calls; ///< the function of each stage
        bool operator==(const CallPlan&) const = default;
    };
    std::vector<CallPlan> callPlans() const;
};

} // namespace vantor
