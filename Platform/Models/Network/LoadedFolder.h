#pragma once

#include "Platform/Models/Network/Simplify.h"

#include <filesystem>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace platform::network {

/// The contents of a model folder, shared by all models that are loaded from it. Thread-safe, but don't read
/// the functions in `program()`: the method `function` simplifies them in place.
class LoadedFolder {
public:
    /// Reads a folder. If an existing model was loaded from the same files and with the same setting, returns
    /// what that model uses. The setting is `MLModelConfiguration::minQuantizedMatrixWidth`.
    static std::shared_ptr<LoadedFolder> open(const std::filesystem::path& path,
                                              std::int64_t minQuantizedMatrixWidth = 0);
    explicit LoadedFolder(const std::filesystem::path& path, std::int64_t minQuantizedMatrixWidth = 0);

    const Program& program() const { return program_; }
    DerivedConstants& constants() { return constants_; }
    /// The names of the program's functions, in its order.
    const std::vector<std::string>& functionNames() const { return functionNames_; }

    /// Returns the function of that name, simplified and ready for `Plan::make`. Throws `MLModelError`:
    /// `missing` if there is none, `unsupported` if there is no kernel for one of its operations.
    const Function& function(const std::string& name);

private:
    void simplify(Function& function);

    struct Entry {
        Function* function = nullptr;
        bool isSimplified = false;
    };

    Program program_;
    DerivedConstants constants_;
    std::vector<std::string> functionNames_;
    std::mutex mutex_; ///< guards the following members
    UnpackedWeights unpackedWeights_;
    std::map<std::string, Entry> functions_;
};

} // namespace platform::network
