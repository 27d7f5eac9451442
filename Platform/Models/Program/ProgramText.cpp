#include "Platform/Models/Program/ProgramText.h"

#include "Platform/Models/Float16.h"
#include "Platform/Models/MLModelError.h"
#include "Platform/Models/Program/WeightFiles.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cmath>
#include <cstring>
#include <optional>
#include <set>
#include <unordered_map>
#include <utility>

namespace platform::network {
namespace {

using Reason = MLModelError::Reason;

constexpr int maxBlockDepth = 32; // the parser is recursive, and its stack is limited

/// Collects the elements of a constant in the layout of a weight file.
class Elements {
public:
    explicit Elements(ElementType type) : type_(type), bits_(bitsOf(type)) {}

    void add(double value) {
        switch (type_) {
        case ElementType::fp16:
            return append(static_cast<Float16>(value));
        case ElementType::fp64:
            return append(value);
        case ElementType::bf16: {
            auto bits = std::bit_cast<std::uint32_t>(static_cast<float>(value));
            // Keeps the upper 16 bits, after rounding to the nearest number. A tie goes to the even one. NaN
            // isn't rounded, because that could turn it into another value.
            if (!std::isnan(value)) bits += 0x7FFF + (bits >> 16 & 1);
            return append(static_cast<std::uint16_t>(bits >> 16));
        }
        default: // fp32
            return append(static_cast<float>(value));
        }
    }

    void add(std::uint64_t value) {
        if (bits_ >= 8) {
            append(value, static_cast<std::size_t>(bits_) / 8);
        } else {
            // Elements smaller than a byte are packed from the lowest bit up.
            bytes_.resize(packedBytes(type_, count_ + 1));
            for (int bit = 0; bit < bits_; ++bit) {
                const std::int64_t place = count_ * bits_ + bit;
                if (value >> bit & 1)
                    bytes_[static_cast<std::size_t>(place / 8)] |= static_cast<std::byte>(1 << place % 8);
            }
            ++count_;
        }
    }

    void add(std::string text) {
        texts_.push_back(std::move(text));
        ++count_;
    }

    std::int64_t count() const { return count_; }

    Constant finish(Shape shape) {
        Constant constant;
        constant.element = type_;
        constant.shape = std::move(shape);
        constant.byteCount = bytes_.size();
        constant.texts = std::move(texts_);
        const auto kept = std::make_shared<const std::vector<std::byte>>(std::move(bytes_));
        constant.data =
            std::make_shared<const ConstantData>(std::shared_ptr<const std::byte>(kept, kept->data()));
        return constant;
    }

private:
    template<typename T>
    void append(T value, std::size_t size = sizeof(T)) {
        const std::size_t end = bytes_.size();
        bytes_.resize(end + size);
        std::memcpy(bytes_.data() + end, &value, size);
        ++count_;
    }

    ElementType type_;
    int bits_;
    std::int64_t count_ = 0;
    std::vector<std::byte> bytes_;
    std::vector<std::string> texts_;
};

class Parser {
public:
    Parser(std::string_view text, WeightFiles& files) : text_(text), files_(files) {}

    std::vector<Function> parseProgram() {
        expectWord("program");
        expect('(');
        if (const double version = parseReal(); !(version >= 1 && version < 2))
            fail("this version of the program format is not supported", Reason::unsupported);
        expect(')');
        if (accept('[')) skipTo(']');
        expect('{');
        std::vector<Function> functions;
        std::set<std::string> names;
        while (!accept('}')) {
            functions.push_back(parseFunction());
            if (!names.insert(functions.back().name).second) fail("the function is defined twice");
        }
        if (functions.empty()) fail("the program has no functions");
        if (peek() != '\0') fail("unexpected text after the program");
        return functions;
    }

private:
    // Characters and words.

    [[noreturn]] void fail(const std::string& why, Reason reason = Reason::damaged) const {
        const auto line =
            1 + std::count(text_.begin(), text_.begin() + static_cast<std::ptrdiff_t>(at_), '\n');
        throw MLModelError(reason, "model.mil, line " + std::to_string(line) + ": " + why + ".");
    }

