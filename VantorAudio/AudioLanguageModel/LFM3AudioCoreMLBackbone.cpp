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

std::string lfm3AudioStageKey(std::size_t stage, const std::string& network) {
    return fmt::format("{}:{}", stage, network);
}

LFM3AudioCoreMLBackbone::LFM3AudioCoreMLBackbone(LFM3AudioPackConfig config,
                                                 LFM3AudioEmbeddingTable embedding,
                                                 const LFM3AudioStageModels& stageModels, MLModel head)
    : config_(std::move(config)), embedding_(std::move(embedding)), head_(std::move(head)) {
    if (!config_.rope.contains("full") || !config_.rope.contains("sliding"))
        throw LFM3AudioError::invalidModel("pack config has no RoPE tables");
    if (config_.headDim < 0 || config_.fifoLen < 0 || config_.vocabSize < 1 || config_.hiddenSize < 1 ||
        config_.hiddenSize != embedding_.hidden)
        throw LFM3AudioError::invalidModel("pack config has invalid sizes");
    const auto ropeOf = [&](const char* kind) {
        const LFM3AudioPackConfig::Rope& rope = config_.rope.at(kind);
        return LFM3AudioRope(rope.theta, rope.pairs, config_.headDim);
    };
    ropeFull_ = ropeOf("full");
    ropeSliding_ = ropeOf("sliding");
    std::size_t maxStages = 0;
    // Each plan becomes a variant of the decoder, which reads `rows` tokens of text or audio at once.
    for (const auto& [rows, usableCacheSlots, functions] : config_.callPlans()) {
        Variant variant{.rows = rows, .usableCacheSlots = usableCacheSlots};
        bool areModelsLoaded = true;
        for (std::size_t stage = 0; stage < functions.size(); ++stage) {
            const auto model = stageModels.find(lfm3AudioStageKey(stage, functions[stage]));
            if (model == stageModels.end())
                throw LFM3AudioError::modelNotFound(
                    fmt::format("backbone stage {} function {}", stage, functions[stage]));
            variant.pending.push_back(model->second);
            if (!std::holds_alternative<MLModel>(model->second)) areModelsLoaded = false;
        }
        if (areModelsLoaded) load(variant); // creates its arrays; other variants wait for their first use
        variants_[rows].push_back(std::move(variant));
        maxStages = std::max(maxStages, functions.size());
    }
    // Answers need a variant that reads 1 row at a time: each token is read before the next one is predicted.
    if (!variants_.contains(1)) throw LFM3AudioError::invalidModel("pack has no decode function");
    for (auto& [rows, variants] : variants_)
        std::ranges::stable_sort(variants, {}, &Variant::usableCacheSlots);

    headInputs_ = LFM3AudioArrays::zeroInputs(head_.modelDescription());
    tensor(headInputs_, "h"); // throws if this input is missing
    requireCapacity(headInputs_, "h", config_.hiddenSize);
    // The network also expects a value for each token of the vocabulary, but these are always zero.
    headInputs_.insert_or_assign("rp",
                                 MLMultiArray({1, 1, config_.vocabSize}, MLMultiArrayDataType::float16));
    headOptions_.outputBackings = LFM3AudioArrays::outputBackings(head_.modelDescription());

    states_ = makeStates(); // one for each stage of the "decode function", the variant for single rows
    if (maxStages > states_.size())
        throw LFM3AudioError::invalidModel("a function has more stages than the decode function");
}

/// Loads the variant's networks if necessary, and creates the arrays for their inputs and outputs.
void LFM3AudioCoreMLBackbone::load(Variant& variant) const {
    if (variant.pending.empty()) return;
    std::vector<MLModel> models;
    for (const LFM3AudioStageModel& stage : variant.pending) {
        if (const auto* const loadStage = std::get_if<std::function<MLModel()>>(&stage))
            models.push_back((*loadStage)());
        else
            models.push_back(std::get<MLModel>(stage)); // already loaded
    }
    Arrays inputs;
    for (const MLModel& model : models) inputs.merge(LFM3AudioArrays::zeroInputs(model.modelDescription()));
    requireSizes(variant, inputs);
    std::vector<Stage> stages;
    for (const MLModel& model : models) {
        Arrays stageInputs;
        for (const auto& [name, feature] : model.modelDescription().inputDescriptionsByName)
            if (const auto array = inputs.find(name); array != inputs.end()) stageInputs.insert(*array);
        platform::MLPredictionOptions options{LFM3AudioArrays::outputBackings(model.modelDescription())};
        // The output "h" has a row for each row that the stage reads.
        requireCapacity(options.outputBackings, "h", std::int64_t(variant.rows) * config_.hiddenSize);
        stages.push_back({model, LFM3AudioInputs(stageInputs), std::move(options)});
    }
    variant.stages = std::move(stages);
    variant.inputs = std::move(inputs);
    variant.pending.clear();
}

