#include "Platform/Models/Package/ProgramWriter.h"

#include "Platform/Models/Float16.h"
#include "Platform/Models/Program/Program.h"
#include "Platform/Models/Program/WeightFiles.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cmath>
#include <cstring>
#include <fmt/format.h>
#include <iterator>
#include <map>
#include <string_view>
#include <utility>
#include <vector>

namespace platform::network {
namespace {

using Reason = MLModelError::Reason;

// The numbers of the fields in each kind of message.
using Field = std::uint32_t;
constexpr Field programFunctions = 2;
constexpr Field functionParameters = 1, functionOperationSet = 2, functionBodies = 3;
constexpr Field blockParameters = 1, blockResults = 2, blockOperations = 3;
constexpr Field operationType = 1, operationArguments = 2, operationResults = 3, operationBlocks = 4,
                operationAttributes = 5;
constexpr Field argumentBindings = 1, bindingName = 1, bindingConstant = 2;
constexpr Field typedNameText = 1, typedNameType = 2;
constexpr Field entryKey = 1, entryValue = 2; // of a map
constexpr Field typeTensor = 1, typeState = 5, stateContents = 1;
constexpr Field tensorElement = 1, tensorDimensions = 3, dimensionSize = 1;
constexpr Field constantType = 2, constantElements = 3, constantPlace = 5, placeFile = 1, placeOffset = 2;
constexpr Field floatElements = 1, textElements = 4, doubleElements = 6, packedElements = 7;
constexpr Field integerElements[] = {2, 3, 5}; // of different types
constexpr Field listItems = 1;                 // of a message that is just a list
constexpr Field onlyField = 1;                 // of a message that just wraps a single value

// Returns the element type that a number stands for in packages.
ElementType elementFrom(std::int64_t code) {
    using enum ElementType;
    static const std::map<std::int64_t, ElementType> types{
        {1, boolean}, {2, string}, {10, fp16},  {11, fp32},  {12, fp64},  {13, bf16},   {21, int8},
        {22, int16},  {23, int32}, {24, int64}, {25, int4},  {31, uint8}, {32, uint16}, {33, uint32},
        {34, uint64}, {35, uint4}, {36, uint2}, {37, uint1}, {38, uint6}, {39, uint3}};
    const auto found = types.find(code);
    if (found == types.end())
        refusePackage(fmt::format("its element type {} is unknown", code), Reason::unsupported);
    return found->second;
}

struct TensorType {
    ElementType element;
    Shape shape;

    explicit TensorType(const Message& message) : element(elementFrom(message.number(tensorElement))) {
        for (const Message& dimension : message.messages(tensorDimensions))
            shape.push_back(dimension.has(dimensionSize) ? dimension.message(dimensionSize).number(onlyField)
                                                         : ValueType::unknown);
    }
};

/// Returns the version of an operation set as model.mil gives it. `opset` is its name in packages, which ends
/// with a number. Up to the eighth set, the version is the number plus 10: "CoreML7" is "ios17". Later
/// versions are years: "CoreML9" is "ios26".
int opsetVersionFrom(std::string_view opset) {
    constexpr std::string_view prefix = "CoreML";
    constexpr int minNumber = 5, maxNumber = 99; // the sets that are accepted, with room for future ones
    int number = 0;
    if (opset.starts_with(prefix))
        std::from_chars(opset.data() + prefix.size(), opset.data() + opset.size(), number);
    if (number < minNumber || number > maxNumber)
        refusePackage("its operation set \"" + std::string(opset) + "\" is unknown", Reason::unsupported);
    return number + (number <= 8 ? 10 : 17);
}

/// Decodes a floating-point number from its stored bits.
double realFrom(ElementType type, std::uint64_t bits) {
    switch (type) {
    case ElementType::fp16:
        return static_cast<double>(std::bit_cast<Float16>(static_cast<std::uint16_t>(bits)));
    case ElementType::bf16:
        return std::bit_cast<float>(static_cast<std::uint32_t>(bits << 16));
    case ElementType::fp64:
        return std::bit_cast<double>(bits);
    default:
        return std::bit_cast<float>(static_cast<std::uint32_t>(bits));
    }
}

/// Returns the bits of element i in a list of elements with `bits` bits each. Elements smaller than a byte
/// are packed from the lowest bit up.
std::uint64_t storedBits(std::string_view bytes, std::size_t i, std::size_t bits) {
    std::uint64_t element = 0;
    if (bits >= 8) {
        std::memcpy(&element, bytes.data() + i * bits / 8, bits / 8);
        return element;
    }
    for (std::size_t bit = 0; bit < bits; ++bit) {
        const std::size_t place = i * bits + bit;
        const bool isSet = (bytes[place / 8] >> (place % 8) & 1) != 0;
        element |= std::uint64_t{isSet} << bit;
    }
    return element;
}

/// Writes the text of a program.
class Writer {
public:
    explicit Writer(const Message& program) {
        text_ = "program(1.3)\n{\n";
        for (const Message& entry : program.messages(programFunctions))
            writeFunction(entry.text(entryKey), entry.message(entryValue));
        text_ += '}';
    }