    static bool isWordCharacter(char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_' ||
               c == '.';
    }

    void skipWhiteSpace() {
        while (at_ < text_.size() && (text_[at_] == ' ' || (text_[at_] >= '\t' && text_[at_] <= '\r'))) ++at_;
    }

    /// Skips white space and returns the next character without consuming it; NUL at the end.
    char peek() {
        skipWhiteSpace();
        return at_ < text_.size() ? text_[at_] : '\0';
    }

    /// Consumes the next character if it is `c`. Returns whether it was.
    bool accept(char c) {
        if (peek() != c || at_ == text_.size()) return false;
        ++at_;
        return true;
    }

    void expect(char c) {
        if (!accept(c)) fail(std::string("expected '") + c + "'");
    }

    std::string_view parseWord() {
        skipWhiteSpace();
        const std::size_t start = at_;
        while (at_ < text_.size() && isWordCharacter(text_[at_])) ++at_;
        if (start == at_) fail("expected a name");
        return text_.substr(start, at_ - start);
    }

    void expectWord(std::string_view expected) {
        if (parseWord() != expected) fail("expected \"" + std::string(expected) + '"');
    }

    /// Returns the bracket that closes this one; NUL for any other character.
    static char closingBracket(char opening) {
        if (opening == '(') return ')';
        if (opening == '[') return ']';
        if (opening == '{') return '}';
        return opening == '<' ? '>' : '\0';
    }

    /// Skips everything up to and including the bracket that closes the one just read.
    void skipTo(char closing) {
        std::string expected(1, closing); // the brackets still to be closed, the innermost last
        while (!expected.empty()) {
            const char c = peek();
            if (c == '\0') fail("a bracket is not closed");
            if (c == '"') {
                parseQuoted();
                continue;
            }
            if (closingBracket(c)) {
                expected += closingBracket(c);
            } else if (c == ')' || c == ']' || c == '}' || c == '>') {
                if (c != expected.back()) fail("brackets don't match");
                expected.pop_back();
            }
            ++at_;
        }
    }

    std::string parseQuoted() {
        expect('"');
        std::string result;
        while (at_ < text_.size() && text_[at_] != '"') {
            if (text_[at_] == '\\' && at_ + 1 < text_.size()) {
                const char escaped = text_[++at_];
                result += escaped == 'n' ? '\n' : escaped == 't' ? '\t' : escaped;
            } else {
                result += text_[at_];
            }
            ++at_;
        }
        if (at_ == text_.size()) fail("a string is not terminated");
        ++at_;
        return result;
    }

    // Numbers.

    /// Parses a number in decimal or hexadecimal notation, such as 1.5e3 or 0x1.8p+1.
    double parseReal() {
        skipWhiteSpace();
        const char* first = text_.data() + at_;
        const char* const last = text_.data() + text_.size();
        const bool negative = first != last && *first == '-';
        if (negative || (first != last && *first == '+')) ++first;
        const bool isHex = last - first > 2 && first[0] == '0' && (first[1] == 'x' || first[1] == 'X');
        // `from_chars` refuses a second plus itself, but would accept a second minus.
        if (first != last && *first == '-') fail("expected a number");
        double value = 0;
        const auto [end, error] =
            std::from_chars(isHex ? first + 2 : first, last, value,
                            isHex ? std::chars_format::hex : std::chars_format::general);
        if (error != std::errc()) fail("expected a number");
        at_ = static_cast<std::size_t>(end - text_.data());
        return negative ? -value : value;
    }

    template<typename T>
    T parseInteger() {
        skipWhiteSpace();
        T value = 0;
        const char* const last = text_.data() + text_.size();
        const auto [end, error] = std::from_chars(text_.data() + at_, last, value);
        if (error != std::errc() || (end != last && isWordCharacter(*end))) fail("expected an integer");
        at_ = static_cast<std::size_t>(end - text_.data());
        return value;
    }

