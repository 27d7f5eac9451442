#include "VantorAudio/OptionScoring/QuorviManager.h"

#include "Platform/Models/ArrayConstraint.h"
#include "Platform/Tasks/Cancellation.h"
#include "VantorAudio/ModelHub/ModelHub.h"
#include "VantorAudio/ModelHub/ModelNames.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <map>

namespace vantor {

using platform::MLMultiArray;
using platform::MLMultiArrayDataType;

namespace {

/// The network's inputs have a fixed size. Each of the options to choose from fills one of 32 slots, and the
/// other slots stay empty.
constexpr std::size_t contextBytes = QuorviManager::contextByteLimit,
                      optionBytes = QuorviManager::optionByteLimit, slots = QuorviManager::maximumOptions;
const MLMultiArray::Shape contextShape{1, contextBytes}, optionShape{1, slots, optionBytes},
    slotShape{1, slots};

/// Writes each byte of a text as a number from 1 to 256. Returns false if the text had to be truncated.
bool encodeCompletely(const std::string& text, std::span<std::int32_t> ids) {
    const std::size_t count = std::min(text.size(), ids.size());
    std::transform(text.begin(), text.begin() + std::ptrdiff_t(count), ids.begin(),
                   [](char byte) { return std::int32_t(static_cast<unsigned char>(byte)) + 1; });
    return text.size() <= ids.size();
}

using Features = std::map<std::string, platform::MLFeatureDescription>;
void validate(const Features& features, const std::string& name, const MLMultiArray::Shape& shape,
              MLMultiArrayDataType type) {
    const auto* const constraint = platform::arrayConstraint(features, name);
    if (!constraint || constraint->shape != shape || constraint->dataType != type)
        throw QuorviError::invalidModel("Unexpected shape or type for " + name);
}

/// Returns the model if its inputs and outputs have the expected names, shapes and types. Otherwise throws
/// QuorviError `invalidModel`.
const platform::MLModel& validated(const platform::MLModel& model) {
    const auto& inputs = model.modelDescription().inputDescriptionsByName;
    const std::map<std::string, MLMultiArray::Shape> expected{
        {"context_ids", contextShape}, {"option_ids", optionShape}, {"option_mask", slotShape}};
    const auto nameOf = [](const auto& input) { return input.first; };
    if (!std::ranges::equal(inputs, expected, {}, nameOf, nameOf))
        throw QuorviError::invalidModel("Unexpected input names");
    for (const auto& [name, shape] : expected) validate(inputs, name, shape, MLMultiArrayDataType::int32);
    for (const char* name : {"logits", "probabilities"})
        validate(model.modelDescription().outputDescriptionsByName, name, slotShape,
                 MLMultiArrayDataType::float32);
    return model;
}

std::vector<float> valuesOf(const platform::MLFeatureProvider& output, const std::string& name) {
    const auto array = output.multiArray(name);
    if (!array || array->dataType() != MLMultiArrayDataType::float32 || array->shape() != slotShape)
        throw QuorviError::invalidOutput(name + " must be float32 [1, 32]");
    return array->toFloats();
}

} // namespace

QuorviError QuorviError::invalidOptionCount(std::size_t count) {
    return {Case::invalidOptionCount, fmt::format("QUORVI requires 2–32 options; received {}.", count),
            count};
}
QuorviError QuorviError::emptyOption(std::size_t index) {
    return {Case::emptyOption, fmt::format("QUORVI option {} is empty.", index), index};
}
QuorviError QuorviError::invalidModel(const std::string& detail) {
    return {Case::invalidModel, "Invalid QUORVI model: " + detail};
}
QuorviError QuorviError::invalidOutput(const std::string& detail) {
    return {Case::invalidOutput, "Invalid QUORVI output: " + detail};
}
QuorviError QuorviError::emptyContext() {
    return {Case::emptyContext, "QUORVI requires a nonempty context."};
}

QuorviInput::QuorviInput(const std::string& context, std::span<const std::string> options)
    : contextIds(contextBytes), optionIds(slots * optionBytes), optionMask(slots) {
    if (context.empty()) throw QuorviError::emptyContext();
    if (options.size() < 2 || options.size() > slots) throw QuorviError::invalidOptionCount(options.size());
    contextWasTruncated = !encodeCompletely(context, contextIds);
    for (std::size_t i = 0; i < options.size(); ++i) {
        if (options[i].empty()) throw QuorviError::emptyOption(i);
        const auto ids = std::span(optionIds).subspan(i * optionBytes, optionBytes);
        if (!encodeCompletely(options[i], ids)) truncatedOptionIndices.push_back(i);
        optionMask[i] = 1;
    }
}

QuorviOutput::QuorviOutput(std::span<const float> allLogits, std::span<const float> allProbabilities,
                           std::size_t optionCount) {
    const auto require = [](bool condition, const char* message) {
        if (!condition) throw QuorviError::invalidOutput(message);
    };
    const auto isFinite = [](float value) { return std::isfinite(value); };
    require(optionCount >= 2 && optionCount <= slots && allLogits.size() == slots &&
                allProbabilities.size() == slots,
            "Unexpected output size");
    require(std::ranges::all_of(allLogits, isFinite) && std::ranges::all_of(allProbabilities, isFinite),
            "Model outputs contain a nonfinite value");
    require(std::ranges::all_of(allProbabilities, [](float value) { return value >= 0 && value <= 1; }),
            "Probabilities must be between zero and one");
    require(
        std::ranges::all_of(allProbabilities.subspan(optionCount), [](float value) { return value == 0; }),
        "Padded options received probability mass");

    logits.assign(allLogits.begin(), allLogits.begin() + std::ptrdiff_t(optionCount));
    rawProbabilities.assign(allProbabilities.begin(), allProbabilities.begin() + std::ptrdiff_t(optionCount));
    // Calculate the probabilities again, in double precision: exp(logit), scaled so that their sum is 1.
    // Subtracting the greatest logit first prevents an overflow.
    const auto greatest = double(*std::ranges::max_element(logits));
    double sum = 0;
    for (const float logit : logits) sum += std::exp(double(logit) - greatest);
    for (const float logit : logits) probabilities.push_back(float(std::exp(double(logit) - greatest) / sum));
    selectedIndex = std::size_t(std::ranges::max_element(probabilities) - probabilities.begin());
}

QuorviManager::QuorviManager(platform::MLModel model) : model_(validated(model)) {}

QuorviManager QuorviManager::load(const std::optional<platform::Path>& cacheDirectory,
                                  platform::MLComputeUnits computeUnits,
                                  const ProgressHandler& progressHandler) {
    ModelHub::Request request{.repo = Repo::quorvi, .progressHandler = progressHandler};
    if (cacheDirectory) request.directory = *cacheDirectory;
    const std::string file = ModelNames::Quorvi::modelFile;
    return QuorviManager(ModelHub::loadModels(request, {file}, computeUnits).at(file));
}

QuorviManager QuorviManager::loadLocal(const platform::Path& file, platform::MLComputeUnits computeUnits) {
    const platform::Path ending = platform::files::withoutSlash(file).extension();
    if (ending != ".mlpackage" && ending != ".mlmodelc")
        throw QuorviError::invalidModel("Expected a .mlpackage or .mlmodelc URL");
    return QuorviManager(platform::MLModel(file, {computeUnits}));
}

QuorviResult QuorviManager::score(const std::string& context, const std::vector<std::string>& options) const {
    platform::checkCancellation();
    QuorviInput input(context, options);
    const auto answer = model_.prediction(platform::MLDictionaryFeatureProvider(
        {{"context_ids", MLMultiArray::ofInts(contextShape, input.contextIds)},
         {"option_ids", MLMultiArray::ofInts(optionShape, input.optionIds)},
         {"option_mask", MLMultiArray::ofInts(slotShape, input.optionMask)}}));
    const std::vector<float> logits = valuesOf(*answer, "logits");
    QuorviOutput output(logits, valuesOf(*answer, "probabilities"), options.size());
    return {.selectedIndex = output.selectedIndex,
            .selectedOption = options[output.selectedIndex],
            .probabilities = std::move(output.probabilities),       // calculated from the logits
            .rawProbabilities = std::move(output.rawProbabilities), // as the network returned them
            .logits = std::move(output.logits),
            .contextWasTruncated = input.contextWasTruncated,
            .truncatedOptionIndices = std::move(input.truncatedOptionIndices)};
}

} // namespace vantor