    WrittenProgram finish() { return {std::move(text_), std::move(weightFileNames_)}; }

private:
    template<typename... Arguments>
    void write(fmt::format_string<Arguments...> format, Arguments&&... arguments) {
        fmt::format_to(std::back_inserter(text_), format, std::forward<Arguments>(arguments)...);
    }

    void writeQuoted(std::string_view text) {
        text_ += '"';
        for (const char c : text) {
            if (c == '"' || c == '\\') text_ += '\\';
            text_ += c;
        }
        text_ += '"';
    }

    /// Writes a name. Refuses the package if the name has characters that mean something else in the text.
    void writeName(std::string_view name) {
        const auto isLetter = [](char c) {
            return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_';
        };
        const auto belongs = [&](char c) { return isLetter(c) || (c >= '0' && c <= '9') || c == '.'; };
        if (name.empty() || !isLetter(name.front()) || !std::ranges::all_of(name, belongs))
            refusePackage(fmt::format("\"{}\" is not a valid name", name));
        text_ += name;
    }

    /// Calls each(i), which writes an item, for every index below `count`. Writes commas in between.
    template<typename Each>
    void writeList(std::size_t count, const Each& each) {
        for (std::size_t i = 0; i < count; ++i) {
            if (i > 0) text_ += ", ";
            each(i);
        }
    }

    // Types and constants.

    void writeTensorType(const TensorType& type) {
        write("tensor<{}, [", nameOf(type.element));
        writeList(type.shape.size(), [&](std::size_t i) {
            if (type.shape[i] == ValueType::unknown)
                text_ += '?';
            else
                write("{}", type.shape[i]);
        });
        text_ += "]>";
    }

    static TensorType tensorTypeFrom(const Message& valueType) {
        if (!valueType.has(typeTensor))
            refusePackage("it uses values other than tensors, which are not supported", Reason::unsupported);
        return TensorType(valueType.message(typeTensor));
    }

    void writeType(const Message& valueType) {
        if (valueType.has(typeState)) {
            text_ += "state<";
            writeTensorType(tensorTypeFrom(valueType.message(typeState).message(stateContents)));
            text_ += '>';
        } else if (const TensorType tensor = tensorTypeFrom(valueType); tensor.shape.empty()) {
            text_ += nameOf(tensor.element);
        } else {
            writeTensorType(tensor);
        }
    }

    /// Writes a number in hexadecimal, which keeps every bit.
    void writeReal(double value) {
        if (std::isfinite(value))
            write("{:a}", value);
        else
            text_ += std::isnan(value) ? "nan" : value > 0 ? "inf" : "-inf";
    }

    /// Writes a boolean, or an integer without the bits that don't belong to its type.
    void writeInteger(ElementType type, std::uint64_t bits) {
        const int unusedBits = 64 - bitsOf(type);
        if (type == ElementType::boolean)
            text_ += bits != 0 ? "true" : "false";
        else if (isSignedInteger(type))
            write("{}", static_cast<std::int64_t>(bits << unusedBits) >> unusedBits);
        else
            write("{}", bits << unusedBits >> unusedBits);
    }