    // Types and constants.

    ElementType elementTypeNamed(std::string_view name) {
        const auto found = elementNamed(name);
        if (!found) fail("the type \"" + std::string(name) + "\" is unknown", Reason::unsupported);
        return *found;
    }

    /// Parses a type: a scalar such as `int32`, a tensor, or a state that holds a tensor.
    ValueType parseType() {
        const std::string_view name = parseWord();
        ValueType result;
        if (name == "state") {
            expect('<');
            expectWord("tensor");
            result = parseTensorType();
            result.isState = true;
            expect('>');
        } else if (name == "tensor") {
            result = parseTensorType();
        } else {
            result.element = elementTypeNamed(name);
        }
        return result;
    }

    /// Parses the rest of a type after "tensor", such as `<fp16, [1, 80, ?]>`. A `?` is an unknown size.
    ValueType parseTensorType() {
        ValueType result;
        expect('<');
        result.element = elementTypeNamed(parseWord());
        expect(',');
        expect('[');
        while (!accept(']')) {
            if (!result.shape.empty()) expect(',');
            if (accept('?')) {
                result.shape.push_back(ValueType::unknown);
            } else {
                result.shape.push_back(parseInteger<std::int64_t>());
                if (result.shape.back() < 0) fail("a dimension is negative");
            }
        }
        expect('>');
        return result;
    }

    /// Parses an element of a constant and adds it to `elements`.
    void parseElement(Elements& elements, ElementType type) {
        if (type == ElementType::string) return elements.add(parseQuoted());
        if (isReal(type)) return elements.add(parseReal());
        if (type == ElementType::boolean) {
            const std::string_view value = parseWord();
            if (value != "true" && value != "false" && value != "1" && value != "0")
                fail("expected true or false");
            return elements.add(std::uint64_t{value == "true" || value == "1"});
        }
        const int bits = bitsOf(type);
        if (isSignedInteger(type)) {
            const auto value = parseInteger<std::int64_t>();
            const std::int64_t limit = std::int64_t{1} << (bits - 1);
            if (bits < 64 && (value < -limit || value >= limit))
                fail("the number is out of range for its type");
            elements.add(static_cast<std::uint64_t>(value));
        } else {
            const auto value = parseInteger<std::uint64_t>();
            if (bits < 64 && value >> bits != 0) fail("the number is out of range for its type");
            elements.add(value);
        }
    }

    /// Parses a constant with its type, such as `int32(5)`. For a constant in a weight file, the brackets
    /// hold `BLOBFILE(...)` instead of the elements. `mayBeStored` is false for the path and the offset of
    /// such a constant, which can't be in a file themselves.
    Constant parseConstant(bool mayBeStored = true) {
        const ValueType declared = parseType();
        if (declared.isState) fail("a state can't be a constant");
        const std::int64_t count = checkedCount(declared.shape);
        expect('(');
        if (mayBeStored && peek() == 'B') { // "BLOBFILE"
            Constant stored = parseStoredConstant(declared);
            expect(')');
            return stored;
        }
        Elements elements(declared.element);
        // A single element may stand alone. Others are in nested brackets with commas: [[1, 2], [3, 4]].
        int depth = 0;
        do {
            if (accept('['))
                ++depth;
            else if (accept(']'))
                --depth;
            else if (depth > 0 && peek() == ',')
                expect(',');
            else
                parseElement(elements, declared.element);
        } while (depth > 0);
        expect(')');
        if (elements.count() != count) fail("the number of a constant's elements doesn't match its shape");
        return elements.finish(declared.shape);
    }

