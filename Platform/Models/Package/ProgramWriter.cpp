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

    explicit TensorType(const Message& message) : element(elementFrom(message.number(1))) {
        for (const Message& dimension : message.messages(3))
            shape.push_back(dimension.has(1) ? dimension.message(1).number(1) : ValueType::unknown);
    }
};

/// Returns the version that programs give an operation set. Up to the eighth set, it is the number plus 10:
/// "CoreML7" is "ios17". Later ones are named after years: "CoreML9" is "ios26".
int opsetVersionFrom(std::string_view name) {
    constexpr std::string_view prefix = "CoreML";
    int number = 0;
    if (name.starts_with(prefix))
        std::from_chars(name.data() + prefix.size(), name.data() + name.size(), number);
    if (number < 5 || number > 99)
        refusePackage("its edition \"" + std::string(name) + "\" is unknown", Reason::unsupported);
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
        const std::size_t at = i * bits + bit;
        element |= std::uint64_t{static_cast<unsigned char>(bytes[at / 8]) >> at % 8 & 1u} << bit;
    }
    return element;
}

/// Writes the text of a program. The numbers in calls such as `message.text(1)` are those of the message's
/// fields.
class Writer {
public:
    explicit Writer(const Message& program) {
        text_ = "program(1.3)\n{\n";
        for (const Message& entry : program.messages(2)) function(entry.text(1), entry.message(2));
        text_ += '}';
    }

    WrittenProgram finish() { return {std::move(text_), std::move(weightFiles_)}; }

private:
    template<typename... Arguments>
    void write(fmt::format_string<Arguments...> format, Arguments&&... arguments) {
        fmt::format_to(std::back_inserter(text_), format, std::forward<Arguments>(arguments)...);
    }

    void quoted(std::string_view text) {
        text_ += '"';
        for (const char c : text) {
            if (c == '"' || c == '\\') text_ += '\\';
            text_ += c;
        }
        text_ += '"';
    }

    /// Writes a name. Refuses the package if the name has characters that mean something else in the text.
    void name(std::string_view name) {
        const auto isLetter = [](char c) {
            return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_';
        };
        const auto belongs = [&](char c) { return isLetter(c) || (c >= '0' && c <= '9') || c == '.'; };
        if (name.empty() || !isLetter(name.front()) || !std::ranges::all_of(name, belongs))
            refusePackage(fmt::format("\"{}\" is no name", name));
        text_ += name;
    }

    /// Calls each(i) and writes commas in between.
    template<typename Each>
    void list(std::size_t count, const Each& each) {
        for (std::size_t i = 0; i < count; ++i) {
            if (i > 0) text_ += ", ";
            each(i);
        }
    }

    // Types and constants.

    void tensorType(const TensorType& type) {
        write("tensor<{}, [", nameOf(type.element));
        list(type.shape.size(), [&](std::size_t i) {
            if (type.shape[i] == ValueType::unknown)
                text_ += '?';
            else
                write("{}", type.shape[i]);
        });
        text_ += "]>";
    }

    static TensorType tensorIn(const Message& valueType) {
        if (!valueType.has(1)) refusePackage("it works with other things than tensors", Reason::unsupported);
        return TensorType(valueType.message(1));
    }

    void type(const Message& valueType) {
        if (valueType.has(5)) {
            text_ += "state<";
            tensorType(tensorIn(valueType.message(5).message(1)));
            text_ += '>';
        } else if (const TensorType tensor = tensorIn(valueType); tensor.shape.empty()) {
            text_ += nameOf(tensor.element);
        } else {
            tensorType(tensor);
        }
    }

    /// Writes a number in hexadecimal, which keeps every bit.
    void real(double value) {
        if (std::isfinite(value))
            write("{:a}", value);
        else
            text_ += std::isnan(value) ? "nan" : value > 0 ? "inf" : "-inf";
    }