    /// Calls each(i), which writes an element, for every index below `count`. Writes nested brackets around
    /// them: `[[1, 2], [3, 4]]` for the shape 2 × 2.
    template<typename Each>
    void writeElements(const Shape& shape, std::size_t count, const Each& each) {
        if (checkedCount(shape) != static_cast<std::int64_t>(count))
            refusePackage("the number of a constant's elements doesn't match its shape");
        if (count == 0) text_ += "[]";
        // The number of elements within each pair of brackets, innermost first.
        std::vector<std::size_t> blockSizes;
        std::size_t blockSize = 1;
        for (std::size_t i = shape.size(); count > 0 && i-- > 0;) {
            blockSize *= static_cast<std::size_t>(shape[i]);
            blockSizes.push_back(blockSize);
        }
        const auto writeBrackets = [&](std::size_t place, char bracket) {
            for (const std::size_t size : blockSizes)
                if (place % size == 0) text_ += bracket;
        };
        writeList(count, [&](std::size_t i) {
            writeBrackets(i, '[');
            each(i);
            writeBrackets(i + 1, ']');
        });
    }

    /// Writes the elements of a constant that isn't in a weight file.
    void writeInlineElements(const TensorType& type, const Message& tensor) {
        const auto writeReals = [&](const auto& values) {
            writeElements(type.shape, values.size(), [&](std::size_t i) { writeReal(values[i]); });
        };
        const auto writeIntegers = [&](const std::vector<std::int64_t>& values) {
            writeElements(type.shape, values.size(), [&](std::size_t i) {
                writeInteger(type.element, static_cast<std::uint64_t>(values[i]));
            });
        };
        const bool isText = type.element == ElementType::string;
        if (isText != tensor.has(textElements)) refusePackage("a constant's elements don't match its type");
        if (isText) {
            const auto texts = tensor.message(textElements).texts(listItems);
            return writeElements(type.shape, texts.size(), [&](std::size_t i) { writeQuoted(texts[i]); });
        }
        if (isReal(type.element)) {
            if (tensor.has(floatElements)) return writeReals(tensor.message(floatElements).floats(listItems));
            if (tensor.has(doubleElements))
                return writeReals(tensor.message(doubleElements).doubles(listItems));
        } else {
            for (const std::uint32_t field : integerElements)
                if (tensor.has(field)) return writeIntegers(tensor.message(field).numbers(listItems));
        }
        const std::string_view bytes = tensor.message(packedElements).text(onlyField);
        const std::int64_t count = checkedCount(type.shape);
        if (bytes.size() != packedBytes(type.element, count))
            refusePackage("the number of a constant's elements doesn't match its shape");
        writeElements(type.shape, static_cast<std::size_t>(count), [&](std::size_t i) {
            const std::uint64_t bits = storedBits(bytes, i, static_cast<std::size_t>(bitsOf(type.element)));
            if (isReal(type.element))
                writeReal(realFrom(type.element, bits));
            else
                writeInteger(type.element, bits);
        });
    }

    /// Writes a constant: its type and its elements or, if they are in a weight file, their place there.
    void writeConstant(const Message& constant) {
        writeType(constant.message(constantType));
        text_ += '(';
        if (constant.has(constantPlace)) {
            const Message place = constant.message(constantPlace);
            weightFileNames_.emplace(place.text(placeFile));
            text_ += "BLOBFILE(path = string(";
            writeQuoted(place.text(placeFile));
            write("), offset = uint64({}))", static_cast<std::uint64_t>(place.number(placeOffset)));
        } else {
            writeInlineElements(tensorTypeFrom(constant.message(constantType)),
                                constant.message(constantElements).message(onlyField));
        }
        text_ += ')';
    }

    // Operations.

    void writeTypedName(const Message& namedType) {
        writeType(namedType.message(typedNameType));
        text_ += ' ';
        writeName(namedType.text(typedNameText));
    }

    void writeTypedNames(const std::vector<Message>& namedTypes) {
        writeList(namedTypes.size(), [&](std::size_t i) { writeTypedName(namedTypes[i]); });
    }

    /// Converts the entries of a map, in which each entry is a message with a key and a value.
    static std::map<std::string_view, Message> entries(const std::vector<Message>& messages) {
        std::map<std::string_view, Message> entries;
        for (const Message& entry : messages) entries[entry.text(entryKey)] = entry.message(entryValue);
        return entries;
    }