    /// Parses `BLOBFILE(path = ..., offset = ...)` and returns the constant at this place of the weight file.
    Constant parseStoredConstant(const ValueType& declared) {
        expectWord("BLOBFILE");
        expect('(');
        std::optional<Constant> path, offset;
        do {
            const std::string_view name = parseWord();
            expect('=');
            if (name == "path")
                path = parseConstant(/*mayBeStored=*/false);
            else if (name == "offset")
                offset = parseConstant(/*mayBeStored=*/false);
            else
                fail("expected \"path\" or \"offset\"");
        } while (accept(','));
        expect(')');
        if (!path || path->texts.size() != 1 || !offset || offset->element != ElementType::uint64 ||
            offset->byteCount != sizeof(std::uint64_t))
            fail("the path or offset of a constant is missing or invalid");
        const std::shared_ptr<const std::byte> offsetBytes = offset->data->get();
        std::uint64_t place = 0;
        std::memcpy(&place, offsetBytes.get(), sizeof place);
        return files_.find(path->texts.front(), place, declared.element, declared.shape);
    }

    // Values by name.

    /// The function being parsed, or a block of an operation in it, which is a `Function`, too.
    struct Scope {
        Function* function = nullptr;
        Scope* enclosing = nullptr;
        std::unordered_map<std::string_view, ValueIndex> names;

        /// Returns the value of that name, or null. A value of the enclosing function is added to this one:
        /// constants are shared, and any other value becomes an additional parameter.
        const ValueIndex* findOrCapture(std::string_view name) {
            const auto found = names.find(name);
            if (found != names.end()) return &found->second;
            const ValueIndex* const captured = enclosing ? enclosing->findOrCapture(name) : nullptr;
            if (!captured) return nullptr;
            function->values.push_back(enclosing->function->values[*captured]);
            const ValueIndex index = function->values.size() - 1;
            if (!function->values[index].constant) {
                function->body.parameters.push_back(index);
                function->capturedValues.push_back(*captured);
            }
            return &names.emplace(name, index).first->second;
        }
    };

    /// Adds a value to the current function. Its name must be new there.
    ValueIndex define(std::string_view name, ValueType type) {
        auto& values = scope_->function->values;
        values.push_back({.name = std::string(name), .type = std::move(type)});
        const ValueIndex index = values.size() - 1;
        if (!scope_->names.emplace(name, index).second)
            fail("\"" + std::string(name) + "\" is defined twice");
        return index;
    }

    ValueIndex valueNamed(std::string_view name) const {
        const ValueIndex* const found = scope_->findOrCapture(name);
        if (!found) fail("\"" + std::string(name) + "\" is not defined");
        return *found;
    }

    // Operations.

    /// Parses an argument: a name, a constant with its type, or a bare literal.
    ValueIndex parseArgumentValue() {
        const char first = peek();
        if (first == '"') {
            Elements elements(ElementType::string);
            elements.add(parseQuoted());
            return scope_->function->addConstant(elements.finish(/*shape*/ {}));
        }
        const std::size_t start = at_;
        if (first == '-' || (first >= '0' && first <= '9')) {
            // A bare number is an integer if it consists of digits alone, and otherwise a fraction.
            const std::size_t end = std::min(text_.find_first_of(",()] \t\r\n", at_), text_.size());
            const bool isWhole =
                text_.substr(at_, end - at_).find_first_not_of("-0123456789") == std::string::npos;
            const ElementType type = isWhole ? ElementType::int32 : ElementType::fp32;
            Elements elements(type);
            parseElement(elements, type);
            return scope_->function->addConstant(elements.finish(/*shape*/ {}));
        }
        const std::string_view name = parseWord();
        if (peek() == '(' || peek() == '<') {
            at_ = start; // the word belongs to the constant's type
            return scope_->function->addConstant(parseConstant());
        }
        if ((name == "true" || name == "false") && !scope_->findOrCapture(name)) {
            Elements elements(ElementType::boolean);
            elements.add(std::uint64_t{name == "true"});
            return scope_->function->addConstant(elements.finish(/*shape*/ {}));
        }
        return valueNamed(name);
    }