    /// Writes a boolean, or an integer without the bits beyond the size of its type.
    void whole(ElementType type, std::uint64_t bits) {
        const int spare = 64 - bitsOf(type);
        if (type == ElementType::boolean)
            text_ += bits != 0 ? "true" : "false";
        else if (isSigned(type))
            write("{}", static_cast<std::int64_t>(bits << spare) >> spare);
        else
            write("{}", bits << spare >> spare);
    }

    /// Calls each(i) for every element and writes nested brackets around them: `[[1, 2], [3, 4]]` for the
    /// shape 2 × 2.
    template<typename Each>
    void elements(const Shape& shape, std::size_t count, const Each& each) {
        if (checkedCount(shape) != static_cast<std::int64_t>(count))
            refusePackage("the elements of a constant don't fill its shape");
        if (count == 0) text_ += "[]";
        std::vector<std::size_t> blocks; // numbers of elements within a pair of brackets, innermost first
        for (std::size_t block = 1, i = shape.size(); count > 0 && i-- > 0;)
            blocks.push_back(block *= static_cast<std::size_t>(shape[i]));
        const auto brackets = [&](std::size_t at, char bracket) {
            for (const std::size_t block : blocks)
                if (at % block == 0) text_ += bracket;
        };
        list(count, [&](std::size_t i) {
            brackets(i, '[');
            each(i);
            brackets(i + 1, ']');
        });
    }

    /// Writes the elements of a constant that isn't in a weight file. Their field depends on how they are
    /// stored: 4 for strings, 1 and 6 for fractions, 2, 3 and 5 for integers, or 7 for packed bytes.
    void inlineElements(const TensorType& type, const Message& tensor) {
        const auto reals = [&](const auto& values) {
            elements(type.shape, values.size(), [&](std::size_t i) { real(values[i]); });
        };
        const auto integers = [&](const std::vector<std::int64_t>& values) {
            elements(type.shape, values.size(),
                     [&](std::size_t i) { whole(type.element, static_cast<std::uint64_t>(values[i])); });
        };
        const bool isText = type.element == ElementType::string;
        if (isText != tensor.has(4)) refusePackage("a constant holds something else than it says");
        if (isText) {
            const auto texts = tensor.message(4).texts(1);
            return elements(type.shape, texts.size(), [&](std::size_t i) { quoted(texts[i]); });
        }
        if (isReal(type.element)) {
            if (tensor.has(1)) return reals(tensor.message(1).floats(1));
            if (tensor.has(6)) return reals(tensor.message(6).doubles(1));
        } else {
            for (const std::uint32_t field : {2, 3, 5})
                if (tensor.has(field)) return integers(tensor.message(field).numbers(1));
        }
        const std::string_view bytes = tensor.message(7).text(1);
        const auto count = static_cast<std::size_t>(checkedCount(type.shape));
        if (bytes.size() != packedBytes(type.element, checkedCount(type.shape)))
            refusePackage("the elements of a constant don't fill its shape");
        elements(type.shape, count, [&](std::size_t i) {
            const std::uint64_t bits = storedBits(bytes, i, static_cast<std::size_t>(bitsOf(type.element)));
            if (isReal(type.element))
                real(realFrom(type.element, bits));
            else
                whole(type.element, bits);
        });
    }

    /// Writes a constant. Large ones have only a path and an offset in a weight file (field 5).
    void constant(const Message& value) {
        type(value.message(2));
        text_ += '(';
        if (value.has(5)) {
            const Message place = value.message(5);
            weightFiles_.emplace(place.text(1));
            text_ += "BLOBFILE(path = string(";
            quoted(place.text(1));
            write("), offset = uint64({}))", static_cast<std::uint64_t>(place.number(2)));
        } else {
            inlineElements(tensorIn(value.message(2)), value.message(3).message(1));
        }
        text_ += ')';
    }

    // Operations.

    void typedName(const Message& namedType) {
        type(namedType.message(2));
        text_ += ' ';
        name(namedType.text(1));
    }

    void typedNames(const std::vector<Message>& namedTypes) {
        list(namedTypes.size(), [&](std::size_t i) { typedName(namedTypes[i]); });
    }

