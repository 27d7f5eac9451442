#pragma once

#include "Platform/Models/Network/Simplify.h"

#include <filesystem>
#include <map>
#include <memory>
#include <mutex>
#include <string>

namespace platform::network {

/// One compiled folder in memory, for all models of its functions. Safe to use from any thread.
class LoadedFolder {
public:
    /// Reads a folder, or gives the one that some living model was made of.
    /// `eightBitWidth` is that of `MLModelConfiguration`.
    static std::shared_ptr<LoadedFolder> open(const std::filesystem::path& path,
                                              std::int64_t eightBitWidth = 0);
    explicit LoadedFolder(const std::filesystem::path& path, std::int64_t eightBitWidth = 0);

    const Program& program() const { return program_; }
    DerivedConstants& constants() { return constants_; }

    /// The function of that name, ready to be planned. Throws `unsupported` for an operation that the kernels
    /// lack.
    const Function& function(const std::string& name);

private:
    void simplify(Function& function);

    struct Entry {
        Function* function = nullptr;
        bool isReady = false;
    };

    Program program_;
    DerivedConstants constants_;
    std::mutex mutex_; ///< of what follows
    UnpackedWeights unpacked_;
    std::map<std::string, Entry> functions_;
};

} // namespace platform::network
