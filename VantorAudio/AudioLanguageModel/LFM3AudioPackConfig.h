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
        int pairs = 0; ///< number of pairs that rotate
        bool operator==(const Rope&) const = default;
    };
    struct Embedding {
        std::string file;       ///< not used: the table has a fixed path
        std::vector<int> shape; ///< rows, values per row
        bool operator==(const Embedding&) const = default;
    };
    struct Function {
        std::string name;
        int q = 0;                                     ///< rows per call
        std::optional<int> span;                       ///< cache slots that it covers
        std::string role;                              ///< "decode" and "prefill" are used
        std::optional<std::vector<std::string>> calls; ///< the function of each stage; by default, this one
        bool operator==(const Function&) const = default;
    };
    struct Stage {
        std::string package;
        std::vector<Function> functions;
        bool operator==(const Stage&) const = default;
    };
    struct Prefill {
        std::vector<int> buckets; ///< rows per call
        bool padFirst = false;    ///< pads the first call if the cache is empty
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
    int fifoLen = 0;                  ///< earlier slots passed to layers with a sliding window
    int slidingWindow = 0;            ///< slots that those layers see
    std::map<std::string, Rope> rope; ///< "full" and "sliding"
    Embedding embedding;
    std::vector<Stage> stages;
    Prefill prefill;
    std::optional<TopK> topk;
    Head head;
    bool operator==(const LFM3AudioPackConfig&) const = default;

    /// Throws LFM3AudioError if the file is missing or of the wrong kind, JsonError and FileError.
    static LFM3AudioPackConfig load(const platform::Path& file);
    static LFM3AudioPackConfig fromJson(const platform::Json& json);
    platform::Json json() const;

    /// The functions to call, stage by stage, for `q` rows.
    struct CallPlan {
        int q = 0, span = 0;
        std::vector<std::string> calls; ///< the function of each stage
        bool operator==(const CallPlan&) const = default;
    };
    std::vector<CallPlan> callPlans() const;
};

} // namespace vantor
