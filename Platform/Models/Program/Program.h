#pragma once

#include "Platform/Models/MLModelDescription.h"

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

/// The program of a model, as it is read from its files: functions, which consist of operations on values.
namespace platform::network {

using Shape = std::vector<std::int64_t>;

enum class ElementType {
    fp16,
    fp32,
    fp64,
    bf16,
    int4,
    int8,
    int16,
    int32,
    int64,
    uint1,
    uint2,
    uint3,
    uint4,
    uint6,
    uint8,
    uint16,
    uint32,
    uint64,
    boolean,
    string
};

/// Bits of one element in memory and in the weight file; 8 for a boolean, 0 for a string.
int bitsOf(ElementType type);
/// The type's name in model.mil, such as "fp16".
std::string_view nameOf(ElementType type);
std::optional<ElementType> elementNamed(std::string_view name);
bool isSignedInteger(ElementType type);
bool isReal(ElementType type);

struct ValueType {
    static constexpr std::int64_t unknown = -1; ///< a dimension known only at run time

    ElementType element = ElementType::fp32;
    Shape shape; ///< empty for a scalar
    bool isState = false;
    /// Whether kernels read this fp16 input directly from the caller's memory. Other fp16 inputs are
    /// converted to single precision first.
    bool isReadAsHalf = false;
};

class EightBitMatrix;

/// The bytes of a constant: in memory, or read from a weight file when needed. Thread-safe.
class ConstantData {
public:
    using Read = std::function<std::shared_ptr<const std::byte>()>;
    explicit ConstantData(std::shared_ptr<const std::byte> memory) : kept_(std::move(memory)) {}
    explicit ConstantData(Read read) : read_(std::move(read)) {}

    /// Identifies the object, for example in keys of caches. Never reused, unlike its address.
    const std::uint64_t uniqueId = nextUniqueNumber();

    /// Returns the bytes. Throws `MLModelError` if they can no longer be read from the file.
    std::shared_ptr<const std::byte> get() const;
    /// Keeps the bytes in memory from now on, after reading them if necessary. The file is no longer needed.
    void keep() const;

private:
    static std::uint64_t nextUniqueNumber();
    std::shared_ptr<const std::byte> getWithMutexHeld() const;

    mutable std::mutex mutex_;
    mutable Read read_; ///< reads the bytes from the file; empty if they are kept
    mutable std::shared_ptr<const std::byte> kept_;
    mutable std::weak_ptr<const std::byte> cached_; ///< what `read_` returned last, while it is in use
};

/// A constant as it is stored: little-endian and row-major, with elements smaller than a byte packed from the
/// lowest bit up. It is converted only when needed.
struct Constant {
    ElementType element = ElementType::fp32;
    Shape shape;
    std::shared_ptr<const ConstantData> data; ///< shared by all constants at the same place of a weight file
    std::size_t byteCount = 0;                ///< the size of `data`, which holds every element of `shape`
    std::shared_ptr<const EightBitMatrix> eightBits; ///< set instead of `data` for weights in 8 bits
    std::vector<std::string> texts;                  ///< the elements, if they are strings
};

/// A parameter, constant or result in a function. Operations refer to it by its index in `Function::values`.
struct Value {
    std::string name;
    ValueType type;
    std::shared_ptr<const Constant> constant; ///< set if the value is a constant
};
using ValueIndex = std::size_t;

struct Operation;

struct Body {
    std::vector<ValueIndex> parameters;
    std::vector<Operation> operations; ///< in the order of model.mil; constants are in `Function::values`
    std::vector<ValueIndex> results;
};

/// A function of the program, or a block of an operation, such as the body of a loop.
struct Function {
    std::string name;
    std::vector<Value> values;
    Body body; ///< its parameters are the inputs and states in order, its results are the outputs
    /// The inputs whose shape may vary, each with its default shape and the shapes that it may have.
    std::map<std::string, MLMultiArrayConstraint> flexibleInputs;
    /// Only for a block: the values, except constants, that it uses from the surrounding function. Its last
    /// parameters stand for them, in the same order.
    std::vector<ValueIndex> capturedValues;

    /// Adds a constant without a name and returns its index in `values`.
    ValueIndex addConstant(Constant constant);
};

struct Operation {
    struct Argument {
        std::string name;
        std::vector<ValueIndex> values; ///< several for a tuple
    };

    std::string type; ///< "conv", "matmul", ...
    std::string name;
    int opsetVersion = 0; ///< version of the operation set: 17 in a function "main<ios17>"
    std::vector<Argument> arguments;
    std::vector<ValueIndex> results;
    std::map<std::string, Function> blocks; ///< the branches of a `cond` or the parts of a `while_loop`
};

struct Program {
    std::vector<Function> functions; ///< in the order of model.mil, at least one
    /// The description of each function, by its name: from metadata.json, completed from the program.
    std::map<std::string, MLModelDescription> descriptions;
    std::string defaultFunction;
};

/// Reads the texts of model.mil and metadata.json. Checks that every name is defined before its use and every
/// constant is inside its file. `folder` holds the weight files. If `metadata` is empty, inputs and outputs
/// are described by the program alone. Throws `MLModelError`. The texts and files are untrusted.
Program readProgram(std::string_view text, std::string_view metadata, const std::filesystem::path& folder);

} // namespace platform::network