    void parseArguments(Operation& operation, int depth) {
        expect('(');
        while (!accept(')')) {
            if (!operation.arguments.empty() || !operation.blocks.empty()) expect(',');
            const std::string name(parseWord());
            expect('=');
            if (name.front() == '_') { // a block, such as "_body"
                if (!operation.blocks.emplace(name, parseBlock(depth + 1)).second)
                    fail("the block is defined twice");
                continue;
            }
            Operation::Argument argument{name, {}};
            if (accept('(')) {
                while (!accept(')')) {
                    if (!argument.values.empty()) expect(',');
                    argument.values.push_back(parseArgumentValue());
                }
            } else {
                argument.values.push_back(parseArgumentValue());
            }
            operation.arguments.push_back(std::move(argument));
        }
    }

    /// Parses what may follow an operation: `[name = string("y"), val = ...]`. Only constants have a `val`.
    void parseAttributes(Operation& operation, std::optional<Constant>& value) {
        if (!accept('[')) return;
        while (!accept(']')) {
            const std::string_view attribute = parseWord();
            expect('=');
            if (attribute == "name") {
                const Constant text = parseConstant();
                if (text.texts.size() != 1) fail("a name must be a string");
                operation.name = text.texts.front();
            } else if (attribute == "val") {
                value = parseConstant();
            } else if (operation.type.starts_with("constexpr_")) {
                // In older models, these operations have attributes instead of arguments.
                operation.arguments.push_back(
                    {std::string(attribute), {scope_->function->addConstant(parseConstant())}});
            } else {
                skipAttribute();
            }
            if (peek() != ']') expect(',');
        }
    }

    void skipAttribute() {
        while (peek() != ',' && peek() != ']') {
            const char c = peek();
            if (c == '"') {
                parseQuoted();
                continue;
            }
            if (c == '\0') fail("a bracket is not closed");
            ++at_;
            if (closingBracket(c)) skipTo(closingBracket(c));
        }
    }

    /// Whether a call like `write_state(...)` comes next.
    bool isCallWithoutResults() {
        const auto start = at_;
        parseWord();
        const bool isCall = peek() == '(';
        at_ = start;
        return isCall;
    }

    /// Parses an operation with its results, such as `fp16 y = relu(x = a)[name = string("y")];`.
    void parseStatement(Body& body, int depth) {
        struct Result {
            std::string_view name;
            ValueType type;
        };
        std::vector<Result> results;
        if (!isCallWithoutResults()) {
            do {
                ValueType declared = parseType();
                const std::string_view name = parseWord();
                results.push_back({name, std::move(declared)});
            } while (accept(','));
            expect('=');
        }

        Operation operation;
        operation.opsetVersion = opsetVersion_;
        operation.type = parseWord();
        parseArguments(operation, depth);
        operation.name = results.empty() ? operation.type : std::string(results.front().name);
        std::optional<Constant> value;
        parseAttributes(operation, value);
        expect(';');

        if (operation.type == "const") {
            if (!value || results.size() != 1) fail("a constant needs one value");
            auto kept = std::make_shared<const Constant>(*std::move(value));
            const ValueIndex index = define(results.front().name, {kept->element, kept->shape});
            scope_->function->values[index].constant = std::move(kept);
            return;
        }
        for (Result& result : results)
            operation.results.push_back(define(result.name, std::move(result.type)));
        body.operations.push_back(std::move(operation));
    }

    std::vector<ValueIndex> parseParameters() {
        std::vector<ValueIndex> result;
        expect('(');
        while (!accept(')')) {
            if (!result.empty()) expect(',');
            ValueType declared = parseType();
            result.push_back(define(parseWord(), std::move(declared)));
        }
        return result;
    }

    /// Parses `{ ... } -> (x, y)`.
    void parseBody(Body& body, int depth) {
        if (depth > maxBlockDepth) fail("the blocks are nested too deeply");
        expect('{');
        while (!accept('}')) parseStatement(body, depth);
        expect('-');
        expect('>');
        expect('(');
        while (!accept(')')) {
            if (!body.results.empty()) expect(',');
            body.results.push_back(valueNamed(parseWord()));
        }
    }