    /// Writes an argument: a name, a constant, or a list of them in brackets.
    void writeArgument(const Message& argument) {
        const auto bindings = argument.messages(argumentBindings);
        const auto writeBinding = [&](std::size_t i) {
            if (bindings[i].has(bindingConstant))
                writeConstant(bindings[i].message(bindingConstant));
            else
                writeName(bindings[i].text(bindingName));
        };
        if (bindings.size() == 1) return writeBinding(0);
        text_ += '(';
        writeList(bindings.size(), writeBinding);
        text_ += ')';
    }

    void writeOperation(const Message& operation, int depth) {
        const std::string_view kind = operation.text(operationType);
        for (const Message& result : operation.messages(operationResults))
            if (!result.message(typedNameType).has(typeTensor))
                refusePackage(
                    fmt::format(
                        "its operation \"{}\" returns values other than tensors, which are not supported",
                        kind),
                    Reason::unsupported);
        writeTypedNames(operation.messages(operationResults));
        if (operation.has(operationResults)) text_ += " = ";
        writeName(kind);
        text_ += '(';
        const char* separator = ""; // before the next argument or attribute
        const auto writeNameAndEquals = [&](std::string_view name) {
            text_ += std::exchange(separator, ", ");
            writeName(name);
            text_ += " = ";
        };
        for (const auto& [key, value] : entries(operation.messages(operationArguments))) {
            writeNameAndEquals(key);
            writeArgument(value);
        }
        const auto blocks = operation.messages(operationBlocks);
        // Blocks have names in the text, but not in packages.
        static const std::map<std::string_view, std::vector<const char*>> blockNames{
            {"cond", {"_true_fn", "_false_fn"}}, {"while_loop", {"_cond", "_body"}}};
        const auto names = blockNames.find(kind);
        if (blocks.size() != (names == blockNames.end() ? 0 : names->second.size()))
            refusePackage(fmt::format("\"{}\" has the wrong number of blocks", kind));
        for (std::size_t i = 0; i < blocks.size(); ++i) {
            writeNameAndEquals(names->second[i]);
            if (blocks[i].has(blockParameters)) {
                text_ += '(';
                writeTypedNames(blocks[i].messages(blockParameters));
                text_ += ") ";
            }
            writeBlock(blocks[i], depth + 1);
        }
        text_ += ")[";
        separator = "";
        for (const auto& [key, value] : entries(operation.messages(operationAttributes))) {
            // Most attributes only record how the operation came about. But in older models, `constexpr_`
            // operations have attributes instead of arguments.
            if (key != "name" && key != "val" && !kind.starts_with("constexpr_")) continue;
            writeNameAndEquals(key);
            writeConstant(value);
        }
        text_ += "];\n";
    }

    void writeBlock(const Message& block, int depth = 0) {
        constexpr int maxDepth = 32; // this function is recursive, and its stack is limited
        if (depth > maxDepth) refusePackage("the blocks are nested too deeply");
        // A block at depth 0 is the body of a function, which is indented itself.
        const std::string indentation(static_cast<std::size_t>(depth + 1) * 4, ' ');
        text_ += "{\n";
        for (const Message& each : block.messages(blockOperations)) {
            text_ += indentation + "    ";
            writeOperation(each, depth);
        }
        text_ += indentation + "} -> (";
        const auto results = block.texts(blockResults);
        writeList(results.size(), [&](std::size_t i) { writeName(results[i]); });
        text_ += ')';
    }

    void writeFunction(std::string_view functionName, const Message& function) {
        text_ += "    func ";
        writeName(functionName);
        const std::string_view opset = function.text(functionOperationSet);
        write("<ios{}>(", opsetVersionFrom(opset));
        writeTypedNames(function.messages(functionParameters));
        text_ += ") ";
        const auto bodies = entries(function.messages(functionBodies)); // by operation set
        const auto body = bodies.find(opset);
        if (body == bodies.end()) refusePackage("a function has no body");
        writeBlock(body->second);
        text_ += ";\n";
    }

    std::string text_;
    std::set<std::string> weightFileNames_;
};

} // namespace

WrittenProgram writeProgram(const Message& program) { return Writer(program).finish(); }

} // namespace platform::network
