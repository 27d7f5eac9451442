#pragma once

#include "Platform/Models/MLModel.h"
#include "Platform/System/Error.h"
#include "Platform/System/Path.h"
#include "VantorAudio/ModelHub/DownloadProgress.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace vantor {

class QuorviError : public platform::Error {
public:
    enum class Case { invalidOptionCount, emptyOption, invalidModel, invalidOutput, emptyContext };

    static QuorviError invalidOptionCount(std::size_t count);
    static QuorviError emptyOption(std::size_t index);
    static QuorviError invalidModel(const std::string& detail);
    static QuorviError invalidOutput(const std::string& detail);
    static QuorviError emptyContext();

    Case kind;
    std::size_t number; ///< the count or the index, where the case has one

private:
    QuorviError(Case kind, const std::string& text, std::size_t number = 0)
        : Error(text), kind(kind), number(number) {}
};

/// The texts as the network reads them: one number a byte, 0 for none.
struct QuorviInput {
    /// Throws QuorviError for no context, an empty option, or less than 2 or more than 32 of them.
    QuorviInput(const std::string& context, std::span<const std::string> options);

    std::vector<std::int32_t> contextIds, optionIds, optionMask;
    bool contextWasTruncated = false;
    std::vector<std::size_t> truncatedOptionIndices;
};

/// What the network says of the options.
struct QuorviOutput {
    /// Throws QuorviError `invalidOutput` for values that can't be right.
    QuorviOutput(std::span<const float> logits, std::span<const float> rawProbabilities,
                 std::size_t optionCount);

    std::size_t selectedIndex = 0;
    std::vector<float> logits, probabilities, rawProbabilities;
};

struct QuorviResult {
    std::size_t selectedIndex = 0;
    std::string selectedOption;
    std::vector<float> probabilities;    ///< one an option, like the next two
    std::vector<float> rawProbabilities; ///< the network's own
    std::vector<float> logits;
    bool contextWasTruncated = false;
    std::vector<std::size_t> truncatedOptionIndices;
};

/// Picks the option that fits a text best.
///
///     QuorviManager::load().score("Turn it down a little", {"quieter", "louder"}).selectedOption;
///
/// Any thread. Throws QuorviError, MLModelError and CancellationError.
class QuorviManager {
public:
    static constexpr std::size_t contextByteLimit = 224, optionByteLimit = 96, maximumOptions = 32;

    /// Throws QuorviError `invalidModel` for another kind of network.
    explicit QuorviManager(platform::MLModel model);
    /// Fetches the model if need be. `cacheDirectory` is the models root, by default the toolkit's own.
    /// Throws as ModelHub does, too.
    static QuorviManager load(const std::optional<platform::Path>& cacheDirectory = {},
                              platform::MLComputeUnits computeUnits = platform::MLComputeUnits::all,
                              const ProgressHandler& progressHandler = {});
    /// A model of the caller's: a ".mlpackage" or a ".mlmodelc".
    static QuorviManager loadLocal(const platform::Path& file,
                                   platform::MLComputeUnits computeUnits = platform::MLComputeUnits::all);

    /// What is longer than the limits is cut off, and the result says so.
    QuorviResult score(const std::string& context, const std::vector<std::string>& options) const;

private:
    const platform::MLModel model_;
};

} // namespace vantor