    /// Parses the block of an operation, preceded by its parameters if it has any. Its names are local to it.
    Function parseBlock(int depth) {
        Function block;
        Scope scope{.function = &block, .enclosing = scope_};
        scope_ = &scope;
        if (peek() == '(') block.body.parameters = parseParameters();
        parseBody(block.body, depth);
        scope_ = scope.enclosing;
        return block;
    }

    // Functions.

    /// Returns the version of the operation set: 17 for "ios17", and 0 for a name without a number.
    static int opsetVersionFrom(std::string_view name) {
        int opsetVersion = 0;
        const std::size_t firstDigit = std::min(name.find_first_of("0123456789"), name.size());
        std::from_chars(name.data() + firstDigit, name.data() + name.size(), opsetVersion);
        return opsetVersion;
    }

    Function parseFunction() {
        Function result;
        Scope scope{.function = &result};
        scope_ = &scope;
        expectWord("func");
        result.name = parseWord();
        opsetVersion_ = 0;
        if (accept('<')) {
            opsetVersion_ = opsetVersionFrom(parseWord());
            skipTo('>');
        }
        result.body.parameters = parseParameters();
        if (accept('[')) parseFlexibleShapes(result);
        parseBody(result.body, /*depth=*/0);
        expect(';');
        return result;
    }

    /// Parses the attributes after a parameter list, which hold the shapes that inputs may have. There are up
    /// to three kinds: default shapes, ranges and lists of shapes. Each maps names of inputs to numbers. The
    /// brackets around them vary, so only the order of names and numbers counts.
    void parseFlexibleShapes(Function& function) {
        std::map<std::string, std::map<std::string, std::vector<std::int64_t>>> numbers; // by kind and input
        std::string kind, input; // what the next numbers belong to
        int depth = 1;
        while (depth > 0) {
            const char c = peek();
            if (c == '"') {
                const std::string text = parseQuoted();
                if (text == "DefaultShapes" || text == "RangeDims" || text == "EnumeratedShapes")
                    kind = text;
                else if (scope_->names.contains(text))
                    input = text;
            } else if (c == '-' || (c >= '0' && c <= '9')) {
                numbers[kind][input].push_back(parseInteger<std::int64_t>());
            } else if (isWordCharacter(c)) {
                parseWord();
            } else if (accept('<')) {
                skipTo('>'); // the parameters of a type, whose numbers aren't sizes of inputs
            } else {
                if (c == '\0') fail("a bracket is not closed");
                if (c == '[' || c == '(' || c == '{') ++depth;
                if (c == ']' || c == ')' || c == '}') --depth;
                ++at_;
            }
        }
        for (const ValueIndex index : function.body.parameters) {
            const Value& parameter = function.values[index];
            const std::size_t rank = parameter.type.shape.size();
            if (rank == 0 || !numbers["DefaultShapes"].contains(parameter.name)) continue;
            const auto& defaultShape = numbers["DefaultShapes"][parameter.name];
            const auto& bounds = numbers["RangeDims"][parameter.name];       // two for each dimension
            const auto& sizes = numbers["EnumeratedShapes"][parameter.name]; // all shapes in a row
            if (defaultShape.size() != rank || (!bounds.empty() && bounds.size() != 2 * rank) ||
                sizes.size() % rank != 0)
                fail("the shapes of \"" + parameter.name + "\" are invalid");
            MLMultiArrayConstraint& constraint = function.flexibleInputs[parameter.name];
            constraint.shape = defaultShape;
            for (std::size_t i = 0; i < bounds.size(); i += 2)
                constraint.sizeRanges.push_back({bounds[i], bounds[i + 1]});
            for (std::size_t i = 0; i < sizes.size(); i += rank)
                constraint.enumeratedShapes.emplace_back(&sizes[i], &sizes[i] + rank);
        }
    }

    std::string_view text_;
    WeightFiles& files_;
    std::size_t at_ = 0;
    Scope* scope_ = nullptr;
    int opsetVersion_ = 0;
};

} // namespace

std::vector<Function> parseProgram(std::string_view text, WeightFiles& files) {
    return Parser(text, files).parseProgram();
}

} // namespace platform::network
