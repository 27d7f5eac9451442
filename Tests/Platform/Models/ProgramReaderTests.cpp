#include "Platform/Models/MLModelError.h"
#include "Platform/Models/Network/ProgramReader.h"
#include "Tests/Platform/Models/ModelFolder.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <optional>
#include <string>

using namespace platform::network;
using platform::MLModelError;
using platform::MLMultiArrayConstraint;
using platform::MLMultiArrayDataType;
using Reason = platform::MLModelError::Reason;

namespace {

template<typename T>
void append(std::string& bytes, T value) {
    bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
}

const std::vector<std::uint16_t> weights{0x3C00, 0xC000, 0x3800}; // 1, -2 and 0.5 in half precision

/// Returns a weight file with a single constant. The record that describes it is at offset 64, and its data
/// at 128.
std::string weightFile() {
    std::string file;
    append<std::uint32_t>(file, 1); // number of constants
    append<std::uint32_t>(file, 2); // version
    file.resize(64);
    append<std::uint32_t>(file, 0xDEADBEEF); // marks a record
    append<std::uint32_t>(file, 1);          // element type: half precision
    append<std::uint64_t>(file, 3 * 2);      // bytes
    append<std::uint64_t>(file, 128);        // offset of the data
    file.resize(128);
    for (const std::uint16_t number : weights) append(file, number);
    return file;
}

const std::string withWeights = R"(func main<ios17>(tensor<fp16, [3]> x) {
    tensor<fp16, [3]> w = const()[val = tensor<fp16, [3]>(BLOBFILE(path = string("@model_path/weights/weight.bin"), offset = uint64(64)))];
    tensor<fp16, [3]> y = add(x = x, y = w)[name = string("y")];
} -> (y);)";

/// Returns why the folder can't be read, or nothing if it can.
std::optional<Reason> problem(const platform::Path& folder, std::string* text = nullptr) {
    try {
        readProgram(folder);
        return std::nullopt;
    } catch (const MLModelError& error) {
        if (text) *text = error.what();
        return error.reason;
    }
}

template<typename T>
std::vector<T> elements(const Constant& constant) {
    std::vector<T> result(constant.byteCount / sizeof(T));
    const std::shared_ptr<const std::byte> bytes = constant.data->get();
    std::memcpy(result.data(), bytes.get(), constant.byteCount);
    return result;
}

const Value& named(const Function& function, const std::string& name) {
    for (const Value& value : function.values)
        if (value.name == name) return value;
    throw std::runtime_error("no value " + name);
}

} // namespace

TEST(ProgramReader, ReadsConstants) {
    const ModelFolder folder(R"(func main<ios17>(tensor<fp32, [2]> x) {
        string text = const()[name = string("text"), val = string("a \"quoted\" \\ text")];
        tensor<int4, [3]> small = const()[name = string("small"), val = tensor<int4, [3]>([-8, 7, -1])];
        tensor<fp32, [2, 2]> w = const()[name = string("w"), val = tensor<fp32, [2, 2]>([[0x1.8p-3, -inf], [1e-2, 4]])];
    } -> (x);)");
    const Function function = readProgram(folder.path()).functions.at(0);
    EXPECT_EQ(named(function, "text").constant->texts, std::vector<std::string>{R"(a "quoted" \ text)"});
    EXPECT_EQ(elements<std::uint8_t>(*named(function, "small").constant),
              (std::vector<std::uint8_t>{0x78, 0x0F}))
        << "7 and -8 share a byte";
    EXPECT_EQ(elements<float>(*named(function, "w").constant),
              (std::vector<float>{1.5f / 8, -INFINITY, 0.01f, 4}));
}

TEST(ProgramReader, ReadsOperations) {
    const ModelFolder folder(R"(func main<ios17>(tensor<fp32, [2]> x) {
        tensor<fp32, [?]> y, tensor<fp32, [1]> z = some_op(flag = bool(true), values = (x, x), x = x)[name = string("op"), other = tuple<int32, int32>((1, 2))];
    } -> (y, z);)");
    const Function function = readProgram(folder.path()).functions.at(0);
    ASSERT_EQ(function.body.operations.size(), 1u);
    const Operation& operation = function.body.operations[0];
    EXPECT_EQ(operation.type + " named " + operation.name, "some_op named op");
    const ValueIndex flag = operation.arguments.at(0).values.at(0);
    EXPECT_TRUE(function.values[flag].constant);
    EXPECT_EQ(operation.arguments.at(1).values.size(), 2u);
    EXPECT_EQ(named(function, "y").type.shape, Shape{ValueType::unknown});
    EXPECT_EQ(function.body.results, operation.results);
}