    /// Returns the entries of a map by name. Each entry has its name in field 1 and its value in field 2.
    static std::map<std::string_view, Message> entries(const std::vector<Message>& messages) {
        std::map<std::string_view, Message> entries;
        for (const Message& entry : messages) entries[entry.text(1)] = entry.message(2);
        return entries;
    }

    /// Writes an argument: a name, a constant, or a list of them in brackets.
    void argument(const Message& argument) {
        const auto bindings = argument.messages(1);
        const auto binding = [&](std::size_t i) {
            if (bindings[i].has(2))
                constant(bindings[i].message(2));
            else
                name(bindings[i].text(1));
        };
        if (bindings.size() == 1) return binding(0);
        text_ += '(';
        list(bindings.size(), binding);
        text_ += ')';
    }

    /// Writes an operation. Its fields are the type (1), arguments (2), results (3), blocks (4) and
    /// attributes (5).
    void operation(const Message& operation, int depth) {
        const std::string_view kind = operation.text(1);
        for (const Message& result : operation.messages(3))
            if (!result.message(2).has(1))
                refusePackage(fmt::format("its operation \"{}\" gives something else than tensors", kind),
                              Reason::unsupported);
        typedNames(operation.messages(3));
        if (operation.has(3)) text_ += " = ";
        name(kind);
        text_ += '(';
        const char* separator = "";
        const auto begin = [&](std::string_view what) {
            text_ += std::exchange(separator, ", ");
            name(what);
            text_ += " = ";
        };
        for (const auto& [key, value] : entries(operation.messages(2))) {
            begin(key);
            argument(value);
        }
        const auto blocks = operation.messages(4);
        // Blocks have names in the text, but not in packages.
        static const std::map<std::string_view, std::vector<const char*>> blockNames{
            {"cond", {"_true_fn", "_false_fn"}}, {"while_loop", {"_cond", "_body"}}};
        const auto names = blockNames.find(kind);
        if (blocks.size() != (names == blockNames.end() ? 0 : names->second.size()))
            refusePackage(fmt::format("\"{}\" has other blocks than it should", kind));
        for (std::size_t i = 0; i < blocks.size(); ++i) {
            begin(names->second[i]);
            if (blocks[i].has(1)) {
                text_ += '(';
                typedNames(blocks[i].messages(1));
                text_ += ") ";
            }
            block(blocks[i], depth + 1);
        }
        text_ += ")[";
        separator = "";
        for (const auto& [key, value] : entries(operation.messages(5))) {
            // Most attributes only record how the operation came about. But in older models, `constexpr_`
            // operations have attributes instead of arguments.
            if (key != "name" && key != "val" && !kind.starts_with("constexpr_")) continue;
            begin(key);
            constant(value);
        }
        text_ += "];\n";
    }

    /// Writes a block. Its fields are the names of the results (2) and the operations (3).
    void block(const Message& block, int depth) {
        constexpr int deepest = 32;
        if (depth > deepest) refusePackage("too many blocks inside each other");
        text_ += "{\n";
        for (const Message& each : block.messages(3)) {
            text_.append(static_cast<std::size_t>(depth + 2) * 4, ' ');
            operation(each, depth);
        }
        text_.append(static_cast<std::size_t>(depth + 1) * 4, ' ');
        text_ += "} -> (";
        const auto results = block.texts(2);
        list(results.size(), [&](std::size_t i) { name(results[i]); });
        text_ += ')';
    }

    /// Writes a function. Its fields are the parameters (1), the operation set (2) and the body (3).
    void function(std::string_view functionName, const Message& function) {
        text_ += "    func ";
        name(functionName);
        const std::string_view opset = function.text(2);
        write("<ios{}>(", opsetVersionFrom(opset));
        typedNames(function.messages(1));
        text_ += ") ";
        const auto blocks = entries(function.messages(3));
        const auto body = blocks.find(opset);
        if (body == blocks.end()) refusePackage("a function has no body");
        block(body->second, 0);
        text_ += ";\n";
    }

    std::string text_;
    std::set<std::string> weightFiles_;
};

} // namespace

WrittenProgram writeProgram(const Message& program) { return Writer(program).finish(); }

} // namespace platform::network