/// Checks that the arrays have room for everything that a call writes. Names that end in "_g" belong to
/// layers that see all slots of the cache (global), and "_s" to layers with a sliding window.
void LFM3AudioCoreMLBackbone::requireSizes(const Variant& variant, const Arrays& inputs) const {
    const std::int64_t rows = variant.rows;
    requireCapacity(inputs, "x", rows * config_.hiddenSize);
    for (const char* name : {"cos_g", "sin_g", "cos_s", "sin_s"})
        requireCapacity(inputs, name, rows * config_.headDim);
    requireCapacity(inputs, "mask_s", rows * (config_.fifoLen + rows));
    // Marks the slot of the call's first row. The other rows need the slots after it.
    requireCapacity(inputs, "onehot", variant.usableCacheSlots - (rows - 1));
    requireCapacity(inputs, "write_pos", 1, MLMultiArrayDataType::int32);
    if (const auto mask = inputs.find("mask_g"); mask != inputs.end()) {
        if (mask->second.shape().size() != 4)
            throw LFM3AudioError::invalidModel("tensor mask_g doesn't have 4 dimensions");
        requireCapacity(inputs, "mask_g", rows * mask->second.shape()[3]);
    }
}

/// Creates an empty cache: a state for each stage, which all variants share. Takes the states from the
/// variant for single rows, because this variant always exists.
std::vector<platform::MLState> LFM3AudioCoreMLBackbone::makeStates() {
    Variant& forSingleRows = variants_.at(1).front();
    load(forSingleRows);
    std::vector<platform::MLState> states;
    for (const Stage& stage : forSingleRows.stages) states.push_back(stage.model.makeState());
    return states;
}

void LFM3AudioCoreMLBackbone::reset() {
    const platform::OperationGate::Turn turn(gate_);
    states_ = makeStates();
    slot_ = paddingSlots_ = 0;
}

void LFM3AudioCoreMLBackbone::prepare(int rows) {
    const platform::OperationGate::Turn turn(gate_);
    if (const auto found = variants_.find(rows); found != variants_.end())
        for (Variant& variant : found->second) load(variant);
}

/// Returns the decoder's variant for this number of rows per call. If there are several, returns the one that
/// can use just enough cache slots, because it is the fastest.
LFM3AudioCoreMLBackbone::Variant& LFM3AudioCoreMLBackbone::variantFor(int rows) {
    const std::int64_t neededSlots = std::int64_t(slot_) + rows;
    const auto found = variants_.find(rows);
    // A missing variant has no error of its own. It is reported like a variant without any slots.
    if (found == variants_.end()) throw LFM3AudioError::contextFull(neededSlots, /*available=*/0);
    for (Variant& variant : found->second) // the one with the fewest slots comes first
        if (variant.usableCacheSlots >= neededSlots) {
            load(variant);
            return variant;
        }
    throw LFM3AudioError::contextFull(neededSlots, found->second.back().usableCacheSlots);
}

/// Writes the positions of the call's rows, and which cache slots they can see, into the stages' inputs.
/// Names that end in "_g" belong to layers that see all slots, and "_s" to layers with a sliding window.
void LFM3AudioCoreMLBackbone::writePositions(const LFM3AudioChunk& chunk, const Arrays& inputs) const {
    const int firstSlot = chunk.slotStart, rows = chunk.q;
    const int firstPosition = firstSlot - paddingSlots_; // the first row after the padding has the position 0
    const auto valuesOf = [&](const char* name) {
        const auto found = inputs.find(name);
        return found == inputs.end() ? nullptr : found->second.data<Float16>();
    };
    const auto writeRope = [&](const LFM3AudioRope& rope, const char* cosName, const char* sinName) {
        Float16 *const cosines = valuesOf(cosName), *const sines = valuesOf(sinName);
        if (cosines && sines) rope.write(firstPosition, rows, cosines, sines);
    };
    writeRope(ropeFull_, "cos_g", "sin_g");
    writeRope(ropeSliding_, "cos_s", "sin_s");
    // This mask covers the cache from its first slot on, without a limit for the window.
    if (Float16* const mask = valuesOf("mask_g"))
        LFM3AudioPrefill::writeMask(chunk, paddingSlots_, /*firstMaskSlot=*/0,
                                    int(inputs.at("mask_g").shape()[3]), std::numeric_limits<int>::max(),
                                    mask);
    // This mask covers the new rows' slots and the `fifoLen` slots before them.
    if (Float16* const mask = valuesOf("mask_s"))
        LFM3AudioPrefill::writeMask(chunk, paddingSlots_, firstSlot - config_.fifoLen, config_.fifoLen + rows,
                                    config_.slidingWindow, mask);
    if (const auto position = inputs.find("write_pos"); position != inputs.end())
        *position->second.data<std::int32_t>() = firstSlot;
    // Marks the first slot that the call writes with a 1.
    if (Float16* const slots = valuesOf("onehot")) {
        std::fill_n(slots, inputs.at("onehot").count(), Float16(0));
        slots[firstSlot] = 1;
    }
}