// In older programs, single numbers and texts are tensors without dimensions.
TEST(ProgramReader, ReadsOlderPrograms) {
    const ModelFolder folder("");
    folder.write("model.mil", R"(program(1.0)
[buildInfo = dict<tensor<string, []>, tensor<string, []>>({{"note", "a ] in quotes closes nothing"}})]
{
    func main<ios15>(tensor<fp32, [2]> x) {
        tensor<string, []> mode = const()[name = tensor<string, []>("mode"), val = tensor<string, []>("EXACT")];
        tensor<bool, []> flag = const()[name = tensor<string, []>("flag"), val = tensor<bool, []>(true)];
        tensor<fp32, []> half = const()[name = tensor<string, []>("half"), val = tensor<fp32, []>(0x1p-1)];
        tensor<fp32, [2]> y = gelu(mode = mode, x = x)[name = tensor<string, []>("y")];
    } -> (y);
})");
    const Function function = readProgram(folder.path()).functions.at(0);
    EXPECT_EQ(named(function, "mode").constant->texts, std::vector<std::string>{"EXACT"});
    EXPECT_EQ(elements<std::uint8_t>(*named(function, "flag").constant), std::vector<std::uint8_t>{1});
    EXPECT_EQ(elements<float>(*named(function, "half").constant), std::vector<float>{0.5f});
    EXPECT_TRUE(named(function, "half").constant->shape.empty());
}

TEST(ProgramReader, DescribesFlexibleInputsAndStates) {
    const ModelFolder folder(R"(
func main<ios18>(tensor<fp16, [1, ?]> a, state<tensor<fp16, [1, 8]>> cache, tensor<int32, [?, 2]> b)
    [FlexibleShapeInformation = tuple<tuple<string, dict<string, tensor<int32, [?]>>>, tuple<string, dict<string, list<tensor<int32, [2]>, ?>>>, tuple<string, dict<string, dict<string, tensor<int32, [?]>>>>>(
        (("DefaultShapes", {{"a", [1, 5]}, {"b", [4, 2]}}),
         ("RangeDims", {{"a", [[1, 1], [2, -1]]}}),
         ("EnumeratedShapes", {{"b", {{"1 long", [8, 2]}, {"2 short", [4, 2]}}}})))] {
    tensor<fp16, [1, 8]> y = read_state(input = cache)[name = string("y")];
} -> (y);)");
    const auto checkDescription = [&] {
        const auto description = readProgram(folder.path()).descriptions.at("main");
        ASSERT_EQ(description.inputDescriptionsByName.size(), 2u);
        const auto& a = *description.inputDescriptionsByName.at("a").multiArrayConstraint;
        EXPECT_EQ(a.shape, (Shape{1, 5}));
        EXPECT_EQ(a.sizeRanges, (std::vector<MLMultiArrayConstraint::SizeRange>{{1, 1}, {2, -1}}));
        EXPECT_EQ(a.dataType, MLMultiArrayDataType::float16);
        const auto& b = *description.inputDescriptionsByName.at("b").multiArrayConstraint;
        EXPECT_EQ(b.enumeratedShapes, (std::vector<Shape>{{4, 2}, {8, 2}})) << "the default first";
        EXPECT_EQ(description.stateDescriptionsByName.at("cache").multiArrayConstraint->shape, (Shape{1, 8}));
        EXPECT_EQ(description.outputDescriptionsByName.at("y").multiArrayConstraint->shape, (Shape{1, 8}));
    };
    checkDescription();
    // The metadata may lack the shape of an output, which the program has.
    folder.write("metadata.json", R"([{"author": "somebody", "userDefinedMetadata": {"rate": "16000"},
        "inputSchema": [{"name": "a", "type": "MultiArray", "dataType": "Float16", "shape": "[1, 5]", "isOptional": "0"},
                        {"name": "b", "type": "MultiArray", "dataType": "Int32", "shape": "[4, 2]", "isOptional": "1"}],
        "outputSchema": [{"name": "y", "type": "MultiArray", "dataType": "Float16", "shape": "[]"}],
        "stateSchema": [{"name": "cache", "type": "State", "dataType": "Float16", "shape": "[1, 8]"}]}])");
    checkDescription();
    const auto description = readProgram(folder.path()).descriptions.at("main");
    EXPECT_EQ(description.author, "somebody");
    EXPECT_EQ(description.creatorDefinedMetadata.at("rate"), "16000");
    EXPECT_TRUE(description.inputDescriptionsByName.at("b").isOptional);
}

