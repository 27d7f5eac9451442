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

/// Number of elements; nothing sensible (a negative dimension, more than memory can hold) throws
/// `MLModelError`.
std::int64_t checkedCount(const Shape& shape);
/// Bytes that so many elements take when packed.
std::size_t packedBytes(ElementType element, std::int64_t count);

/// Only a file that isn't there is missing: for lack of memory, handles or rights its model is not to blame.
[[noreturn]] void throwUnreadable(const FileError& error);

/// Where the weight file lies that a program calls "@model_path/weights/weight.bin". Throws `MLModelError`
/// for a place outside the folder.
Path weightPath(const Path& folder, const std::string& name);

/// The files of large constants beside a program, opened when first asked for. They are untrusted: whatever
/// contradicts itself throws `MLModelError`. One thread at a time; the constants found are free of that, and
/// read what they hold when it is needed.
class WeightFiles {
public:
    explicit WeightFiles(Path folder) : folder_(std::move(folder)) {}

    /// `name` as the program writes it: "@model_path/weights/weight.bin".
    Constant find(const std::string& name, std::uint64_t offset, ElementType element, const Shape& shape);

private:
    class OpenFile;
    Path folder_;
    std::map<std::string, std::shared_ptr<OpenFile>, std::less<>> files_;
};

} // namespace platform::network