/// Passes the rows that `writeRows` writes through all stages, and returns the output of the last one.
const MLMultiArray& LFM3AudioCoreMLBackbone::call(const LFM3AudioChunk& chunk,
                                                  const std::function<void(Float16*)>& writeRows) {
    platform::checkCancellation();
    const auto [firstSlot, rows, paddingRows] = chunk;
    Variant& variant = variantFor(rows);
    if (variant.stages.empty()) throw LFM3AudioError::invalidModel("function has no stages");
    if (firstSlot == 0) paddingSlots_ = paddingRows; // only the first call can have padding
    // The padding rows come first, and are zero.
    Float16* const x = tensor(variant.inputs, "x").data<Float16>();
    Float16* const afterPadding = std::fill_n(x, std::int64_t(paddingRows) * config_.hiddenSize, Float16(0));
    writeRows(afterPadding);
    writePositions(chunk, variant.inputs);

    const MLMultiArray* hidden = nullptr; // the previous stage's output
    for (std::size_t i = 0; i < variant.stages.size(); ++i) {
        Stage& stage = variant.stages[i];
        if (hidden) stage.inputs.set("x", *hidden);
        stage.model.prediction(stage.inputs, states_[i], stage.options);
        hidden = &tensor(stage.options.outputBackings, "h");
    }
    slot_ = firstSlot + rows;
    return *hidden;
}

LFM3AudioFeedResult LFM3AudioCoreMLBackbone::feed(const LFM3AudioRows& rows, const LFM3AudioWant& want) {
    const platform::OperationGate::Turn turn(gate_);
    const std::int64_t count = rows.count(config_.hiddenSize);
    if (count <= 0) throw LFM3AudioError::processingFailed("empty feed");
    const auto chunks =
        LFM3AudioPrefill::plan(int(count), config_.prefill.buckets, config_.prefill.padFirst, slot_);
    if (chunks.empty()) throw LFM3AudioError::processingFailed("no backbone call");
    std::int64_t nextRow = 0, nextAudioRow = 0; // `write` increases the latter
    const Float16* lastOutputRow = nullptr;
    for (const LFM3AudioChunk& chunk : chunks) {
        const auto [firstSlot, rowsInCall, paddingRows] = chunk;
        const std::int64_t newRows = rowsInCall - paddingRows;
        const MLMultiArray& output =
            call(chunk, [&](Float16* into) { rows.write(nextRow, newRows, into, embedding_, nextAudioRow); });
        // The output has a row per input row, padding first. Only the last one predicts what comes next.
        lastOutputRow = output.data<Float16>() + std::int64_t(rowsInCall - 1) * config_.hiddenSize;
        nextRow += newRows;
    }
    if (const auto* const nextToken = std::get_if<lfm3AudioWant::NextToken>(&want))
        return {.token = mostLikelyToken(lastOutputRow, nextToken->suppress)};
    return {.hiddenRow = {lastOutputRow, lastOutputRow + config_.hiddenSize}};
}

/// Returns the token that most likely follows this row of the last stage's output, except those in
/// `suppress`. The head returns the best tokens of each part of the vocabulary, and numbers them per part.
std::int32_t LFM3AudioCoreMLBackbone::mostLikelyToken(const Float16* outputRow,
                                                      std::span<const std::int32_t> suppress) {
    std::copy_n(outputRow, config_.hiddenSize, headInputs_.at("h").data<Float16>());
    head_.prediction(LFM3AudioInputs(headInputs_), headOptions_);
    const MLMultiArray &scores = tensor(headOptions_.outputBackings, "topk_v"),
                       &indices = tensor(headOptions_.outputBackings, "topk_i");
    // Only arrays with 3 dimensions divide the vocabulary. Their second dimension is for its parts.
    const std::int64_t parts = scores.shape().size() == 3 ? scores.shape()[1] : 1;
    if (parts < 1 || indices.count() != scores.count())
        throw LFM3AudioError::invalidModel("head outputs have incompatible shapes");
    const std::int64_t scoresPerPart = scores.count() / parts,
                       tokensPerPart = config_.topk ? config_.topk->chunkSize : config_.vocabSize;
    const auto* const score = scores.data<Float16>();
    const auto* const index = indices.data<std::int32_t>();
    float best = -std::numeric_limits<float>::infinity();
    std::int64_t bestToken = -1; // no token yet
    for (std::int64_t i = 0; i < scores.count(); ++i) {
        if (!(float(score[i]) > best)) continue; // also skips NaN
        const std::int64_t part = i / scoresPerPart, id = part * tokensPerPart + index[i];
        if (LFM3AudioConfig::contains(suppress, std::int32_t(id))) continue;
        best = float(score[i]);
        bestToken = id;
    }
    if (!std::in_range<std::int32_t>(bestToken) || bestToken < 0)
        throw LFM3AudioError::processingFailed("head returned no candidate");
    return std::int32_t(bestToken);
}

} // namespace vantor