TEST(ProgramReader, TakesTheBoundsOfFlexibleShapesFromTheMetadata) {
    const ModelFolder folder("func main<ios17>(tensor<fp32, [?, 4]> x) { } -> (x);");
    const auto ranges = [&] {
        return readProgram(folder.path()).functions[0].flexibleInputs.at("x").sizeRanges;
    };
    EXPECT_EQ(ranges(), (std::vector<MLMultiArrayConstraint::SizeRange>{{1, -1}, {4, 4}}))
        << "no metadata yet";
    folder.write("metadata.json", R"([{"inputSchema": [{"name": "x", "dataType": "Float32", "shape": "[1, 4]",
        "hasShapeFlexibility": "1", "shapeRange": "[[1, 32], [4, 4]]"}]}])");
    EXPECT_EQ(ranges(), (std::vector<MLMultiArrayConstraint::SizeRange>{{1, 32}, {4, 4}}));
}

TEST(ProgramReader, KeepsSeveralFunctionsApart) {
    const ModelFolder folder("func second<ios18>(tensor<fp32, [1]> x) { } -> (x);\n"
                             "func main<ios18>(tensor<fp32, [2]> x) { } -> (x);");
    folder.write("metadata.json", R"([{"version": "7", "functions": [
        {"name": "main", "inputSchema": [{"name": "x", "dataType": "Float16", "shape": "[2]"}]},
        {"name": "second", "inputSchema": [{"name": "x", "dataType": "Float32", "shape": "[1]"}]}]}])");
    const Program program = readProgram(folder.path());
    EXPECT_EQ(program.functions.at(0).name + " " + program.functions.at(1).name, "second main");
    const auto& main = program.descriptions.at("main");
    EXPECT_EQ(main.inputDescriptionsByName.at("x").multiArrayConstraint->dataType,
              MLMultiArrayDataType::float16);
    EXPECT_EQ(main.version, "7");
}

TEST(ProgramReader, ReadsTheWeightFile) {
    const ModelFolder folder(withWeights);
    EXPECT_EQ(problem(folder.path()), Reason::missing);
    std::filesystem::create_directory(folder.path() / "weights");
    folder.write("weights/weight.bin", weightFile());
    const auto constant = named(readProgram(folder.path()).functions[0], "w").constant;
    EXPECT_EQ(elements<std::uint16_t>(*constant), weights);
}

TEST(ProgramReader, RejectsDamagedWeightFiles) {
    const ModelFolder folder(withWeights);
    std::filesystem::create_directory(folder.path() / "weights");
    const std::string intact = weightFile();
    // Where the parts of the file's header and of the constant's record begin.
    constexpr int version = 4, mark = 64, elementType = 68, byteCount = 72, dataOffset = 80;
    const auto changed = [&](std::size_t offset, auto value) {
        std::string file = intact;
        std::memcpy(file.data() + offset, &value, sizeof value);
        return file;
    };
    const std::pair<const char*, std::string> damages[] = {
        {"empty", ""},
        {"cut in its header", intact.substr(0, 40)},
        {"cut in a record", intact.substr(0, 100)},
        {"cut in the data", intact.substr(0, 133)},
        {"another version", changed(version, std::uint32_t{1})},
        {"no mark", changed(mark, std::uint32_t{0})},
        {"another element type", changed(elementType, std::uint32_t{2})},
        {"too few bytes", changed(byteCount, std::uint64_t{4})},
        {"more bytes than the file", changed(byteCount, ~std::uint64_t{0})},
        {"data behind the file", changed(dataOffset, std::uint64_t{192})},
        {"data that wraps around", changed(dataOffset, ~std::uint64_t{63})},
        {"data that isn't aligned", changed(dataOffset, std::uint64_t{126})},
    };
    for (const auto& [name, content] : damages) {
        folder.write("weights/weight.bin", content);
        EXPECT_EQ(problem(folder.path()), Reason::damaged) << name;
    }
}

