#include "VantorAudio/AudioLanguageModel/LFM3AudioCoreMLBackbone.h"

#include "Platform/Tasks/Cancellation.h"
#include "VantorAudio/AudioLanguageModel/LFM3AudioConfig.h"
#include "VantorAudio/AudioLanguageModel/LFM3AudioError.h"

#include <fmt/format.h>

#include <algorithm>
#include <limits>
#include <utility>

namespace vantor {

using LFM3AudioArrays::Arrays;
using LFM3AudioArrays::requireCapacity;
using LFM3AudioArrays::tensor;
using platform::Float16;
using platform::MLModel;
using platform::MLMultiArray;
using platform::MLMultiArrayDataType;

std::string lfm3AudioStageKey(std::size_t stage, const std::string& function) {
    return fmt::format("{}:{}", stage, function);
}

LFM3AudioCoreMLBackbone::LFM3AudioCoreMLBackbone(LFM3AudioPackConfig config,
                                                 LFM3AudioEmbeddingTable embedding,
                                                 const LFM3AudioStageModels& stageModels, MLModel head)
    : config_(std::move(config)), embedding_(std::move(embedding)), head_(std::move(head)) {
    if (!config_.rope.contains("full") || !config_.rope.contains("sliding"))
        throw LFM3AudioError::invalidModel("pack config has no RoPE tables");
    if (config_.headDim < 0 || config_.fifoLen < 0 || config_.vocabSize < 1 || config_.hiddenSize < 1 ||
        config_.hiddenSize != embedding_.hidden)
        throw LFM3AudioError::invalidModel("pack config has sizes that don't fit");
    const auto ropeOf = [&](const char* kind) {
        const LFM3AudioPackConfig::Rope& rope = config_.rope.at(kind);
        return LFM3AudioRope(rope.theta, rope.pairs, config_.headDim);
    };
    ropeFull_ = ropeOf("full");
    ropeSliding_ = ropeOf("sliding");
    for (const auto& plan : config_.callPlans()) {
        Function function{plan.q, plan.span};
        bool isDeferred = false;
        for (std::size_t stage = 0; stage < plan.calls.size(); ++stage) {
            const auto model = stageModels.find(lfm3AudioStageKey(stage, plan.calls[stage]));
            if (model == stageModels.end())
                throw LFM3AudioError::modelNotFound(
                    fmt::format("backbone stage {} function {}", stage, plan.calls[stage]));
            function.pending.push_back(model->second);
            isDeferred |= !std::holds_alternative<MLModel>(model->second);
        }
        if (!isDeferred) build(function);
        functions_[plan.q].push_back(std::move(function));
    }
    if (!functions_.contains(1)) throw LFM3AudioError::invalidModel("pack has no decode function");
    for (auto& [q, functions] : functions_)
        std::stable_sort(functions.begin(), functions.end(),
                         [](const Function& a, const Function& b) { return a.span < b.span; });

    headInputs_ = LFM3AudioArrays::zeroInputs(head_.modelDescription());
    tensor(headInputs_, "h"); // throws if this input is missing
    requireCapacity(headInputs_, "h", config_.hiddenSize);
    // The network expects this input, but it is always zero.
    headInputs_.insert_or_assign("rp",
                                 MLMultiArray({1, 1, config_.vocabSize}, MLMultiArrayDataType::float16));
    headOptions_.outputBackings = LFM3AudioArrays::outputBackings(head_.modelDescription());

    states_ = makeStates();
    for (const auto& plan : config_.callPlans())
        if (plan.calls.size() > states_.size())
            throw LFM3AudioError::invalidModel("a function has more stages than the decode function");
}

/// Loads the function's models if necessary, and creates the arrays for their inputs and outputs.
void LFM3AudioCoreMLBackbone::build(Function& function) const {
    if (function.pending.empty()) return;
    std::vector<MLModel> models;
    for (const LFM3AudioStageModel& source : function.pending) {
        const auto* const loaded = std::get_if<MLModel>(&source);
        models.push_back(loaded ? *loaded : std::get<std::function<MLModel()>>(source)());
    }
    Arrays shared;
    for (const MLModel& model : models) shared.merge(LFM3AudioArrays::zeroInputs(model.modelDescription()));
    requireSizes(function, shared);
    std::vector<Stage> stages;
    for (const MLModel& model : models) {
        Arrays inputs;
        for (const auto& [name, feature] : model.modelDescription().inputDescriptionsByName)
            if (const auto array = shared.find(name); array != shared.end()) inputs.insert(*array);
        platform::MLPredictionOptions options{LFM3AudioArrays::outputBackings(model.modelDescription())};
        requireCapacity(options.outputBackings, "h", std::int64_t(function.q) * config_.hiddenSize);
        stages.push_back({model, LFM3AudioInputs(inputs), std::move(options)});
    }
    function.stages = std::move(stages);
    function.shared = std::move(shared);
    function.pending.clear();
}

/// Checks that the arrays have room for everything that a call writes.
void LFM3AudioCoreMLBackbone::requireSizes(const Function& function, const Arrays& shared) const {
    const std::int64_t q = function.q;
    requireCapacity(shared, "x", q * config_.hiddenSize);
    for (const char* name : {"cos_g", "sin_g", "cos_s", "sin_s"})
        requireCapacity(shared, name, q * config_.headDim);
    requireCapacity(shared, "mask_s", q * (config_.fifoLen + q));
    requireCapacity(shared, "onehot", function.span - q + 1);
    requireCapacity(shared, "write_pos", 1, MLMultiArrayDataType::int32);
    if (const auto mask = shared.find("mask_g"); mask != shared.end()) {
        if (mask->second.shape().size() != 4)
            throw LFM3AudioError::invalidModel("tensor mask_g doesn't have 4 dimensions");
        requireCapacity(shared, "mask_g", q * mask->second.shape()[3]);
    }
}

/// Creates an empty cache: a state for each stage. All functions of a stage can use it, so the one for single
/// rows creates it.
std::vector<platform::MLState> LFM3AudioCoreMLBackbone::makeStates() {
    Function& decode = functions_.at(1).front();
    build(decode);
    std::vector<platform::MLState> states;
    for (const Stage& stage : decode.stages) states.push_back(stage.model.makeState());
    return states;
}

void LFM3AudioCoreMLBackbone::reset() {
    const platform::OperationGate::Turn turn(gate_);
    states_ = makeStates();
    slot_ = nPad_ = 0;
}

void LFM3AudioCoreMLBackbone::prepare(int rows) {
    const platform::OperationGate::Turn turn(gate_);
    if (const auto found = functions_.find(rows); found != functions_.end())
        for (Function& function : found->second) build(function);
}

/// Returns the function for `q` rows per call. If there are several, returns the one with the fewest cache
/// slots that are enough, because it is the fastest.
LFM3AudioCoreMLBackbone::Function& LFM3AudioCoreMLBackbone::functionFor(int q) {
    const std::int64_t needed = std::int64_t(q) + slot_;
    const auto found = functions_.find(q);
    if (found == functions_.end()) throw LFM3AudioError::contextFull(needed, 0);
    for (Function& function : found->second)
        if (function.span >= needed) {
            build(function);
            return function;
        }
    throw LFM3AudioError::contextFull(needed, found->second.back().span);
}

/// Writes the positions of the rows, and which cache slots they can see, into the stages' inputs. Names that
/// end in "_g" belong to layers that see all slots, and "_s" to layers with a sliding window.
void LFM3AudioCoreMLBackbone::writePositions(const LFM3AudioChunk& chunk, const Arrays& shared) const {
    const auto valuesOf = [&](const char* name) {
        const auto found = shared.find(name);
        return found == shared.end() ? nullptr : found->second.data<Float16>();
    };
    const auto writeRope = [&](const LFM3AudioRope& rope, const char* cosName, const char* sinName) {
        Float16 *const cosines = valuesOf(cosName), *const sines = valuesOf(sinName);
        if (cosines && sines) rope.write(chunk.slotStart - nPad_, chunk.q, cosines, sines);
    };
    writeRope(ropeFull_, "cos_g", "sin_g");
    writeRope(ropeSliding_, "cos_s", "sin_s");
    // This mask covers the cache from its first slot on, without a limit for the window.
    if (Float16* const mask = valuesOf("mask_g"))
        LFM3AudioPrefill::writeMask(chunk, nPad_, 0, int(shared.at("mask_g").shape()[3]),
                                    std::numeric_limits<int>::max(), mask);
    if (Float16* const mask = valuesOf("mask_s"))
        LFM3AudioPrefill::writeMask(chunk, nPad_, chunk.slotStart - config_.fifoLen,
                                    config_.fifoLen + chunk.q, config_.slidingWindow, mask);
    if (const auto position = shared.find("write_pos"); position != shared.end())
        *position->second.data<std::int32_t>() = chunk.slotStart;
    // Marks the first slot that the call writes with a 1.
    if (Float16* const slots = valuesOf("onehot")) {
        std::fill_n(slots, shared.at("onehot").count(), Float16(0));
        slots[chunk.slotStart] = 1;
    }
}

/// Passes the rows that `fill` writes through all stages, and returns the output of the last one.
const MLMultiArray& LFM3AudioCoreMLBackbone::call(const LFM3AudioChunk& chunk,
                                                  const std::function<void(Float16*)>& fill) {
    platform::checkCancellation();
    Function& function = functionFor(chunk.q);
    if (function.stages.empty()) throw LFM3AudioError::invalidModel("function has no stages");
    if (chunk.slotStart == 0) nPad_ = chunk.nPad;
    // The padding rows come first, and are zero. `fill` writes the others after them.
    Float16* const x = tensor(function.shared, "x").data<Float16>();
    fill(std::fill_n(x, std::int64_t(chunk.nPad) * config_.hiddenSize, Float16(0)));
    writePositions(chunk, function.shared);

    const MLMultiArray* hidden = nullptr;
    for (std::size_t i = 0; i < function.stages.size(); ++i) {
        Stage& stage = function.stages[i];
        if (hidden) stage.inputs.set("x", *hidden);
        stage.model.prediction(stage.inputs, states_[i], stage.options);
        hidden = &tensor(stage.options.outputBackings, "h");
    }
    slot_ = chunk.slotStart + chunk.q;
    return *hidden;
}

LFM3AudioFeedResult LFM3AudioCoreMLBackbone::feed(const LFM3AudioRows& rows, const LFM3AudioWant& want) {
    const platform::OperationGate::Turn turn(gate_);
    const std::int64_t count = rows.count(config_.hiddenSize);
    if (count <= 0) throw LFM3AudioError::processingFailed("empty feed");
    const auto chunks =
        LFM3AudioPrefill::plan(int(count), config_.prefill.buckets, config_.prefill.padFirst, slot_);
    if (chunks.empty()) throw LFM3AudioError::processingFailed("no backbone call");
    std::int64_t next = 0, audioRow = 0;
    const Float16* last = nullptr;
    for (const LFM3AudioChunk& chunk : chunks) {
        const std::int64_t real = chunk.q - chunk.nPad; // rows without padding
        const MLMultiArray& hidden =
            call(chunk, [&](Float16* into) { rows.write(next, real, into, embedding_, audioRow); });
        // The output has a row for each row of the input. Only the last one predicts what comes next.
        last = hidden.data<Float16>() + std::int64_t(chunk.q - 1) * config_.hiddenSize;
        next += real;
    }
    if (const auto* const token = std::get_if<lfm3AudioWant::Token>(&want))
        return {greedy(last, token->suppress), {}};
    return {-1, {last, last + config_.hiddenSize}};
}

/// Returns the most likely token that isn't in `suppress`. The head returns the best tokens of each part of
/// the vocabulary, with their numbers within that part.
std::int32_t LFM3AudioCoreMLBackbone::greedy(const Float16* row, std::span<const std::int32_t> suppress) {
    std::copy_n(row, config_.hiddenSize, headInputs_.at("h").data<Float16>());
    head_.prediction(LFM3AudioInputs(headInputs_), headOptions_);
    const MLMultiArray &scores = tensor(headOptions_.outputBackings, "topk_v"),
                       &indices = tensor(headOptions_.outputBackings, "topk_i");
    // With 3 dimensions, the second one stands for the parts of the vocabulary. Otherwise, there is only one
    // part.
    const std::int64_t chunks = scores.shape().size() == 3 ? scores.shape()[1] : 1;
    if (chunks < 1 || indices.count() != scores.count())
        throw LFM3AudioError::invalidModel("head outputs don't fit each other");
    const std::int64_t perChunk = scores.count() / chunks,
                       chunkSize = config_.topk ? config_.topk->chunkSize : config_.vocabSize;
    const auto* const score = scores.data<Float16>();
    const auto* const index = indices.data<std::int32_t>();
    float best = -std::numeric_limits<float>::infinity();
    std::int64_t bestToken = -1; // no token yet
    for (std::int64_t i = 0; i < scores.count(); ++i) {
        if (!(float(score[i]) > best)) continue;
        const std::int64_t id = i / perChunk * chunkSize + index[i];
        if (LFM3AudioConfig::contains(suppress, std::int32_t(id))) continue;
        best = float(score[i]);
        bestToken = id;
    }
    if (!std::in_range<std::int32_t>(bestToken) || bestToken < 0)
        throw LFM3AudioError::processingFailed("head returned no candidate");
    return std::int32_t(bestToken);
}

} // namespace vantor
