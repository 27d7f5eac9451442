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

/// Every file of a model with its size and time. Models with the same files share what was loaded. A model
/// that has been downloaded again counts as another one.
using Identity = std::map<std::filesystem::path, std::pair<std::uintmax_t, std::filesystem::file_time_type>>;

Identity identify(const std::filesystem::path& location) {
    namespace fs = std::filesystem;
    Identity files;
    const auto add = [&](const fs::directory_entry& entry) {
        if (entry.is_regular_file()) files[entry.path()] = {entry.file_size(), entry.last_write_time()};
    };
    const auto addFolder = [&](const fs::path& folder) {
        for (const auto& entry : fs::recursive_directory_iterator(folder)) add(entry);
    };
    const fs::path target = fs::canonical(location);
    if (fs::is_regular_file(target)) {
        // The model file of a package: ignore unrelated files beside it. Several packages may link to the
        // same model file, but each has its own weights beside the link.
        const fs::path package = fs::canonical(fs::absolute(location).parent_path());
        add(fs::directory_entry(package / location.filename()));
        if (fs::is_directory(package / "weights")) addFolder(package / "weights");
    } else {
        addFolder(target);
    }
    return files;
}

/// Throws if the runtime lacks an operation. `isInner` is set for the blocks of conditions and loops.
void checkOperations(const Body& body, bool isInner = false) {
    for (const Operation& operation : body.operations) {
        if (isStateOperation(operation) && isInner)
            throw MLModelError(Reason::unsupported,
                               "The model uses a state within a condition or a loop (\"" + operation.name +
                                   "\"), which this runtime doesn't support.");
        // Internal operations don't check all of their arguments, so a model must not contain them.
        const bool isInternal = operation.type.starts_with('_');
        if (!isStateOperation(operation) && (isInternal || !kernels().contains(operation.type)))
            throw MLModelError(Reason::unsupported, "The model uses an unsupported operation: \"" +
                                                        operation.type + "\" (\"" + operation.name + "\").");
        for (const auto& [name, block] : operation.blocks) checkOperations(block.body, /*isInner=*/true);
    }
}

} // namespace

std::shared_ptr<LoadedFolder> LoadedFolder::open(const std::filesystem::path& path,
                                                 std::int64_t minQuantizedMatrixWidth) {
    // The setting is a part of the key, because it decides how weights are stored.
    struct Key {
        Identity files;
        std::int64_t minQuantizedMatrixWidth;
        auto operator<=>(const Key&) const = default;
    };
    static std::mutex mutex;
    static std::map<Key, std::weak_ptr<LoadedFolder>> openFolders;

    Key key{{}, minQuantizedMatrixWidth};
    try {
        key.files = identify(path);
    } catch (const std::filesystem::filesystem_error&) {
        return std::make_shared<LoadedFolder>(path, minQuantizedMatrixWidth); // reports the error in detail
    }
    {
        const std::lock_guard lock(mutex);
        std::erase_if(openFolders, [](const auto& entry) { return entry.second.expired(); });
        if (const auto found = openFolders.find(key); found != openFolders.end())
            if (auto folder = found->second.lock()) return folder;
    }
    auto folder = std::make_shared<LoadedFolder>(path, minQuantizedMatrixWidth);
    const std::lock_guard lock(mutex);
    std::weak_ptr<LoadedFolder>& shared = openFolders[std::move(key)];
    if (auto other = shared.lock()) return other; // loaded by another thread meanwhile
    shared = folder;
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
    foldConstants(function, constants_, unpackedWeights_);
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
    Entry& entry = found->second;
    if (!entry.isSimplified) {
        // Work on a copy, so that a failure leaves nothing half done for the next attempt.
        Function ready = *entry.function;
        checkOperations(ready.body);
        simplify(ready);
        // Half precision costs some accuracy, so only models that already use 8-bit weights get it.
        if (std::ranges::any_of(
                ready.values, [](const Value& value) { return value.constant && value.constant->eightBits; }))
            storeReusableResultsInHalfPrecision(ready);
        markInputsReadInPlace(ready);
        loadConstants(ready);
        *entry.function = std::move(ready);
        entry.isSimplified = true;
    }
    return *entry.function;
}

} // namespace platform::network