TEST(ProgramReader, RejectsInvalidProgramsWithTheReason) {
    const auto inMain = [](const std::string& statements, const std::string& results = "x") {
        return "func main<ios17>(tensor<fp32, [2]> x) {\n" + statements + "\n} -> (" + results + ");";
    };
    std::string nestedConditions = "tensor<fp32, [2]> y = relu(x = x);";
    for (int i = 0; i < 5000; ++i)
        nestedConditions = "bool y = cond(_true_fn = {" + nestedConditions + "} -> (x));";
    std::string nestedPaths;
    for (int i = 0; i < 100'000; ++i) nestedPaths += "string(BLOBFILE(path = ";
    const struct {
        std::string program;
        Reason reason;
        const char* text;
    } cases[] = {
        // The program begins with two lines of its own, and the function with another one.
        {inMain("tensor<fp32, [2]> y = relu(x = z);"), Reason::damaged, "line 4: \"z\" is not defined"},
        {inMain("", "y"), Reason::damaged, "\"y\" is not defined"},
        {inMain("tensor<fp32, [2]> x = relu(x = x);"), Reason::damaged, "defined twice"},
        {inMain("tensor<fp7, [2]> y = relu(x = x);"), Reason::unsupported, "\"fp7\""},
        {inMain("tensor<fp32, [2]> y = const()[val = tensor<fp32, [2]>([1])];"), Reason::damaged,
         "doesn't match its shape"},
        {inMain("int8 y = const()[val = int8(128)];"), Reason::damaged, "out of range"},
        {inMain("int8 y = const()[val = int8(1x)];"), Reason::damaged, "expected an integer"},
        {inMain("tensor<fp32, [9223372036854775807, 4]> y = const()[val = tensor<fp32, [9223372036854775807, "
                "4]>([])];"),
         Reason::damaged, "invalid shape"},
        {inMain("tensor<fp32, [1]> y = const()[val = tensor<fp32, [1]>(BLOBFILE(path = "
                "string(\"@model_path/../weight.bin\"), offset = uint64(64)))];"),
         Reason::damaged, "outside the model's folder"},
        {inMain(nestedConditions), Reason::damaged, "nested too deeply"},
        {inMain("string y = const()[val = " + nestedPaths + "];"), Reason::damaged, "expected"},
        {inMain("") + inMain(""), Reason::damaged, "defined twice"},
        {"", Reason::damaged, "no function"},
        {"func main<ios17>(tensor<fp32, [2]> x) {", Reason::damaged, "expected"},
    };
    for (const auto& [program, reason, part] : cases) {
        std::string text;
        EXPECT_EQ(problem(ModelFolder(program).path(), &text), reason) << part;
        EXPECT_NE(text.find(part), std::string::npos) << text;
    }
}

TEST(ProgramReader, RejectsMetadataThatContradictsTheProgram) {
    const ModelFolder folder("func main<ios17>(tensor<fp32, [2]> x) { } -> (x);");
    const char* const anotherShape =
        R"([{"inputSchema": [{"name": "x", "dataType": "Float32", "shape": "[3]"}]}])";
    const char* const anotherName =
        R"([{"inputSchema": [{"name": "y", "dataType": "Float32", "shape": "[2]"}]}])";
    const char* const cutOff = "[{";
    for (const char* metadata : {anotherShape, anotherName, cutOff}) {
        folder.write("metadata.json", metadata);
        EXPECT_EQ(problem(folder.path()), Reason::damaged) << metadata;
    }
}

TEST(ProgramReader, DistinguishesMissingProgramsFromOtherKindsOfModels) {
    const ModelFolder folder("");
    std::filesystem::remove(folder.path() / "model.mil");
    EXPECT_EQ(problem(folder.path()), Reason::missing);
    folder.write("model.espresso.net", "{}"); // the program of another kind of model
    EXPECT_EQ(problem(folder.path()), Reason::unsupported);
}
