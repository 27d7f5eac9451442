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
    std::size_t number; ///< number of options or index of the empty one; otherwise 0

private:
    QuorviError(Case kind, const std::string& text, std::size_t number = 0)
        : Error(text), kind(kind), number(number) {}
};

/// A text (the context) and the options to choose from, as numbers for the network. Each byte becomes a
/// number from 1 to 256, and 0 is padding. `optionMask` has a 1 for each option, then zeros.
struct QuorviInput {
    /// Throws QuorviError if the context or an option is empty, or if there aren't 2 to 32 options.
    QuorviInput(const std::string& context, std::span<const std::string> options);

    std::vector<std::int32_t> contextIds, optionIds, optionMask;
    bool contextWasTruncated = false;
    std::vector<std::size_t> truncatedOptionIndices;
};

/// The network's scores for the options. The network always returns 32 of them, and those for missing options
/// are left out. Logits are unscaled scores. `rawProbabilities` are the network's own. `probabilities` are
/// calculated again from the logits, which gives more exact results.
struct QuorviOutput {
    /// Throws QuorviError `invalidOutput` for impossible values, such as a probability above 1.
    QuorviOutput(std::span<const float> logits, std::span<const float> rawProbabilities,
                 std::size_t optionCount);

    std::size_t selectedIndex = 0;
    std::vector<float> logits, probabilities, rawProbabilities;
};

struct QuorviResult {
    std::size_t selectedIndex = 0;
    std::string selectedOption;
    // One value per option:
    std::vector<float> probabilities;
    std::vector<float> rawProbabilities; ///< as calculated by the network, which is less exact
    std::vector<float> logits;           ///< unscaled scores, from which `probabilities` are calculated
    bool contextWasTruncated = false;
    std::vector<std::size_t> truncatedOptionIndices;
};

/// Picks the option that fits a text best.
///
///     QuorviManager::load().score("Turn it down a little", {"quieter", "louder"}).selectedOption;
///
/// Thread-safe. Throws QuorviError, MLModelError and CancellationError.
class QuorviManager {
public:
    static constexpr std::size_t contextByteLimit = 224, optionByteLimit = 96, maximumOptions = 32;

    /// Throws QuorviError `invalidModel` for another kind of network.
    explicit QuorviManager(platform::MLModel model);
    /// Downloads the model if necessary. `cacheDirectory` is the models root, by default the toolkit's own.
    /// Also throws like ModelHub.
    static QuorviManager load(const std::optional<platform::Path>& cacheDirectory = {},
                              platform::MLComputeUnits computeUnits = platform::MLComputeUnits::all,
                              const ProgressHandler& progressHandler = {});
    /// Loads the caller's own model, a ".mlpackage" or a ".mlmodelc".
    static QuorviManager loadLocal(const platform::Path& file,
                                   platform::MLComputeUnits computeUnits = platform::MLComputeUnits::all);

    /// Truncates texts that exceed the limits, and says so in the result.
    QuorviResult score(const std::string& context, const std::vector<std::string>& options) const;

private:
    const platform::MLModel model_;
};

} // namespace vantor
