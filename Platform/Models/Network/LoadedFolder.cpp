#include "Platform/Models/Network/LoadedFolder.h"

#include "Platform/Models/MLModelError.h"
#include "Platform/Models/Network/Fusion.h"
#include "Platform/Models/Network/InputsInPlace.h"
#include "Platform/Models/Network/Plan.h"
#include "Platform/Models/Network/ProgramReader.h"
#include "Platform/Models/Network/Reuse.h"

#include <algorithm>
#include <utility>

namespace platform::network {
namespace {

using Reason = MLModelError::Reason;

/// Every file of a model with its size and time. They tell whether two models can share what was loaded. A
/// model that has been downloaded again counts as another one.
using Identity = std::map<std::filesystem::path, std::pair<std::uintmax_t, std::filesystem::file_time_type>>;

Identity identify(const std::filesystem::path& location) {
    namespace fs = std::filesystem;
    Identity files;
    const auto add = [&](const fs::directory_entry& entry) {
        if (entry.is_regular_file()) files[entry.path()] = {entry.file_size(), entry.last_write_time()};
    };
    fs::path folder = fs::canonical(location);
    if (fs::is_regular_file(folder)) {
        // The model file of a package: ignore unrelated files beside it. It may be a link to a file that
        // several packages share, each with its own weights.
        const fs::path package = fs::canonical(fs::absolute(location).parent_path());
        add(fs::directory_entry(package / location.filename()));
        folder = package / "weights";
        if (!fs::is_directory(folder)) return files;
    }
    for (const auto& entry : fs::recursive_directory_iterator(folder)) add(entry);
    return files;
}

/// Throws if the runtime lacks an operation. `isInner` is set for the blocks of conditions and loops.
void checkOperations(const Block& block, bool isInner = false) {
    for (const Operation& operation : block.operations) {
        if (isStateOperation(operation) && isInner)
            throw MLModelError(Reason::unsupported,
                               "The model uses a state within a condition or a loop (\"" + operation.name +
                                   "\"), which this runtime doesn't support.");
        // Internal operations don't check all of their arguments, so a model must not contain them.
        const bool isInternal = operation.type.starts_with('_');
        if (!isStateOperation(operation) && (isInternal || !kernels().contains(operation.type)))
            throw MLModelError(Reason::unsupported,
                               "The model uses an operation that this runtime lacks: \"" + operation.type +
                                   "\" (\"" + operation.name + "\").");
        for (const auto& [name, inner] : operation.blocks) checkOperations(inner.body, true);
    }
}

} // namespace

std::shared_ptr<LoadedFolder> LoadedFolder::open(const std::filesystem::path& path,
                                                 std::int64_t minQuantizedMatrixWidth) {
    static std::mutex mutex;
    static std::map<std::pair<Identity, std::int64_t>, std::weak_ptr<LoadedFolder>> openFolders;

    std::pair<Identity, std::int64_t> identity{{}, minQuantizedMatrixWidth};
    try {
        identity.first = identify(path);
    } catch (const std::filesystem::filesystem_error&) {
        return std::make_shared<LoadedFolder>(path, minQuantizedMatrixWidth); // reports the error in detail
    }
    {
        const std::lock_guard lock(mutex);
        std::erase_if(openFolders, [](const auto& entry) { return entry.second.expired(); });
        if (const auto found = openFolders.find(identity); found != openFolders.end())
            if (auto folder = found->second.lock()) return folder;
    }
    auto folder = std::make_shared<LoadedFolder>(path, minQuantizedMatrixWidth);
    const std::lock_guard lock(mutex);
    auto& known = openFolders[std::move(identity)];
    if (auto other = known.lock()) return other; // loaded by another thread meanwhile
    known = folder;
    return folder;
}

LoadedFolder::LoadedFolder(const std::filesystem::path& path, std::int64_t minQuantizedMatrixWidth)
    : program_(readProgram(path)), constants_(minQuantizedMatrixWidth) {
    for (Function& function : program_.functions) {
        functionNames_.push_back(function.name);
        functions_[function.name].function = &function;
    }
}

void LoadedFolder::simplify(Function& function) {
    foldConstants(function, constants_, unpacked_);
    fuseOperations(function);
    for (Operation& operation : function.body.operations)
        for (auto& [name, block] : operation.blocks) {
            propagateConstants(block, function);
            simplify(block);
        }
}

const Function& LoadedFolder::function(const std::string& name) {
    const auto found = functions_.find(name);
    if (found == functions_.end())
        throw MLModelError(Reason::missing, "The model has no function \"" + name + "\".");
    const std::lock_guard lock(mutex_);
    if (!found->second.isReady) {
        // Work on a copy, so that a failure leaves nothing half done for the next attempt.
        Function ready = *found->second.function;
        checkOperations(ready.body);
        simplify(ready);
        // Without 8-bit weights, a model keeps all its results in single precision.
        if (std::ranges::any_of(
                ready.values, [](const Value& value) { return value.constant && value.constant->eightBits; }))
            storeReusableResultsInHalfPrecision(ready);
        readInputsInPlace(ready);
        loadConstants(ready);
        *found->second.function = std::move(ready);
        found->second.isReady = true;
    }
    return *found->second.function;
}

} // namespace platform::network
