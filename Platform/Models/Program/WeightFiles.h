#pragma once

#include "Platform/Models/Program/Program.h"
#include "Platform/System/Path.h"

#include <cstdint>
#include <map>
#include <memory>
#include <string>

namespace platform {
class FileError;
}

namespace platform::network {

/// Returns the number of elements. Throws `MLModelError` for an impossible shape: a negative dimension, or
/// more elements than memory can hold.
std::int64_t checkedCount(const Shape& shape);
/// Returns the size in bytes of `count` packed elements.
std::size_t packedBytes(ElementType element, std::int64_t count);

/// Throws the `MLModelError` for a file that can't be read. Its reason is `missing` only if the file doesn't
/// exist. It is `unsupported` for a lack of memory, handles or permissions, which isn't the model's fault.
[[noreturn]] void throwUnreadable(const FileError& error);

/// Returns the path of the weight file that a program calls "@model_path/weights/weight.bin". Throws
/// `MLModelError` if it is outside the folder.
Path weightPath(const Path& folder, const std::string& name);

/// Finds the large constants of a program in the weight files beside it, which are opened on first use. The
/// files are untrusted: inconsistent contents throw `MLModelError`. Not thread-safe, but the constants are;
/// they read their bytes when needed.
class WeightFiles {
public:
    explicit WeightFiles(Path folder) : folder_(std::move(folder)) {}

    /// Returns the constant at `offset`. `name` is that of the file in the program:
    /// "@model_path/weights/weight.bin".
    Constant find(const std::string& name, std::uint64_t offset, ElementType element, const Shape& shape);

private:
    class OpenFile;
    Path folder_;
    std::map<std::string, std::shared_ptr<OpenFile>, std::less<>> files_;
};

} // namespace platform::network
