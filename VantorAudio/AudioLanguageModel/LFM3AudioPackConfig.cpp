#include "VantorAudio/AudioLanguageModel/LFM3AudioPackConfig.h"

#include "Platform/System/Files.h"
#include "VantorAudio/AudioLanguageModel/LFM3AudioConfig.h"
#include "VantorAudio/AudioLanguageModel/LFM3AudioError.h"

#include <algorithm>

namespace vantor {

using platform::Json;
using platform::JsonRecord;

LFM3AudioPackConfig LFM3AudioPackConfig::load(const platform::Path& file) {
    const auto text = platform::files::readIfPresent(file);
    if (!text) throw LFM3AudioError::modelNotFound(file.filename().string());
    LFM3AudioPackConfig config = fromJson(Json::parse(*text));
    if (config.hiddenSize != LFM3AudioConfig::hiddenSize || !config.rope.contains("full") ||
        !config.rope.contains("sliding") || config.stages.empty())
        throw LFM3AudioError::invalidModel("unexpected backbone pack config");
    return config;
}

LFM3AudioPackConfig LFM3AudioPackConfig::fromJson(const Json& json) {
    const JsonRecord record(json);
    LFM3AudioPackConfig config;
    config.hiddenSize = record.required<int>("hidden_size");
    config.vocabSize = record.required<int>("vocab_size");
    config.headDim = record.required<int>("head_dim");
    config.cacheLen = record.required<int>("cache_len");
    config.fifoLen = record.required<int>("fifo_len");
    config.slidingWindow = record.required<int>("sliding_window");
    const JsonRecord ropes = record.record("rope");
    for (const auto& entry : *json.find("rope")->object()) {
        const std::string& name = entry.first;
        const JsonRecord rope = ropes.record(name); // knows its place in the file, for error messages
        config.rope[name] = {rope.required<double>("theta"), rope.required<int>("pairs")};
    }
    const JsonRecord embedding = record.record("embedding");
    config.embedding = {embedding.required<std::string>("file"),
                        embedding.required<std::vector<int>>("shape")};
    for (const JsonRecord& given : record.records("stages")) {
        Stage stage{given.required<std::string>("package"), {}};
        for (const JsonRecord& function : given.records("functions"))
            stage.functions.push_back({.name = function.required<std::string>("name"),
                                       .q = function.required<int>("q"),       // rows per call
                                       .span = function.optional<int>("span"), // usable slots of the cache
                                       .role = function.required<std::string>("role"),
                                       .calls = function.optional<std::vector<std::string>>("calls")});
        config.stages.push_back(std::move(stage));
    }
    const JsonRecord prefill = record.record("prefill");
    config.prefill = {prefill.required<std::vector<int>>("buckets"), prefill.required<bool>("pad_first")};
    if (const auto given = record.optional<Json>("topk")) {
        const JsonRecord topk(*given, "topk");
        config.topk = {topk.required<int>("k"), topk.required<int>("chunks"),
                       topk.required<int>("chunk_size")};
    }
    config.head.package = record.record("head").required<std::string>("package");
    return config;
}

Json LFM3AudioPackConfig::json() const {
    Json ropes{Json::Object{}};
    for (const auto& [name, value] : rope)
        ropes.set(name, Json::object({{"theta", value.theta}, {"pairs", value.pairs}}));
    Json::Array stageList;
    for (const Stage& stage : stages) {
        Json::Array functions;
        for (const Function& function : stage.functions) {
            // "q" is the number of rows that a call reads.
            Json json = Json::object({{"name", function.name}, {"q", function.q}, {"role", function.role}});
            if (function.span) json.set("span", *function.span);
            if (function.calls) json.set("calls", *function.calls);
            functions.push_back(std::move(json));
        }
        stageList.push_back(Json::object({{"package", stage.package}, {"functions", functions}}));
    }
    Json json = Json::object(
        {{"hidden_size", hiddenSize},
         {"vocab_size", vocabSize},
         {"head_dim", headDim},
         {"cache_len", cacheLen},
         {"fifo_len", fifoLen},
         {"sliding_window", slidingWindow},
         {"rope", ropes},
         {"embedding", Json::object({{"file", embedding.file}, {"shape", embedding.shape}})},
         {"stages", stageList},
         {"prefill", Json::object({{"buckets", prefill.buckets}, {"pad_first", prefill.padFirst}})},
         {"head", Json::object({{"package", head.package}})}});
    if (topk)
        json.set("topk",
                 Json::object({{"k", topk->k}, {"chunks", topk->chunks}, {"chunk_size", topk->chunkSize}}));
    return json;
}

std::vector<LFM3AudioPackConfig::CallPlan> LFM3AudioPackConfig::callPlans() const {
    std::vector<CallPlan> plans;
    if (stages.empty()) return plans;
    // Each function of the last stage stands for a group of functions that run together, one for each stage.
    for (const Function& function : stages.back().functions) {
        if (function.role != "decode" && function.role != "prefill") continue;
        CallPlan plan{.q = function.q,                          // rows per call
                      .span = function.span.value_or(cacheLen), // usable slots of the cache
                      .calls = function.calls.value_or(std::vector(stages.size(), function.name))};
        const bool isDuplicate = std::ranges::count(plans, plan.calls, &CallPlan::calls) > 0;
        if (!isDuplicate) plans.push_back(std::move(plan));
    }
    return plans;
}

} // namespace vantor
