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

/// Throws the `MLModelError` for a file that can't be read. Its reason is `missing` if the file doesn't exist
/// and `damaged` if a folder is a file or the other way round. In all other cases, such as a lack of
/// permissions, a fresh copy of the model wouldn't help, so the reason is `unsupported`.
[[noreturn]] void throwUnreadable(const FileError& error);

/// Returns the path of a weight file. `name` is its name in model.mil, such as
/// "@model_path/weights/weight.bin". Throws `MLModelError` if it is outside the folder.
Path weightPath(const Path& folder, const std::string& name);

/// Finds the large constants of a program in the weight files beside it, which are opened on first use. The
/// files are untrusted: inconsistent contents throw `MLModelError`. Only one thread at a time may look for
/// constants. The constants read their bytes when needed, from any thread.
class WeightFiles {
public:
    explicit WeightFiles(Path folder) : folder_(std::move(folder)) {}

    /// Returns the constant at `offset`. `name` is the file's name in model.mil:
    /// "@model_path/weights/weight.bin".
    Constant find(const std::string& name, std::uint64_t offset, ElementType element, const Shape& shape);

private:
    class OpenFile;
    Path folder_;
    std::map<std::string, std::shared_ptr<OpenFile>, std::less<>> files_;
};

} // namespace platform::network
