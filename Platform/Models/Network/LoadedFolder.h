#pragma once

#include "Platform/Models/Network/Simplify.h"

#include <filesystem>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace platform::network {

/// The contents of a model folder, shared by all models that are loaded from it. Thread-safe, except that
/// `function` changes the functions in `program()`.
class LoadedFolder {
public:
    /// Reads a folder, or returns the one that an existing model was loaded from with the same
    /// `minQuantizedMatrixWidth`, the setting in `MLModelConfiguration`.
    static std::shared_ptr<LoadedFolder> open(const std::filesystem::path& path,
                                              std::int64_t minQuantizedMatrixWidth = 0);
    explicit LoadedFolder(const std::filesystem::path& path, std::int64_t minQuantizedMatrixWidth = 0);

    const Program& program() const { return program_; }
    DerivedConstants& constants() { return constants_; }
    /// The names of the program's functions, in its order.
    const std::vector<std::string>& functionNames() const { return functionNames_; }

    /// Returns the function of that name, ready to be planned. Throws `MLModelError`: `missing` if there is
    /// none, `unsupported` if there is no kernel for one of its operations.
    const Function& function(const std::string& name);

private:
    void simplify(Function& function);

    struct Entry {
        Function* function = nullptr;
        bool isReady = false; ///< whether it has been simplified
    };

    Program program_;
    DerivedConstants constants_;
    std::vector<std::string> functionNames_;
    std::mutex mutex_; ///< guards the following members
    UnpackedWeights unpacked_;
    std::map<std::string, Entry> functions_;
};

} // namespace platform::network
