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

/// The program of a compiled model folder, read but not yet planned.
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
/// As programs write it: "fp16".
std::string_view nameOf(ElementType type);
std::optional<ElementType> elementNamed(std::string_view name);
bool isSigned(ElementType type); ///< of integers
bool isReal(ElementType type);

struct ValueType {
    static constexpr std::int64_t unknown = -1; ///< a dimension known only at run time

    ElementType element = ElementType::fp32;
    Shape shape; ///< empty for a single number
    bool isState = false;
    bool isReadInPlace = false; ///< of an input: in half precision, where the caller holds it
};

class EightBitMatrix;

/// The bytes of a constant: in memory, or in a weight file until somebody needs them. Safe to use from any
/// thread.
class ConstantData {
public:
    using Read = std::function<std::shared_ptr<const std::byte>()>;
    explicit ConstantData(std::shared_ptr<const std::byte> memory) : kept_(std::move(memory)) {}
    explicit ConstantData(Read read) : read_(std::move(read)) {}

    /// Its own for ever, while another object may come to lie where this one did.
    const std::uint64_t number = nextNumber();

    /// Valid as long as somebody holds the result. Throws `MLModelError` when the file doesn't have them any
    /// more.
    std::shared_ptr<const std::byte> get() const;
    /// Reads them now, if they aren't in memory, and holds them from now on: nobody needs the file again.
    void keep() const;

private:
    static std::uint64_t nextNumber();
    std::shared_ptr<const std::byte> getLocked() const;

    mutable std::mutex mutex_;
    mutable Read read_;
    mutable std::shared_ptr<const std::byte> kept_;
    mutable std::weak_ptr<const std::byte> lent_;
};

/// A constant as it is stored: little-endian, row-major, elements under a byte packed from the lowest bit up.
/// Nothing is converted before somebody needs it.
struct Constant {
    ElementType element = ElementType::fp32;
    Shape shape;
    std::shared_ptr<const ConstantData> data;        ///< the same object for the same place of a weight file
    std::size_t byteCount = 0;                       ///< checked to hold every element of `shape`
    std::shared_ptr<const EightBitMatrix> eightBits; ///< instead of data: weights as products read them
    std::vector<std::string> texts;                  ///< instead of data for strings
};

/// Anything that has a name in a function. Operations refer to values by their place in `Function::values`.
struct Value {
    std::string name;
    ValueType type;
    std::shared_ptr<const Constant> constant; ///< set for a `const` and for a literal among arguments
};
using ValueIndex = std::size_t;

struct Operation;

struct Block {
    std::vector<ValueIndex> parameters;
    std::vector<Operation> operations; ///< in the order of the text; none is a `const`
    std::vector<ValueIndex> results;
};

struct Function {
    std::string name;
    std::vector<Value> values;
    Block body; ///< its parameters are the inputs and states in order, its results the outputs
    /// For inputs whose shape may vary: the default shape with the ranges or the enumerated shapes.
    std::map<std::string, MLMultiArrayConstraint> flexibleInputs;
    /// Of the block of an operation: the values around the operation that the last parameters stand for.
    std::vector<ValueIndex> outside;
};

struct Operation {
    struct Argument {
        std::string name;
        std::vector<ValueIndex> values; ///< several for a tuple
    };

    std::string type; ///< "conv", "matmul", ...
    std::string name;
    int edition = 0; ///< of the operations' rules: 17 in a function "main<ios17>"
    std::vector<Argument> arguments;
    std::vector<ValueIndex> results;
    std::map<std::string, Function> blocks; ///< those of `cond` and `while_loop`, by argument name
};

struct Program {
    std::vector<Function> functions; ///< in the order of the text, at least one
    /// What metadata.json says of each function, by its name.
    std::map<std::string, MLModelDescription> descriptions;
    std::string defaultFunction;
};

/// Reads and checks the texts of model.mil and metadata.json, with the folder that holds the weight files:
/// every name is defined before its use, every constant lies inside its file. An empty metadata.json leaves
/// it to the program to describe itself. Throws `MLModelError`. The texts and files are untrusted.
Program readProgram(std::string_view text, std::string_view metadata, const std::filesystem::path& folder);

} // namespace platform::network
