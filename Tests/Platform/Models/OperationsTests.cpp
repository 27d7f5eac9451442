#include "Platform/Models/MLModel.h"
#include "Tests/Platform/Models/Damage.h"
#include "Tests/Platform/Models/ModelFolder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <fmt/format.h>
#include <functional>
#include <numeric>
#include <regex>
#include <sstream>
#include <string>
#include <vector>

using platform::MLDictionaryFeatureProvider;
using platform::MLFeatureValue;
using platform::MLModel;
using platform::MLMultiArray;

// Compares each operation with values that were computed with NumPy or by hand.

namespace {

/// Written as "x fp32 [2, 3] 1 2 3 | 4 5 6", or without the name for a result. The bars between rows, and
/// double ones between matrices, only help to read it.
struct Tensor {
    std::string name, elementType;
    MLMultiArray::Shape shape;
    std::vector<float> elements;

    MLMultiArray array() const { return MLMultiArray::ofFloats(shape, elements); }
    std::string type() const { return fmt::format("tensor<{}, [{}]>", elementType, fmt::join(shape, ", ")); }
    std::string asParameter() const { return type() + ' ' + name; }
    std::string asConstant() const {
        std::string text = asParameter() + " = const()[val = " + type() + "([";
        for (const float value : elements) {
            if (text.back() != '[') text += ", ";
            if (elementType == "bool")
                text += value != 0 ? "true" : "false";
            else
                text += elementType == "int32" ? std::to_string(static_cast<int>(value))
                                               : (std::ostringstream() << value).str();
        }
        return text + "])];\n";
    }
};

/// Reads tensors, written as described above, that are separated by semicolons. Skips the bars.
std::vector<Tensor> tensors(const std::string& text, bool areNamed) {
    std::vector<Tensor> result;
    std::istringstream list(text);
    for (std::string part; std::getline(list, part, ';');) {
        Tensor& tensor = result.emplace_back();
        std::istringstream words(part);
        if (areNamed) words >> tensor.name;
        words >> tensor.elementType;
        std::string shape;
        std::getline(words, shape, ']');
        const std::regex number("[0-9]+");
        for (std::sregex_iterator size(shape.begin(), shape.end(), number), end; size != end; ++size)
            tensor.shape.push_back(std::stoll(size->str()));
        for (std::string value; words >> value;)
            if (value != "|" && value != "||") tensor.elements.push_back(std::stof(value));
    }
    return result;
}

/// Different ways to write the same program, which take different code paths.
enum class Variant {
    parameters,      ///< the inputs become known only at prediction
    constants,       ///< the inputs are constants, and the results are computed when the model is loaded
    undeclaredSizes, ///< like `parameters`, but the program doesn't say how large the results are
};

/// A program with a single operation, and its inputs.
struct Sample {
    std::string program;
    MLDictionaryFeatureProvider inputs;
};

Sample makeSample(const char* operation, const std::vector<Tensor>& inputs,
                  const std::vector<Tensor>& results, Variant variant) {
    std::string constants;
    std::vector<std::string> parameters, declarations, names;
    std::map<std::string, MLFeatureValue> features;
    for (const Tensor& input : inputs) {
        if (variant == Variant::constants) {
            constants += input.asConstant();
            continue;
        }
        parameters.push_back(input.asParameter());
        features.emplace(input.name, input.array());
    }
    for (const Tensor& result : results) {
        names.push_back(fmt::format("r{}", names.size()));
        const std::vector<const char*> unknownSizes(result.shape.size(), "?");
        const std::string type =
            variant == Variant::undeclaredSizes
                ? fmt::format("tensor<{}, [{}]>", result.elementType, fmt::join(unknownSizes, ", "))
                : result.type();
        declarations.push_back(type + ' ' + names.back());
    }
    return {fmt::format("func main<ios17>({}) {{\n{}{} = {};\n}} -> ({});", fmt::join(parameters, ", "),
                        constants, fmt::join(declarations, ", "), operation, fmt::join(names, ", ")),
            MLDictionaryFeatureProvider(features)};
}

void expectResults(const Sample& sample, const std::vector<Tensor>& results) {
    const ModelFolder folder(sample.program);
    const auto output = MLModel(folder.path()).prediction(sample.inputs);
    for (std::size_t i = 0; i < results.size(); ++i) {
        const auto found = output->multiArray("r" + std::to_string(i));
        ASSERT_TRUE(found);
        EXPECT_EQ(found->shape(), results[i].shape);
        EXPECT_EQ(found->dataType(), results[i].elementType == "fp32"
                                         ? platform::MLMultiArrayDataType::float32
                                         : platform::MLMultiArrayDataType::int32);
        const std::vector<float> elements = found->toFloats();
        ASSERT_EQ(elements.size(), results[i].elements.size());
        for (std::size_t j = 0; j < elements.size(); ++j) {
            const float expected = results[i].elements[j];
            if (elements[j] == expected) continue; // infinities are equal, but never near
            EXPECT_NEAR(elements[j], expected, 1e-6 + 4e-6 * std::fabs(expected)) << "element " << j;
        }
    }
}

/// Damages the program and runs it. It may be refused or return anything, but mustn't crash.
void runDamaged(const Sample& sample) {
    static std::uint32_t seed = 0;
    const std::string program = Damage(seed++)(sample.program);
    SCOPED_TRACE(program);
    runOrRefuse([&] { MLModel(ModelFolder(program).path()).prediction(sample.inputs); });
}

struct Row {
    const char *operation, *inputs, *results;
};

void expectAll(const std::vector<Row>& rows) {
    for (const Row& row : rows)
        for (const Variant variant : {Variant::parameters, Variant::constants, Variant::undeclaredSizes}) {
            const std::vector<Tensor> inputs = tensors(row.inputs, /*areNamed=*/true),
                                      results = tensors(row.results, /*areNamed=*/false);
            const Sample sample = makeSample(row.operation, inputs, results, variant);
            SCOPED_TRACE(sample.program);
            try {
                expectResults(sample, results);
            } catch (const std::exception& error) {
                ADD_FAILURE() << error.what();
            }
            runDamaged(sample);
        }
}

} // namespace

TEST(Operations, ComputeElementwise) {
    expectAll({
        {"abs(x = x)", "x fp32 [2, 3] -2.5 -1 -0.5 | 0 0.5 3", "fp32 [2, 3] 2.5 1 0.5 | 0 0.5 3"},
        {"ceil(x = x)", "x fp32 [2, 3] -2.5 -1 -0.5 | 0 0.5 3", "fp32 [2, 3] -2 -1 0 | 0 1 3"},
        {"floor(x = x)", "x fp32 [2, 3] -2.5 -1 -0.5 | 0 0.5 3", "fp32 [2, 3] -3 -1 -1 | 0 0 3"},
        {"round(x = x)", "x fp32 [2, 3] -2.5 -1 -0.5 | 0 0.5 3", "fp32 [2, 3] -2 -1 0 | 0 0 3"},
        {"sign(x = x)", "x fp32 [2, 3] -2.5 -1 -0.5 | 0 0.5 3", "fp32 [2, 3] -1 -1 -1 | 0 1 1"},
        {"square(x = x)", "x fp32 [2, 3] -2.5 -1 -0.5 | 0 0.5 3", "fp32 [2, 3] 6.25 1 0.25 | 0 0.25 9"},
        {"cos(x = x)", "x fp32 [2, 3] -2.5 -1 -0.5 | 0 0.5 3",
         "fp32 [2, 3] -0.8011436 0.5403023 0.8775826 | 1 0.8775826 -0.9899925"},
        {"sin(x = x)", "x fp32 [2, 3] -2.5 -1 -0.5 | 0 0.5 3",
         "fp32 [2, 3] -0.5984721 -0.841471 -0.4794255 | 0 0.4794255 0.14112"},
        {"exp(x = x)", "x fp32 [2, 3] -2.5 -1 -0.5 | 0 0.5 3",
         "fp32 [2, 3] 0.082085 0.3678794 0.6065307 | 1 1.648721 20.08554"},
        {"exp2(x = x)", "x fp32 [2, 3] -2.5 -1 -0.5 | 0 0.5 3",
         "fp32 [2, 3] 0.1767767 0.5 0.7071068 | 1 1.414214 8"},
        {"tanh(x = x)", "x fp32 [2, 3] -2.5 -1 -0.5 | 0 0.5 3",
         "fp32 [2, 3] -0.9866143 -0.7615942 -0.4621172 | 0 0.4621172 0.9950548"},
        {"erf(x = x)", "x fp32 [2, 3] -2.5 -1 -0.5 | 0 0.5 3",
         "fp32 [2, 3] -0.999593 -0.8427008 -0.5204999 | 0 0.5204999 0.9999779"},
        {"abs(x = x)", "x int32 [4] -7 -3 0 4", "int32 [4] 7 3 0 4"},
        {"sign(x = x)", "x int32 [4] -7 -3 0 4", "int32 [4] -1 -1 0 1"},
        {"square(x = x)", "x int32 [4] -7 -3 0 4", "int32 [4] 49 9 0 16"},
        {"identity(x = x)", "x int32 [4] -7 -3 0 4", "int32 [4] -7 -3 0 4"},
        {"sqrt(x = x)", "x fp32 [3] 0.25 1 9", "fp32 [3] 0.5 1 3"},
        {"log(x = x)", "x fp32 [3] 0.25 1 1000", "fp32 [3] -1.386294 0 6.907755"},
        {"log(epsilon = fp32(0.5), x = x)", "x fp32 [2] 0 0.5", "fp32 [2] -0.6931472 0"},
        {"rsqrt(epsilon = fp32(0), x = x)", "x fp32 [3] 0.25 1 9", "fp32 [3] 2 1 0.3333333"},
        {"rsqrt(epsilon = fp32(7), x = x)", "x fp32 [3] 0.25 1 9", "fp32 [3] 0.3713907 0.3535534 0.25"},
        {"inverse(epsilon = fp32(1), x = x)", "x fp32 [3] 0.25 1 9", "fp32 [3] 0.8 0.5 0.1"},
        {"threshold(alpha = fp32(0.25), x = x)", "x fp32 [2, 3] -2.5 -1 -0.5 | 0 0.5 3",
         "fp32 [2, 3] 0.25 0.25 0.25 | 0.25 0.5 3"},
        {"clip(alpha = fp32(-1), beta = fp32(2), x = x)", "x fp32 [2, 3] -2.5 -1 -0.5 | 0 0.5 3",
         "fp32 [2, 3] -1 -1 -0.5 | 0 0.5 2"},
        {R"(cast(dtype = string("int32"), x = x))", "x fp32 [5] -2.7 -0.5 0.5 2.7 3e+09",
         "int32 [5] -2 0 0 2 2147483647"},
        {R"(cast(dtype = string("fp32"), x = x))", "x int32 [4] -7 -3 0 4", "fp32 [4] -7 -3 0 4"},
        {R"(cast(dtype = string("bool"), x = x))", "x fp32 [3] 0 0.5 -2", "bool [3] 0 1 1"},
        // A cast to 8 bits drops the higher bits: 300 - 256 = 44. A cast to 16 bits keeps every value,
        // because many models cast indices that may not fit.
        {R"(cast(dtype = string("uint8"), x = x))", "x int32 [3] -1 5 300", "int32 [3] 255 5 44"},
        {R"(cast(dtype = string("int16"), x = x))", "x int32 [3] -1 33000 480000",
         "int32 [3] -1 33000 480000"},
        {"logical_not(x = x)", "x bool [2] 0 1", "bool [2] 1 0"},
        {"add(x = x, y = y)", "x fp32 [2, 1, 3] 1 2 3 | 4 5 6; y fp32 [2, 1] 10 20",
         "fp32 [2, 2, 3] 11 12 13 | 21 22 23 || 14 15 16 | 24 25 26"},
        {"sub(x = x, y = y)", "x fp32 [2, 1, 3] 1 2 3 | 4 5 6; y fp32 [2, 1] 10 20",
         "fp32 [2, 2, 3] -9 -8 -7 | -19 -18 -17 || -6 -5 -4 | -16 -15 -14"},
        {"mul(x = x, y = y)", "x fp32 [2, 1, 3] 1 2 3 | 4 5 6; y fp32 [2, 1] 10 20",
         "fp32 [2, 2, 3] 10 20 30 | 20 40 60 || 40 50 60 | 80 100 120"},
        {"real_div(x = x, y = y)", "x fp32 [2, 1, 3] 1 2 3 | 4 5 6; y fp32 [2, 1] 10 20",
         "fp32 [2, 2, 3] 0.1 0.2 0.3 | 0.05 0.1 0.15 || 0.4 0.5 0.6 | 0.2 0.25 0.3"},
        {"maximum(x = x, y = y)", "x fp32 [2, 1, 3] 1 2 3 | 4 5 6; y fp32 [2, 1] 10 20",
         "fp32 [2, 2, 3] 10 10 10 | 20 20 20 || 10 10 10 | 20 20 20"},
        {"minimum(x = x, y = y)", "x fp32 [2, 1, 3] 1 2 3 | 4 5 6; y fp32 [2, 1] 10 20",
         "fp32 [2, 2, 3] 1 2 3 | 1 2 3 || 4 5 6 | 4 5 6"},
        {"sub(x = x, y = fp32(1))", "x fp32 [2, 3] -2.5 -1 -0.5 | 0 0.5 3",
         "fp32 [2, 3] -3.5 -2 -1.5 | -1 -0.5 2"},
        {"sub(x = fp32(1), y = x)", "x fp32 [2, 3] -2.5 -1 -0.5 | 0 0.5 3",
         "fp32 [2, 3] 3.5 2 1.5 | 1 0.5 -2"},
        {"floor_div(x = x, y = y)", "x fp32 [4] -7 -7 7 7; y fp32 [4] 2 -2 2 -2", "fp32 [4] -4 3 3 -4"},
        {"mod(x = x, y = y)", "x fp32 [4] -7 -7 7 7; y fp32 [4] 2 -2 2 -2", "fp32 [4] 1 -1 1 -1"},
        {"floor_div(x = x, y = y)", "x int32 [4] -7 -7 7 7; y int32 [4] 2 -2 2 -2", "int32 [4] -4 3 3 -4"},
        {"mod(x = x, y = y)", "x int32 [4] -7 -7 7 7; y int32 [4] 2 -2 2 -2", "int32 [4] 1 -1 1 -1"},
        // The quotient of integers is an integer, rounded towards zero.
        {"real_div(x = x, y = y)", "x int32 [4] -7 -7 7 7; y int32 [4] 2 -2 2 -2", "int32 [4] -3 3 3 -3"},
        // Dividing an integer by zero gives zero, and an overflow wraps around.
        {"floor_div(x = x, y = y)", "x int32 [2] 5 -2147483648; y int32 [2] 0 -1", "int32 [2] 0 -2147483648"},
        {"pow(x = x, y = y)", "x fp32 [4] 2 -2 9 3; y fp32 [4] 10 3 0.5 2", "fp32 [4] 1024 -8 3 9"},
        {"pow(x = x, y = fp32(2))", "x fp32 [2, 3] -2.5 -1 -0.5 | 0 0.5 3",
         "fp32 [2, 3] 6.25 1 0.25 | 0 0.25 9"},
        {"equal(x = x, y = y)", "x fp32 [3] 1 2 3; y fp32 [1] 2", "bool [3] 0 1 0"},
        {"not_equal(x = x, y = y)", "x fp32 [3] 1 2 3; y fp32 [1] 2", "bool [3] 1 0 1"},
        {"greater(x = x, y = y)", "x fp32 [3] 1 2 3; y fp32 [1] 2", "bool [3] 0 0 1"},
        {"greater_equal(x = x, y = y)", "x fp32 [3] 1 2 3; y fp32 [1] 2", "bool [3] 0 1 1"},
        {"less(x = x, y = y)", "x fp32 [3] 1 2 3; y fp32 [1] 2", "bool [3] 1 0 0"},
        {"less_equal(x = x, y = y)", "x fp32 [3] 1 2 3; y fp32 [1] 2", "bool [3] 1 1 0"},
        {"logical_and(x = x, y = y)", "x bool [4] 0 0 1 1; y bool [4] 0 1 0 1", "bool [4] 0 0 0 1"},
        {"logical_or(x = x, y = y)", "x bool [4] 0 0 1 1; y bool [4] 0 1 0 1", "bool [4] 0 1 1 1"},
        {"logical_xor(x = x, y = y)", "x bool [4] 0 0 1 1; y bool [4] 0 1 0 1", "bool [4] 0 1 1 0"},
        {"select(a = a, b = b, cond = cond)", "cond bool [2, 1] 1 0; a fp32 [3] 1 2 3; b fp32 [2, 1] 10 20",
         "fp32 [2, 3] 1 2 3 | 20 20 20"},
        {"select(a = a, b = fp32(-inf), cond = cond)", "cond bool [2] 1 0; a fp32 [2] 1 2",
         "fp32 [2] 1 -inf"},
        {"acos(x = x)", "x fp32 [5] -0.75 -0.25 0 0.5 0.9",
         "fp32 [5] 2.418858 1.823477 1.570796 1.047198 0.4510268"},
        {"asin(x = x)", "x fp32 [5] -0.75 -0.25 0 0.5 0.9",
         "fp32 [5] -0.8480621 -0.2526803 0 0.5235988 1.11977"},
        {"atan(x = x)", "x fp32 [5] -3 -1 0 2 3.6", "fp32 [5] -1.249046 -0.7853982 0 1.107149 1.299849"},
        {"atanh(x = x)", "x fp32 [5] -0.75 -0.25 0 0.5 0.9",
         "fp32 [5] -0.9729551 -0.2554128 0 0.5493061 1.472219"},
        {"cosh(x = x)", "x fp32 [5] -3 -1 0 2 3.6", "fp32 [5] 10.06766 1.543081 1 3.762196 18.31278"},
        {"sinh(x = x)", "x fp32 [5] -3 -1 0 2 3.6", "fp32 [5] -10.01787 -1.175201 0 3.62686 18.28546"},
        {"tan(x = x)", "x fp32 [5] -0.75 -0.25 0 0.5 0.9",
         "fp32 [5] -0.9315965 -0.2553419 0 0.5463025 1.260158"},
    });
}

TEST(Operations, ComputeActivations) {
    expectAll({
        {"relu(x = x)", "x fp32 [2, 3] -2.5 -1 -0.5 | 0 0.5 3", "fp32 [2, 3] 0 0 0 | 0 0.5 3"},
        {"relu6(x = x)", "x fp32 [2, 3] -7.5 -3 -1.5 | 0 1.5 9", "fp32 [2, 3] 0 0 0 | 0 1.5 6"},
        {"leaky_relu(alpha = fp32(0.1), x = x)", "x fp32 [2, 3] -2.5 -1 -0.5 | 0 0.5 3",
         "fp32 [2, 3] -0.25 -0.1 -0.05 | 0 0.5 3"},
        {"elu(alpha = fp32(2), x = x)", "x fp32 [2, 3] -2.5 -1 -0.5 | 0 0.5 3",
         "fp32 [2, 3] -1.83583 -1.264241 -0.7869387 | 0 0.5 3"},
        {"gelu(x = x)", "x fp32 [2, 3] -2.5 -1 -0.5 | 0 0.5 3",
         "fp32 [2, 3] -0.01552416 -0.1586553 -0.1542688 | 0 0.3457312 2.99595"},
        {R"(gelu(mode = string("TANH_APPROXIMATION"), x = x))", "x fp32 [2, 3] -2.5 -1 -0.5 | 0 0.5 3",
         "fp32 [2, 3] -0.01508427 -0.158808 -0.154286 | 0 0.345714 2.996363"},
        {R"(gelu(mode = string("SIGMOID_APPROXIMATION"), x = x))", "x fp32 [2, 3] -2.5 -1 -0.5 | 0 0.5 3",
         "fp32 [2, 3] -0.03498617 -0.1542042 -0.1496116 | 0 0.3503884 2.981929"},
        {"sigmoid(x = x)", "x fp32 [2, 3] -2.5 -1 -0.5 | 0 0.5 3",
         "fp32 [2, 3] 0.07585818 0.2689414 0.3775407 | 0.5 0.6224593 0.9525741"},
        {"sigmoid_hard(alpha = fp32(0.2), beta = fp32(0.5), x = x)", "x fp32 [2, 3] -2.5 -1 -0.5 | 0 0.5 3",
         "fp32 [2, 3] 0 0.3 0.4 | 0.5 0.6 1"},
        {"silu(x = x)", "x fp32 [2, 3] -2.5 -1 -0.5 | 0 0.5 3",
         "fp32 [2, 3] -0.1896455 -0.2689414 -0.1887703 | 0 0.3112297 2.857722"},
        {"softplus(x = x)", "x fp32 [2, 3] -2.5 -1 -0.5 | 0 0.5 3",
         "fp32 [2, 3] 0.07888973 0.3132617 0.474077 | 0.6931472 0.974077 3.048587"},
        {"softsign(x = x)", "x fp32 [2, 3] -2.5 -1 -0.5 | 0 0.5 3",
         "fp32 [2, 3] -0.7142857 -0.5 -0.3333333 | 0 0.3333333 0.75"},
        {"prelu(alpha = alpha, x = x)", "x fp32 [1, 2, 2] -1 2 | -3 4; alpha fp32 [2] 0.5 0.25",
         "fp32 [1, 2, 2] -0.5 2 | -0.75 4"},
        {"softmax(axis = int32(-1), x = x)", "x fp32 [2, 3] -2.5 -1 -0.5 | 0 0.5 3",
         "fp32 [2, 3] 0.07769558 0.3482074 0.574097 | 0.04398648 0.07252145 0.8834921"},
        {"softmax(axis = int32(0), x = x)", "x fp32 [2, 3] -2.5 -1 -0.5 | 0 0.5 3",
         "fp32 [2, 3] 0.07585818 0.1824255 0.02931223 | 0.9241418 0.8175745 0.9706878"},
        {"softmax(axis = int32(-1), x = x)", "x fp32 [3] 1 -inf 1", "fp32 [3] 0.5 0 0.5"},
        {"linear_activation(alpha = fp32(2), beta = fp32(-1), x = x)", "x fp32 [2] 3 0.25",
         "fp32 [2] 5 -0.5"},
        {"softplus_parametric(alpha = tensor<fp32, [2]>([2, 0.5]), beta = tensor<fp32, [2]>([1, 3]), x = x)",
         "x fp32 [2, 2, 2] -2 0.5 | 1 3 || 0 -1 | 0.25 40",
         "fp32 [2, 2, 2] 0.253856 1.948154 | 1.524294 4.500062 || 1.386294 0.6265234 | 0.5684355 60"},
        {"thresholded_relu(alpha = fp32(0.5), x = x)", "x fp32 [4] -1 0.25 0.5 2", "fp32 [4] 0 0 0.5 2"},
        {"clamped_relu(alpha = fp32(0.5), beta = fp32(1), x = x)", "x fp32 [4] -1 0.25 1 2",
         "fp32 [4] -0.5 0.25 1 1"},
        {"scaled_tanh(alpha = fp32(2), beta = fp32(0.5), x = x)", "x fp32 [3] -1 0 3",
         "fp32 [3] -0.92423431 0 1.81029651"},
    });
}

TEST(Operations, ComputeReductions) {
    expectAll({
        {"reduce_sum(axes = tensor<int32, [1]>([1]), keep_dims = bool(false), x = x)",
         "x fp32 [2, 3, 2] 1 -2 | 3 4 | 5 0.5 || 7 8 | -9 10 | 11 12", "fp32 [2, 2] 9 2.5 | 9 30"},
        {"reduce_sum(axes = tensor<int32, [2]>([0, -1]), keep_dims = bool(true), x = x)",
         "x fp32 [2, 3, 2] 1 -2 | 3 4 | 5 0.5 || 7 8 | -9 10 | 11 12", "fp32 [1, 3, 1] 14 8 28.5"},
        {"reduce_mean(axes = tensor<int32, [1]>([1]), keep_dims = bool(false), x = x)",
         "x fp32 [2, 3, 2] 1 -2 | 3 4 | 5 0.5 || 7 8 | -9 10 | 11 12", "fp32 [2, 2] 3 0.8333333 | 3 10"},
        {"reduce_mean(axes = tensor<int32, [2]>([0, -1]), keep_dims = bool(true), x = x)",
         "x fp32 [2, 3, 2] 1 -2 | 3 4 | 5 0.5 || 7 8 | -9 10 | 11 12", "fp32 [1, 3, 1] 3.5 2 7.125"},
        {"reduce_max(axes = tensor<int32, [1]>([1]), keep_dims = bool(false), x = x)",
         "x fp32 [2, 3, 2] 1 -2 | 3 4 | 5 0.5 || 7 8 | -9 10 | 11 12", "fp32 [2, 2] 5 4 | 11 12"},
        {"reduce_max(axes = tensor<int32, [2]>([0, -1]), keep_dims = bool(true), x = x)",
         "x fp32 [2, 3, 2] 1 -2 | 3 4 | 5 0.5 || 7 8 | -9 10 | 11 12", "fp32 [1, 3, 1] 8 10 12"},
        {"reduce_min(axes = tensor<int32, [1]>([1]), keep_dims = bool(false), x = x)",
         "x fp32 [2, 3, 2] 1 -2 | 3 4 | 5 0.5 || 7 8 | -9 10 | 11 12", "fp32 [2, 2] 1 -2 | -9 8"},
        {"reduce_min(axes = tensor<int32, [2]>([0, -1]), keep_dims = bool(true), x = x)",
         "x fp32 [2, 3, 2] 1 -2 | 3 4 | 5 0.5 || 7 8 | -9 10 | 11 12", "fp32 [1, 3, 1] -2 -9 0.5"},
        {"reduce_prod(axes = tensor<int32, [1]>([1]), keep_dims = bool(false), x = x)",
         "x fp32 [2, 3, 2] 1 -2 | 3 4 | 5 0.5 || 7 8 | -9 10 | 11 12", "fp32 [2, 2] 15 -4 | -693 960"},
        {"reduce_prod(axes = tensor<int32, [2]>([0, -1]), keep_dims = bool(true), x = x)",
         "x fp32 [2, 3, 2] 1 -2 | 3 4 | 5 0.5 || 7 8 | -9 10 | 11 12", "fp32 [1, 3, 1] -112 -1080 330"},
        {"reduce_l1_norm(axes = tensor<int32, [1]>([1]), keep_dims = bool(false), x = x)",
         "x fp32 [2, 3, 2] 1 -2 | 3 4 | 5 0.5 || 7 8 | -9 10 | 11 12", "fp32 [2, 2] 9 6.5 | 27 30"},
        {"reduce_l1_norm(axes = tensor<int32, [2]>([0, -1]), keep_dims = bool(true), x = x)",
         "x fp32 [2, 3, 2] 1 -2 | 3 4 | 5 0.5 || 7 8 | -9 10 | 11 12", "fp32 [1, 3, 1] 18 26 28.5"},
        {"reduce_l2_norm(axes = tensor<int32, [1]>([1]), keep_dims = bool(false), x = x)",
         "x fp32 [2, 3, 2] 1 -2 | 3 4 | 5 0.5 || 7 8 | -9 10 | 11 12",
         "fp32 [2, 2] 5.91608 4.5 | 15.84298 17.54993"},
        {"reduce_l2_norm(axes = tensor<int32, [2]>([0, -1]), keep_dims = bool(true), x = x)",
         "x fp32 [2, 3, 2] 1 -2 | 3 4 | 5 0.5 || 7 8 | -9 10 | 11 12",
         "fp32 [1, 3, 1] 10.86278 14.3527 17.03673"},
        {"reduce_sum_square(axes = tensor<int32, [1]>([1]), keep_dims = bool(false), x = x)",
         "x fp32 [2, 3, 2] 1 -2 | 3 4 | 5 0.5 || 7 8 | -9 10 | 11 12", "fp32 [2, 2] 35 20.25 | 251 308"},
        {"reduce_sum_square(axes = tensor<int32, [2]>([0, -1]), keep_dims = bool(true), x = x)",
         "x fp32 [2, 3, 2] 1 -2 | 3 4 | 5 0.5 || 7 8 | -9 10 | 11 12", "fp32 [1, 3, 1] 118 206 290.25"},
        {"reduce_log_sum_exp(axes = tensor<int32, [1]>([1]), keep_dims = bool(false), x = x)",
         "x fp32 [2, 3, 2] 1 -2 | 3 4 | 5 0.5 || 7 8 | -9 10 | 11 12",
         "fp32 [2, 2] 5.142932 4.032154 | 11.01815 12.14293"},
        {"reduce_log_sum_exp(axes = tensor<int32, [2]>([0, -1]), keep_dims = bool(true), x = x)",
         "x fp32 [2, 3, 2] 1 -2 | 3 4 | 5 0.5 || 7 8 | -9 10 | 11 12",
         "fp32 [1, 3, 1] 8.313961 10.00338 12.31394"},
        {"reduce_sum(x = x)", "x int32 [4] -7 -3 0 4", "int32 [] -6"},
        {"reduce_log_sum(axes = tensor<int32, [1]>([0]), x = x)", "x fp32 [2] 1 3", "fp32 [] 1.38629436"},
        {"reduce_log_sum_exp(axes = tensor<int32, [1]>([0]), x = x)", "x fp32 [2] 1000 1000",
         "fp32 [] 1000.693"},
        {"reduce_argmax(axis = int32(1), keep_dims = bool(false), x = x)", "x fp32 [2, 3] 3 1 3 | 0 5 5",
         "int32 [2] 0 1"},
        {"reduce_argmin(axis = int32(0), keep_dims = bool(true), x = x)", "x fp32 [2, 3] 3 1 3 | 0 5 5",
         "int32 [1, 3] 1 0 0"},
        {"cumsum(axis = int32(1), x = x)", "x fp32 [2, 3] 3 1 3 | 0 5 5", "fp32 [2, 3] 3 4 7 | 0 5 10"},
        {"cumsum(axis = int32(0), exclusive = bool(true), reverse = bool(true), x = x)", "x int32 [3] 1 2 3",
         "int32 [3] 5 3 0"},
        {"topk(ascending = bool(false), axis = int32(1), k = int32(2), x = x)",
         "x fp32 [2, 4] 3 -1 2 3 | 0 5 -4 1", "fp32 [2, 2] 3 3 | 5 1; int32 [2, 2] 0 3 | 1 3"},
        {"topk(ascending = bool(true), axis = int32(0), k = int32(1), x = x)",
         "x fp32 [2, 4] 3 -1 2 3 | 0 5 -4 1", "fp32 [1, 4] 0 -1 -4 1; int32 [1, 4] 1 0 1 1"},
        {"argsort(ascending = bool(true), axis = int32(-1), x = x)", "x fp32 [2, 4] 3 -1 2 3 | 0 5 -4 1",
         "int32 [2, 4] 1 2 0 3 | 2 0 3 1"},
        // By default, the greatest comes first.
        {"argsort(axis = int32(-1), x = x)", "x int32 [4] -7 -3 0 4", "int32 [4] 3 2 1 0"},
    });
}

TEST(Operations, MoveData) {
    expectAll({
        // In a new shape, 0 copies the size at the same place in x, counted from the end. -1 takes what
        // remains.
        {"reshape(shape = tensor<int32, [3]>([0, -1, 1]), x = x)",
         "x fp32 [2, 3, 2] 0 1 | 2 3 | 4 5 || 6 7 | 8 9 | 10 11", "fp32 [2, 6, 1] 0 1 2 3 4 5 6 7 8 9 10 11"},
        {"reshape(shape = tensor<int32, [2]>([0, -1]), x = x)",
         "x fp32 [2, 3, 2] 0 1 | 2 3 | 4 5 || 6 7 | 8 9 | 10 11",
         "fp32 [3, 4] 0 1 2 3 | 4 5 6 7 | 8 9 10 11"},
        {"expand_dims(axes = tensor<int32, [2]>([0, -1]), x = x)", "x fp32 [2, 3] 0 1 2 | 3 4 5",
         "fp32 [1, 2, 3, 1] 0 1 2 3 4 5"},
        {"squeeze(axes = tensor<int32, [1]>([-1]), x = x)", "x fp32 [1, 2, 1] 1 2", "fp32 [1, 2] 1 2"},
        {"flatten2d(axis = int32(2), x = x)", "x fp32 [2, 3, 2] 0 1 | 2 3 | 4 5 || 6 7 | 8 9 | 10 11",
         "fp32 [6, 2] 0 1 | 2 3 | 4 5 | 6 7 | 8 9 | 10 11"},
        {"shape(x = x)", "x fp32 [2, 3, 2] 0 1 | 2 3 | 4 5 || 6 7 | 8 9 | 10 11", "int32 [3] 2 3 2"},
        {"transpose(perm = tensor<int32, [3]>([2, 0, 1]), x = x)",
         "x fp32 [2, 3, 2] 0 1 | 2 3 | 4 5 || 6 7 | 8 9 | 10 11",
         "fp32 [2, 2, 3] 0 2 4 | 6 8 10 || 1 3 5 | 7 9 11"},
        {"transpose(perm = tensor<int32, [3]>([1, 0, -1]), x = x)", "x fp32 [1, 3, 2] 0 1 | 2 3 | 4 5",
         "fp32 [3, 1, 2] 0 1 | 2 3 | 4 5"},
        {"reverse(axes = tensor<int32, [2]>([0, 2]), x = x)",
         "x fp32 [2, 3, 2] 0 1 | 2 3 | 4 5 || 6 7 | 8 9 | 10 11",
         "fp32 [2, 3, 2] 7 6 | 9 8 | 11 10 || 1 0 | 3 2 | 5 4"},
        {"tile(reps = tensor<int32, [2]>([2, 2]), x = x)", "x fp32 [1, 2] 1 2",
         "fp32 [2, 4] 1 2 1 2 | 1 2 1 2"},
        {"sliding_windows(axis = int32(0), size = int32(3), stride = int32(2), x = x)",
         "x fp32 [7] 0 1 2 3 4 5 6", "fp32 [3, 3] 0 1 2 | 2 3 4 | 4 5 6"},
        {"concat(axis = int32(1), interleave = bool(false), values = (x, y))",
         "x fp32 [2, 2] 7 8 | 9 10; y fp32 [2, 1] 1 2", "fp32 [2, 3] 7 8 1 | 9 10 2"},
        {"concat(axis = int32(0), values = (x, y, z))", "x int32 [] 3; y int32 [] -1; z int32 [] 7",
         "int32 [3] 3 -1 7"},
        {"concat(axis = int32(-1), interleave = bool(true), values = (x, y))",
         "x fp32 [2, 2] 7 8 | 9 10; y fp32 [2, 2] 17 18 | 19 20", "fp32 [2, 4] 7 17 8 18 | 9 19 10 20"},
        {"stack(axis = int32(1), values = (x, y))", "x fp32 [2, 2] 7 8 | 9 10; y fp32 [2, 2] 17 18 | 19 20",
         "fp32 [2, 2, 2] 7 8 | 17 18 || 9 10 | 19 20"},
        {"split(axis = int32(0), num_splits = int32(2), x = x)", "x fp32 [2, 2] 7 8 | 9 10",
         "fp32 [1, 2] 7 8; fp32 [1, 2] 9 10"},
        {"split(axis = int32(1), split_sizes = tensor<int32, [2]>([1, 2]), x = x)",
         "x fp32 [2, 3] 0 1 2 | 3 4 5", "fp32 [2, 1] 0 3; fp32 [2, 2] 1 2 | 4 5"},
        {"slice_by_index(begin = tensor<int32, [2]>([0, -2]), end = tensor<int32, [2]>([2, 3]), x = x)",
         "x fp32 [2, 3] 0 1 2 | 3 4 5", "fp32 [2, 2] 1 2 | 4 5"},
        // Takes row 1, every other element from the last to the first. `end_mask` stands for "as far as
        // possible".
        {"slice_by_index(begin = tensor<int32, [2]>([1, 2]), end = tensor<int32, [2]>([0, 0]), "
         "end_mask = tensor<bool, [2]>([false, true]), squeeze_mask = tensor<bool, [2]>([true, false]), "
         "stride = tensor<int32, [2]>([1, -2]), x = x)",
         "x fp32 [2, 3] 0 1 2 | 3 4 5", "fp32 [2] 5 3"},
        // `begin_mask` stands for "from the beginning".
        {"slice_by_index(begin = tensor<int32, [1]>([5]), begin_mask = tensor<bool, [1]>([true]), "
         "end = tensor<int32, [1]>([-1]), stride = tensor<int32, [1]>([2]), x = x)",
         "x fp32 [6] 0 1 2 3 4 5", "fp32 [3] 0 2 4"},
        {"slice_by_size(begin = tensor<int32, [2]>([0, 1]), size = tensor<int32, [2]>([-1, 2]), x = x)",
         "x fp32 [2, 3] 0 1 2 | 3 4 5", "fp32 [2, 2] 1 2 | 4 5"},
        {"slice_by_size(begin = begin, size = tensor<int32, [2]>([2, 1]), x = x)",
         "x fp32 [2, 3] 0 1 2 | 3 4 5; begin int32 [2] 0 2", "fp32 [2, 1] 2 5"},
        {"slice_update(begin = begin, end = end, update = update, x = x)",
         "x fp32 [2, 3] 0 1 2 | 3 4 5; update fp32 [2, 2] 70 80 | 90 100; begin int32 [2] 0 1; "
         "end int32 [2] 2 3",
         "fp32 [2, 3] 0 70 80 | 3 90 100"},
        {R"(pad(constant_val = fp32(9), mode = string("constant"), pad = tensor<int32, [4]>([1, 0, 0, 2]), x = x))",
         "x fp32 [2, 2] 7 8 | 9 10", "fp32 [3, 4] 9 9 9 9 | 7 8 9 9 | 9 10 9 9"},
        {R"(pad(mode = string("reflect"), pad = tensor<int32, [2]>([2, 1]), x = x))",
         "x fp32 [2, 3] 0 1 2 | 3 4 5", "fp32 [2, 6] 2 1 0 1 2 1 | 5 4 3 4 5 4"},
        {R"(pad(mode = string("replicate"), pad = tensor<int32, [4]>([0, 1, 1, 1]), x = x))",
         "x fp32 [2, 2] 7 8 | 9 10", "fp32 [3, 4] 7 7 8 8 | 9 9 10 10 | 9 9 10 10"},
        {"fill(shape = tensor<int32, [2]>([1, 3]), value = fp32(2.5))", "", "fp32 [1, 3] 2.5 2.5 2.5"},
        {"fill_like(ref_tensor = x, value = int32(4))", "x fp32 [2, 2] 7 8 | 9 10", "int32 [2, 2] 4 4 | 4 4"},
        {"range_1d(end = int32(10), start = int32(1), step = int32(4))", "", "int32 [3] 1 5 9"},
        {"range_1d(end = fp32(0), start = fp32(1), step = fp32(-0.4))", "", "fp32 [3] 1 0.6 0.2"},
        {"one_hot(indices = x, off_value = fp32(-1), on_value = fp32(1), one_hot_vector_size = int32(3))",
         "x int32 [2] 2 0", "fp32 [2, 3] -1 -1 1 | 1 -1 -1"},
        {"one_hot(axis = int32(0), indices = x, one_hot_vector_size = int32(3))", "x int32 [2] 2 0",
         "int32 [3, 2] 0 1 | 0 0 | 1 0"},
        {"non_zero(x = x)", "x fp32 [2, 2] 0 3 | 0.5 0", "int32 [2, 2] 0 1 | 1 0"},
        {"band_part(lower = int32(0), upper = int32(-1), x = x)", "x fp32 [3, 3] 1 2 3 | 4 5 6 | 7 8 9",
         "fp32 [3, 3] 1 2 3 | 0 5 6 | 0 0 9"},
        {"band_part(lower = int32(1), upper = int32(0), x = x)", "x fp32 [3, 3] 1 2 3 | 4 5 6 | 7 8 9",
         "fp32 [3, 3] 1 0 0 | 4 5 0 | 0 8 9"},
        {"crop(crop_height = tensor<int32, [2]>([1, 0]), crop_width = tensor<int32, [2]>([1, 1]), x = x)",
         "x fp32 [1, 2, 4] 0 1 2 3 | 4 5 6 7", "fp32 [1, 1, 2] 5 6"},
        {"pixel_shuffle(upscale_factor = int32(2), x = x)",
         "x fp32 [1, 4, 2, 2] 0 1 | 2 3 || 4 5 | 6 7 || 8 9 | 10 11 || 12 13 | 14 15",
         "fp32 [1, 1, 4, 4] 0 4 1 5 | 8 12 9 13 | 2 6 3 7 | 10 14 11 15"},
        {"pixel_unshuffle(downscale_factor = uint32(2), x = x)",
         "x fp32 [1, 1, 4, 4] 0 4 1 5 | 8 12 9 13 | 2 6 3 7 | 10 14 11 15",
         "fp32 [1, 4, 2, 2] 0 1 | 2 3 || 4 5 | 6 7 || 8 9 | 10 11 || 12 13 | 14 15"},
        // 2.500004 is a rounded ratio of two sizes. It makes 5 of 2, like 2.5.
        {"upsample_nearest_neighbor(scale_factor_height = fp32(2.500004), scale_factor_width = fp32(0.7), "
         "x = x)",
         "x int32 [1, 2, 3] 0 1 5 | 3 4 8", "int32 [1, 5, 2] 0 1 | 0 1 | 0 1 | 3 4 | 3 4"},
        {"upsample_nearest_neighbor(scale_factor_width = fp32(1.7), x = x)",
         "x fp32 [1, 1, 11] 0 1 2 3 4 5 6 7 8 9 10", "fp32 [1, 1, 18] 0 0 1 1 2 2 3 4 4 5 5 6 7 7 8 8 9 10"},
        {"resize_nearest_neighbor(target_size_height = int32(1), target_size_width = int32(5), x = x)",
         "x fp32 [1, 2, 2] 1 2 | 3 4", "fp32 [1, 1, 5] 1 1 1 2 2"},
        {"resize_bilinear(target_size_height = int32(2), target_size_width = int32(4), x = x)",
         "x fp32 [1, 2, 2] 0 2 | 4 8", "fp32 [1, 2, 4] 0 1 2 2 | 4 6 8 8"},
        {"resize_bilinear(sampling_mode = string(\"UNALIGN_CORNERS\"), target_size_height = int32(2), "
         "target_size_width = int32(4), x = x)",
         "x fp32 [1, 2, 2] 0 2 | 4 8", "fp32 [1, 2, 4] 0 0.5 1.5 2 | 4 5 7 8"},
        {"upsample_bilinear(scale_factor_height = int32(2), scale_factor_width = fp32(1.67), x = x)",
         "x fp32 [1, 2, 3] 0 1.5 5 | 3 4.5 8",
         "fp32 [1, 4, 5] 0 0.75 1.5 3.25 5 | 1 1.75 2.5 4.25 6 | 2 2.75 3.5 5.25 7 | 3 3.75 4.5 6.25 8"},
        {"upsample_bilinear(align_corners = bool(false), scale_factor_height = int32(2), "
         "scale_factor_width = fp32(1.67), x = x)",
         "x fp32 [1, 2, 3] 0 1.5 5 | 3 4.5 8",
         "fp32 [1, 4, 5] 0 0.59730536 1.4955089 3.5853293 5 | 0.75 1.3473053 2.2455089 4.3353295 5.75 | "
         "2.25 2.8473053 3.7455089 5.8353295 7.25 | 3 3.5973053 4.4955091 6.5853295 8"},
        {"upsample_bilinear(align_corners = bool(false), half_pixel_centers = bool(false), "
         "scale_factor_height = int32(2), scale_factor_width = fp32(1.67), x = x)",
         "x fp32 [1, 2, 3] 0 1.5 5 | 3 4.5 8",
         "fp32 [1, 4, 5] 0 0.8982036 2.1916169 4.2874253 5 | 1.5 2.3982036 3.6916169 5.7874253 6.5 | "
         "3 3.8982036 5.1916169 7.2874253 8 | 3 3.8982036 5.1916169 7.2874253 8"},
    });
}

TEST(Operations, GatherAndScatter) {
    expectAll({
        {"gather(axis = int32(0), indices = indices, x = x)",
         "x fp32 [3, 2] 0 3 | 1 4 | 2 5; indices int32 [2] -1 0", "fp32 [2, 2] 2 5 | 0 3"},
        {"gather(axis = int32(1), indices = indices, x = x)",
         "x fp32 [2, 3, 2] 0 1 | 2 3 | 4 5 || 6 7 | 8 9 | 10 11; indices int32 [1, 2] 2 0",
         "fp32 [2, 1, 2, 2] 4 5 | 0 1 || 10 11 | 6 7"},
        {"gather(axis = int32(1), batch_dims = int32(1), indices = indices, x = x)",
         "x fp32 [2, 3] 0 1 2 | 3 4 5; indices int32 [2, 2] 2 0 | 1 1", "fp32 [2, 2] 2 0 | 4 4"},
        {"gather(axis = int32(0), indices = indices, x = x)",
         "x fp32 [2, 3] 0 1 2 | 3 4 5; indices int32 [] 1", "fp32 [3] 3 4 5"},
        {"gather_along_axis(axis = int32(0), indices = indices, x = x)",
         "x fp32 [2, 3] 0 1 2 | 3 4 5; indices int32 [1, 3] 1 0 -1", "fp32 [1, 3] 3 1 5"},
        {"gather_nd(indices = indices, x = x)",
         "x fp32 [2, 3, 2] 0 1 | 2 3 | 4 5 || 6 7 | 8 9 | 10 11; indices int32 [2, 2] 1 2 | 0 -1",
         "fp32 [2, 2] 10 11 | 4 5"},
        {"gather_nd(batch_dims = int32(1), indices = indices, x = x)",
         "x fp32 [2, 3, 2] 0 1 | 2 3 | 4 5 || 6 7 | 8 9 | 10 11; indices int32 [2, 1] 2 0",
         "fp32 [2, 2] 4 5 | 6 7"},
        {R"(scatter(axis = int32(1), data = data, indices = indices, mode = string("add"), updates = updates))",
         "data fp32 [2, 3] 0 1 2 | 3 4 5; indices int32 [2] 2 0; updates fp32 [2, 2] 10 20 | 30 40",
         "fp32 [2, 3] 20 1 12 | 43 4 35"},
        {R"(scatter_along_axis(axis = int32(1), data = data, indices = indices, mode = string("update"), updates = updates))",
         "data fp32 [2, 3] 0 1 2 | 3 4 5; indices int32 [2, 1] 1 0; updates fp32 [2, 1] 7 8",
         "fp32 [2, 3] 0 7 2 | 8 4 5"},
        {R"(scatter_nd(data = tensor<fp32, [2, 2]>([[0, 0], [0, 0]]), indices = indices, mode = string("update"), updates = updates))",
         "indices int32 [2, 2] 0 1 | 1 0; updates fp32 [2] 5 6", "fp32 [2, 2] 0 5 | 6 0"},
        {R"(scatter_nd(data = data, indices = indices, mode = string("max"), updates = updates))",
         "data int32 [2, 3] 0 1 2 | 3 4 5; indices int32 [2, 2] 1 2 | 0 1; updates int32 [2] 9 -5",
         "int32 [2, 3] 0 1 2 | 3 4 9"},
    });
}

TEST(Operations, NormalizeAndPool) {
    expectAll({
        {"batch_norm(beta = b, epsilon = fp32(0), gamma = g, mean = m, variance = v, x = x)",
         "x fp32 [2, 2, 2] 1 3 | 10 20 || 5 5 | 0 4; m fp32 [2] 1 2; v fp32 [2] 4 25; g fp32 [2] 2 1; "
         "b fp32 [2] 0 100",
         "fp32 [2, 2, 2] 0 2 | 101.6 103.6 || 4 4 | 99.6 100.4"},
        {"instance_norm(beta = b, epsilon = fp32(0.5), gamma = g, x = x)",
         "x fp32 [2, 2, 2] 1 3 | 10 20 || 5 5 | 0 4; g fp32 [2] 2 1; b fp32 [2] 0 100",
         "fp32 [2, 2, 2] -1.632993 1.632993 | 99.00985 100.9901 || 0 0 | 99.05719 100.9428"},
        {"layer_norm(axes = tensor<int32, [1]>([0]), epsilon = fp32(0.1), gamma = g, "
         "x = tensor<fp32, [3]>([0, 1, 2]))",
         "g fp32 [3] 1 2 3", "fp32 [3] -1.14208 0 3.426241"},
        {"layer_norm(axes = tensor<int32, [1]>([-1]), beta = b, epsilon = fp32(0.1), gamma = g, x = x)",
         "x fp32 [2, 3] 0 1 2 | 3 4 5; g fp32 [3] 1 2 3; b fp32 [3] 0 10 20",
         "fp32 [2, 3] -1.14208 10 23.42624 | -1.14208 10 23.42624"},
        {"layer_norm(axes = tensor<int32, [1]>([1]), epsilon = fp32(0.1), gamma = g, x = x)",
         "x fp32 [2, 2, 2] 1 3 | 10 20 || 5 5 | 0 4; g fp32 [2] 1 2",
         "fp32 [2, 2, 2] -0.99754 -0.9993087 | 1.99508 1.998617 || "
         "0.9920947 0.8451543 | -1.984189 -1.690309"},
        {"l2_norm(epsilon = fp32(0), x = x)", "x fp32 [2, 1, 1, 2] 3 4 | 0 2",
         "fp32 [2, 1, 1, 2] 0.6 0.8 | 0 1"},
        {R"(max_pool(kernel_sizes = tensor<int32, [2]>([2, 2]), pad_type = string("valid"), strides = tensor<int32, [2]>([1, 1]), x = x))",
         "x fp32 [1, 1, 3, 3] 1 2 3 | 4 5 6 | 7 8 9", "fp32 [1, 1, 2, 2] 5 6 | 8 9"},
        {R"(max_pool(ceil_mode = bool(true), kernel_sizes = tensor<int32, [2]>([2, 2]), pad_type = string("valid"), strides = tensor<int32, [2]>([2, 2]), x = x))",
         "x fp32 [1, 1, 3, 3] 1 2 3 | 4 5 6 | 7 8 9", "fp32 [1, 1, 2, 2] 5 6 | 8 9"},
        {R"(avg_pool(kernel_sizes = tensor<int32, [1]>([3]), pad = tensor<int32, [2]>([1, 1]), pad_type = string("custom"), strides = tensor<int32, [1]>([2]), x = x))",
         "x fp32 [1, 1, 3] 3 6 9", "fp32 [1, 1, 2] 3 5"},
        {R"(avg_pool(exclude_padding_from_average = bool(true), kernel_sizes = tensor<int32, [1]>([2]), pad_type = string("same"), strides = tensor<int32, [1]>([1]), x = x))",
         "x fp32 [1, 1, 3] 3 6 9", "fp32 [1, 1, 3] 4.5 7.5 9"},
        {R"(avg_pool(exclude_padding_from_average = bool(false), kernel_sizes = tensor<int32, [1]>([2]), pad_type = string("same_lower"), strides = tensor<int32, [1]>([1]), x = x))",
         "x fp32 [1, 1, 3] 3 6 9", "fp32 [1, 1, 3] 1.5 4.5 7.5"},
        // Computed with NumPy.
        {"layer_norm(axes = tensor<int32, [2]>([0, -1]), beta = b, gamma = g, x = x)",
         "x fp32 [2, 2, 3] -0.75 -1.25 -0.25 | 0.5 1.25 0 || -0.5 -0.75 0.75 | 1.75 0.25 -1.25; "
         "g fp32 [2, 3] -1 1.5 0.25 | -1.75 0 -1.25; b fp32 [2, 3] -0.75 -0.5 -0.75 | 0.5 0 -0.5",
         "fp32 [2, 2, 3] -0.2791352 -2.417092 -0.665917 | -0.8373699 0.8105489 -0.8592124 || "
         "0.6177162 0 -2.938407 | -1.946358 0 1.684248"},
    });
}

// Most factors are 1, 10, 100 or 1000. So the digits of a result show which numbers were multiplied and
// added: 123 is 100 * 1 + 10 * 2 + 1 * 3.
TEST(Operations, MultiplyMatricesAndConvolve) {
    expectAll({
        // The stride is 2, so the last row of each channel of x is left over.
        {R"(conv(bias = b, dilations = tensor<int32, [2]>([1, 1]), groups = int32(1), pad = tensor<int32, [4]>([1, 0, 2, 1]), pad_type = string("custom"), strides = tensor<int32, [2]>([2, 1]), weight = w, x = x))",
         "x fp32 [1, 2, 4, 2] 1 2 | 3 4 | 5 6 | 9 9 || 7 8 | 9 1 | 2 3 | 9 9; "
         "w fp32 [3, 2, 2, 3] 1000 100 10 | 1 0 0 || 0 0 0 | 0 0 0 || 0 0 0 | 0 0 0 || "
         "0 0 1 | 10 100 1000 || 1000 0 0 | 0 0 100 || 0 10 0 | 0 1 0; "
         "b fp32 [3] 0 10000 20000",
         "fp32 [1, 3, 2, 3] 0 0 1 | 30 340 3405 || 17000 18700 10870 | 12009 13201 10320 || "
         "20100 20207 20008 | 20500 20692 23013"},
        {R"(conv(dilations = tensor<int32, [1]>([3]), groups = int32(2), pad_type = string("valid"), strides = tensor<int32, [1]>([1]), weight = w, x = x))",
         "x fp32 [2, 4, 5] 1 2 3 4 5 | 6 7 8 9 1 | 5 4 3 2 1 | 9 8 7 6 5 || "
         "2 4 6 8 1 | 1 3 5 7 9 | 9 7 5 3 1 | 1 8 6 4 2; "
         "w fp32 [4, 2, 2] 1000 100 | 10 1 || 1 10 | 100 1000 || 100 1000 | 1 10 || 1 10 | 100 1000",
         "fp32 [2, 4, 2] 1469 2571 | 9641 1752 | 2569 1458 | 6925 5814 || "
         "2817 4139 | 7182 9314 | 3941 1728 | 4139 2817"},
        {R"(conv(pad_type = string("same"), strides = tensor<int32, [1]>([2]), weight = w, x = x))",
         "x fp32 [1, 1, 5] 1 2 3 4 5; w fp32 [1, 1, 4] 1000 100 10 1", "fp32 [1, 1, 3] 123 2345 4500"},
        {R"(conv(pad_type = string("same_lower"), strides = tensor<int32, [1]>([2]), weight = w, x = x))",
         "x fp32 [1, 1, 5] 1 2 3 4 5; w fp32 [1, 1, 4] 1000 100 10 1", "fp32 [1, 1, 3] 12 1234 3450"},
        {"conv(weight = w, x = x)",
         "x fp32 [1, 3, 1, 4] 1 2 3 4 | 5 6 7 8 | 9 1 2 3; w fp32 [2, 3, 1, 1] 100 10 1 | 1 10 100",
         "fp32 [1, 2, 1, 4] 159 261 372 483 | 951 162 273 384"},
        {R"(conv(groups = int32(3), pad = tensor<int32, [2]>([1, 1]), pad_type = string("custom"), weight = w, x = x))",
         "x fp32 [1, 3, 6] 1 2 3 4 5 6 | 1 2 3 4 5 6 | 6 5 4 3 2 1; "
         "w fp32 [3, 1, 3] 100 10 1 | 1 10 100 | 100 10 1",
         "fp32 [1, 3, 6] 12 123 234 345 456 560 | 210 321 432 543 654 65 | 65 654 543 432 321 210"},
        {R"(conv_transpose(bias = b, pad = tensor<int32, [2]>([1, 1]), pad_type = string("custom"), strides = tensor<int32, [1]>([2]), weight = w, x = x))",
         "x fp32 [1, 2, 3] 1 2 3 | 4 5 6; "
         "w fp32 [2, 2, 4] 1000 100 10 1 | 0 0 0 0 || 10000 0 0 0 | 1 10 100 1000; b fp32 [2] 0 10000",
         "fp32 [1, 2, 6] 100 52010 201 63020 302 30 | 10040 10405 14050 10506 15060 10600"},
        {R"(conv_transpose(groups = int32(2), pad_type = string("valid"), strides = tensor<int32, [2]>([1, 2]), weight = w, x = x))",
         "x fp32 [1, 2, 2, 2] 1 2 | 3 4 || 5 6 | 7 8; "
         "w fp32 [2, 1, 2, 2] 1000 100 | 10 1 || 1 10 | 100 1000",
         "fp32 [1, 2, 3, 4] 1000 100 2000 200 | 3010 301 4020 402 | 30 3 40 4 || "
         "5 50 6 60 | 507 5070 608 6080 | 700 7000 800 8000"},
        {"linear(bias = b, weight = w, x = x)",
         "x fp32 [2, 3] 1 2 3 | 4 5 6; w fp32 [4, 3] 100 10 1 | 1 10 100 | 10 1 100 | 0 0 1; "
         "b fp32 [4] 0 1000 0 0",
         "fp32 [2, 4] 123 1321 312 3 | 456 1654 645 6"},
        {"matmul(x = x, y = y)",
         "x fp32 [2, 1, 2, 3] 1 2 3 | 4 5 6 || 7 8 9 | 2 4 6; "
         "y fp32 [3, 3, 2] 100 1 | 10 10 | 1 100 || 10 1 | 1 10 | 100 100 || 1 100 | 100 1 | 10 10",
         "fp32 [2, 3, 2, 2] 123 321 | 456 654 || 312 321 | 645 654 || 231 132 | 564 465 || "
         "789 987 | 246 642 || 978 987 | 624 642 || 897 798 | 462 264"},
        {"matmul(transpose_x = bool(true), transpose_y = bool(true), x = x, y = y)",
         "x fp32 [2, 3, 2] 1 4 | 2 5 | 3 6 || 7 2 | 8 4 | 9 6; "
         "y fp32 [1, 4, 3] 100 10 1 | 1 10 100 | 10 1 100 | 0 0 1",
         "fp32 [2, 2, 4] 123 321 312 3 | 456 654 645 6 || 789 987 978 9 | 246 642 624 6"},
        {"matmul(x = x, y = y)", "x fp32 [3] 1 2 3; y fp32 [3, 2] 100 1 | 10 10 | 1 100", "fp32 [2] 123 321"},
        {R"(einsum(equation = string("bhqd,bhkd->bhqk"), values = (x, y)))",
         "x fp32 [1, 2, 2, 3] 1 2 3 | 4 5 6 || 7 8 9 | 2 4 6; "
         "y fp32 [1, 2, 3, 3] 100 10 1 | 1 10 100 | 10 1 100 || 1 10 100 | 100 10 1 | 0 0 1",
         "fp32 [1, 2, 2, 3] 123 321 312 | 456 654 645 || 987 789 9 | 642 246 6"},
        {R"(einsum(equation = string("nchw,nwhu->nchu"), values = (x, y)))",
         "x fp32 [1, 2, 2, 3] 1 2 3 | 4 5 6 || 7 8 9 | 2 4 6; "
         "y fp32 [1, 3, 2, 2] 100 1 | 10 1 || 10 10 | 1 10 || 1 100 | 100 100",
         "fp32 [1, 2, 2, 2] 123 321 | 645 654 || 789 987 | 624 642"},
        {R"(einsum(equation = string("bchq,bkhc->bkhq"), values = (x, y)))",
         "x fp32 [1, 2, 2, 2] 1 2 | 3 4 || 5 6 | 7 8; "
         "y fp32 [1, 3, 2, 2] 10 1 | 1 10 || 1 100 | 100 1 || 0 1 | 1 0",
         "fp32 [1, 3, 2, 2] 15 26 | 73 84 || 501 602 | 307 408 || 5 6 | 3 4"},
        {R"(einsum(equation = string("ij,jk->ki"), values = (x, y)))",
         "x fp32 [2, 3] 1 2 3 | 4 5 6; y fp32 [3, 2] 100 1 | 10 10 | 1 100", "fp32 [2, 2] 123 456 | 321 654"},
        // Each query picks one number from every key, because its 2 is divided by √4. For 0.6931472 = log(2),
        // the key's value counts twice. A mask of 1.0986123 = log(3) makes it count three times as much.
        {"scaled_dot_product_attention(key = k, query = q, value = v)",
         "q fp32 [1, 2, 2, 4] 2 0 0 0 | 0 2 0 0 || 0 0 2 0 | 0 0 0 2; "
         "k fp32 [1, 2, 3, 4] 0 0.6931472 0 0 | 0.6931472 0 0 0 | 0 0 0 0 || "
         "0 0 0 0 | 0 0 0 0.6931472 | 0 0 0.6931472 0; "
         "v fp32 [1, 2, 3, 2] 12 0 | 0 12 | 120 120 || 12 24 | 36 0 | 0 120",
         "fp32 [1, 2, 2, 2] 33 36 | 36 33 || 12 66 | 21 36"},
        {"scaled_dot_product_attention(attn_mask = m, key = k, query = q, value = v)",
         "q fp32 [1, 2, 2, 4] 2 0 0 0 | 0 2 0 0 || 0 0 2 0 | 0 0 0 2; "
         "k fp32 [1, 2, 3, 4] 0 0.6931472 0 0 | 0.6931472 0 0 0 | 0 0 0 0 || "
         "0 0 0 0 | 0 0 0 0.6931472 | 0 0 0.6931472 0; "
         "v fp32 [1, 2, 3, 2] 12 0 | 0 12 | 120 120 || 12 24 | 36 0 | 0 120; m bool [2, 3] 1 1 0 | 1 0 1",
         "fp32 [1, 2, 2, 2] 4 8 | 48 40 || 24 12 | 6 72"},
        {"scaled_dot_product_attention(attn_mask = m, key = k, query = q, value = v)",
         "q fp32 [1, 2, 2, 4] 2 0 0 0 | 0 2 0 0 || 0 0 2 0 | 0 0 0 2; "
         "k fp32 [1, 2, 3, 4] 0 0.6931472 0 0 | 0.6931472 0 0 0 | 0 0 0 0 || "
         "0 0 0 0 | 0 0 0 0.6931472 | 0 0 0.6931472 0; "
         "v fp32 [1, 2, 3, 2] 12 0 | 0 12 | 120 120 || 12 24 | 36 0 | 0 120; "
         "m fp32 [1, 1, 2, 3] 1.0986123 0 0 | 0 0 1.0986123",
         "fp32 [1, 2, 2, 2] 26 24 | 64 62 || 12 52 | 14 64"},
        {"matmul(transpose_y = bool(true), x = x, y = y)",
         "x int32 [2, 2, 3] 1 2 3 | 4 5 6 || 7 8 9 | -1 -2 -3; y int32 [2, 3] 10000 100 1 | 1 100 10000",
         "int32 [2, 2, 2] 10203 30201 | 40506 60504 || 70809 90807 | -10203 -30201"},
    });
}

// The expected values were computed with NumPy.
TEST(Operations, RunRecurrentLayers) {
    expectAll({
        {R"(lstm(bias = b, initial_c = c, initial_h = h, weight_hh = wh, weight_ih = wi, x = x, direction = string("forward"), output_sequence = bool(true)))",
         "x fp32 [3, 2, 2] 1 -0.25 | 1 1 || -1 0.25 | -0.25 0.25 || 0.75 0.5 | -1 0; "
         "h fp32 [2, 2] 0.75 1 | -0.75 0.5; c fp32 [2, 2] -0.5 -0.5 | -0.75 -0.25; "
         "wi fp32 [8, 2] 0.25 1 | -0.75 1 | 0.75 1 | -0.75 -1 | 0.25 0 | -0.75 0.25 | 0 0.75 | 0.5 -1; "
         "wh fp32 [8, 2] -1 -0.5 | 0 0.25 | 1 1 | 0.75 0.25 | -0.75 -0.75 | -0.75 0.25 | 0.25 0.75 | "
         "0 -0.25; "
         "b fp32 [8] -1 -1 -1 -1 -0.5 -0.5 0.75 -1",
         "fp32 [3, 2, 2] -0.05085258 -0.0380756 | 0.08033225 -0.1355352 || "
         "0.05023792 -0.2944016 | 0.0936197 -0.1564594 || 0.1744502 -0.06371579 | 0.05341562 -0.2723107; "
         "fp32 [2, 2] 0.1744502 -0.06371579 | 0.05341562 -0.2723107; "
         "fp32 [2, 2] 0.3918979 -0.2506941 | 0.1627115 -0.5612276"},
        {R"(lstm(bias = b, initial_c = c, initial_h = h, weight_hh = wh, weight_ih = wi, x = x, direction = string("reverse"), output_sequence = bool(false)))",
         "x fp32 [3, 2, 2] 1 -0.25 | 1 1 || -1 0.25 | -0.25 0.25 || 0.75 0.5 | -1 0; "
         "h fp32 [2, 2] 0.75 1 | -0.75 0.5; c fp32 [2, 2] -0.5 -0.5 | -0.75 -0.25; "
         "wi fp32 [8, 2] 0.25 1 | -0.75 1 | 0.75 1 | -0.75 -1 | 0.25 0 | -0.75 0.25 | 0 0.75 | 0.5 -1; "
         "wh fp32 [8, 2] -1 -0.5 | 0 0.25 | 1 1 | 0.75 0.25 | -0.75 -0.75 | -0.75 0.25 | 0.25 0.75 | "
         "0 -0.25; "
         "b fp32 [8] -1 -1 -1 -1 -0.5 -0.5 0.75 -1",
         "fp32 [1, 2, 2] 0.07000307 -0.02413439 | 0.2574422 -0.07350959; "
         "fp32 [2, 2] 0.07000307 -0.02413439 | 0.2574422 -0.07350959; "
         "fp32 [2, 2] 0.1449487 -0.1257015 | 0.649878 -0.3062192"},
        {R"(lstm(bias = b, initial_c = c, initial_h = h, weight_hh = wh, weight_ih = wi, x = x, bias_back = b2, direction = string("bidirectional"), output_sequence = bool(true), weight_hh_back = wh2, weight_ih_back = wi2))",
         "x fp32 [3, 2, 2] 1 -0.25 | 1 1 || -1 0.25 | -0.25 0.25 || 0.75 0.5 | -1 0; "
         "h fp32 [2, 4] 0.75 1 0.25 -1 | -0.75 0.5 -0.75 0; "
         "c fp32 [2, 4] -0.5 -0.5 -0.75 -0.5 | -0.75 -0.25 -0.5 0; "
         "wi fp32 [8, 2] 0.25 1 | -0.75 1 | 0.75 1 | -0.75 -1 | 0.25 0 | -0.75 0.25 | 0 0.75 | 0.5 -1; "
         "wh fp32 [8, 2] -1 -0.5 | 0 0.25 | 1 1 | 0.75 0.25 | -0.75 -0.75 | -0.75 0.25 | 0.25 0.75 | "
         "0 -0.25; "
         "b fp32 [8] -1 -1 -1 -1 -0.5 -0.5 0.75 -1; "
         "wi2 fp32 [8, 2] 1 -1 | 0.5 -1 | 0 -0.75 | 0.25 -0.75 | 1 1 | 0.75 -1 | -1 -0.75 | 0.75 1; "
         "wh2 fp32 [8, 2] 0.75 0 | -1 -1 | 0 -0.25 | -1 1 | -0.5 0.75 | -0.5 -0.75 | -0.25 -0.5 | 0 -0.75; "
         "b2 fp32 [8] -0.5 -0.5 0.75 -0.25 0 -0.75 0.5 0.75",
         "fp32 [3, 2, 4] -0.05085258 -0.0380756 -0.2523842 0.3123657 | "
         "0.08033225 -0.1355352 -0.2808202 0.08276164 || 0.05023792 -0.2944016 -0.09852784 0.0331611 | "
         "0.0936197 -0.1564594 -0.007283562 0.04958696 || 0.1744502 -0.06371579 -0.3090282 0.2031143 | "
         "0.05341562 -0.2723107 -0.08021096 0; "
         "fp32 [2, 4] 0.1744502 -0.06371579 -0.2523842 0.3123657 | "
         "0.05341562 -0.2723107 -0.2808202 0.08276164; "
         "fp32 [2, 4] 0.3918979 -0.2506941 -0.3804331 0.6180572 | 0.1627115 -0.5612276 -0.328647 0.3265379"},
        {"gru(bias = b, initial_h = h, output_sequence = bool(true), weight_hh = wh, weight_ih = wi, x = x)",
         "x fp32 [3, 2, 2] 1 -0.25 | 1 1 || -1 0.25 | -0.25 0.25 || 0.75 0.5 | -1 0; "
         "h fp32 [2, 2] 0.75 1 | -0.75 0.5; "
         "wi fp32 [6, 2] -0.75 -1 | -1 0.25 | 1 0 | 1 1 | -0.25 0 | -0.5 0.25; "
         "wh fp32 [6, 2] 0 0.75 | -0.75 -1 | 0.75 0 | 1 1 | 0 -0.75 | 0 -1; "
         "b fp32 [6] 0.25 0.5 0.75 -1 0.75 1",
         "fp32 [3, 2, 2] 0.8739373 0.5621687 | 0.0345096 0.6221519 || "
         "0.648061 0.2396426 | 0.2172074 0.1918987 || 0.7629299 0.3365213 | 0.1149415 -0.04772078; "
         "fp32 [2, 2] 0.7629299 0.3365213 | 0.1149415 -0.04772078"},
        {"gru(bias = b, initial_h = h, input_bias = ib, output_sequence = bool(false), "
         "reset_after = bool(true), weight_hh = wh, weight_ih = wi, x = x)",
         "x fp32 [3, 2, 2] 1 -0.25 | 1 1 || -1 0.25 | -0.25 0.25 || 0.75 0.5 | -1 0; "
         "h fp32 [2, 2] 0.75 1 | -0.75 0.5; "
         "wi fp32 [6, 2] -0.75 -1 | -1 0.25 | 1 0 | 1 1 | -0.25 0 | -0.5 0.25; "
         "wh fp32 [6, 2] 0 0.75 | -0.75 -1 | 0.75 0 | 1 1 | 0 -0.75 | 0 -1; "
         "b fp32 [6] -0.75 0.25 -0.25 0.5 -0.75 -0.25; ib fp32 [6] 0.25 0.5 0.75 -1 0.75 1",
         "fp32 [1, 2, 2] 0.7067963 0.3080991 | 0.1090989 -0.009843171; "
         "fp32 [2, 2] 0.7067963 0.3080991 | 0.1090989 -0.009843171"},
        {R"(lstm(activation = string("relu"), bias = b, clip = fp32(0.25), initial_c = c, initial_h = h, output_sequence = bool(true), peephole = p, recurrent_activation = string("sigmoid_hard"), weight_hh = wh, weight_ih = wi, x = x))",
         "x fp32 [3, 2, 2] 0.25 0.75 | -0.5 0.75 || 0.75 -1 | 0.5 -1 || 0 -0.25 | -0.5 -0.25; "
         "h fp32 [2, 2] 0.5 -0.25 | -0.75 0.5; c fp32 [2, 2] 0 0.5 | -0.5 -0.25; "
         "wi fp32 [8, 2] 0.5 0 | 0 -0.5 | -1 0.75 | -0.75 0.75 | -0.25 1 | -0.25 0.75 | 0 -0.5 | 0.5 0.25; "
         "wh fp32 [8, 2] 0.25 0 | -0.5 0.25 | -0.75 0.5 | 0.25 -0.25 | 0.5 -0.5 | -0.25 0.5 | -0.25 0.5 | "
         "0.25 1; "
         "b fp32 [8] 1 0.5 0.5 -0.75 0.5 0.75 -0.25 0; p fp32 [6] 0 1 -0.25 -0.25 -1 -0.25",
         "fp32 [3, 2, 2] 0 0.171875 | 0 0.01656612 || 0.05252299 0.110156 | 0.03482637 0.006666826 || "
         "0.01917498 0.06826472 | 0 0; "
         "fp32 [2, 2] 0.01917498 0.06826472 | 0 0; "
         "fp32 [2, 2] 0.03570118 0.1109377 | -0.02018374 -0.1748874"},
        {R"(rnn(activation = string("relu"), bias = b, direction = string("reverse"), initial_h = h, output_sequence = bool(true), weight_hh = wh, weight_ih = wi, x = x))",
         "x fp32 [3, 2, 2] 0.25 0.75 | -0.5 0.75 || 0.75 -1 | 0.5 -1 || 0 -0.25 | -0.5 -0.25; "
         "h fp32 [2, 2] 0.5 -0.25 | -0.75 0.5; wi fp32 [2, 2] 0.25 0.75 | 0.75 -0.25; "
         "wh fp32 [2, 2] 1 -0.5 | 0.75 -0.75; b fp32 [2] -0.25 -0.75",
         "fp32 [3, 2, 2] 0.2734375 0 | 0.1875 0 || 0 0.203125 | 0 0 || 0.1875 0 | 0 0; "
         "fp32 [2, 2] 0.2734375 0 | 0.1875 0"},
    });
}

TEST(Operations, DecompressWeights) {
    expectAll({
        // (number - zero_point) * scale, with a scale and a zero point for each row
        {"constexpr_affine_dequantize(axis = int32(0), "
         "quantized_data = tensor<int8, [2, 2]>([[-128, 0], [1, 127]]), "
         "scale = tensor<fp32, [2]>([0.5, 2]), zero_point = tensor<int8, [2]>([0, 1]))",
         "", "fp32 [2, 2] -64 0 | 0 252"},
        // Older programs have the arguments in square brackets.
        {"constexpr_affine_dequantize()[axis = int32(0), quantized_data = tensor<uint8, [2]>([0, 255]), "
         "scale = fp32(0.5), zero_point = uint8(128)]",
         "", "fp32 [2] -64 63.5"},
        // (number - offset) * scale, with an offset and a scale for every two numbers
        {"constexpr_blockwise_shift_scale(data = tensor<int4, [2, 4]>([[-8, 7, 1, 2], [3, 4, 5, 6]]), "
         "offset = tensor<int4, [2, 2]>([[0, 1], [0, 0]]), "
         "scale = tensor<fp32, [2, 2]>([[1, 10], [0.5, 2]]))",
         "", "fp32 [2, 4] -8 7 0 10 | 1.5 2 10 12"},
        {R"(constexpr_cast(output_dtype = string("fp32"), source_val = tensor<fp16, [2]>([0.5, -3])))", "",
         "fp32 [2] 0.5 -3"},
        // Each byte holds four indices of two bits, the lowest first: 135 = 0b10'00'01'11.
        {"constexpr_lut_to_dense(indices = tensor<uint8, [2]>([135, 1]), "
         "lut = tensor<fp32, [4]>([10, 20, 30, 40]), shape = tensor<uint32, [1]>([5]))",
         "", "fp32 [5] 40 20 10 30 20"},
        // Each row has a table of its own: (1, 2) and (3, 4).
        {"constexpr_lut_to_dense(indices = tensor<uint1, [2, 2]>([[0, 1], [1, 0]]), "
         "lut = tensor<fp32, [2, 1, 2, 1]>([1, 2, 3, 4]))",
         "", "fp32 [2, 2] 1 2 | 4 3"},
        // Each index stands for two numbers.
        {"constexpr_lut_to_dense(indices = tensor<uint1, [2, 1]>([[0], [1]]), "
         "lut = tensor<fp32, [1, 1, 2, 2]>([1, 2, 3, 4]), vector_axis = int32(0))",
         "", "fp32 [4, 1] 1 2 3 4"},
        // Each bit of the mask stands for an element, the lowest for the first: 22 = 0b010110.
        {"constexpr_sparse_to_dense(mask = tensor<uint8, [1]>([22]), "
         "nonzero_data = tensor<fp32, [3]>([7, 8, 9]), shape = tensor<uint32, [2]>([2, 3]))",
         "", "fp32 [2, 3] 0 7 8 | 0 9 0"},
        {"constexpr_sparse_to_dense(mask = tensor<uint1, [4]>([1, 0, 0, 1]), "
         "nonzero_data = tensor<fp32, [2]>([7, 8]))",
         "", "fp32 [4] 7 0 0 8"},
        {"dequantize(input = x, scale = fp32(0.5), zero_point = int8(2))", "x int32 [2] 4 -2",
         "fp32 [2] 1 -2"},
        // 8-bit results are returned as 32-bit integers.
        {R"(quantize(axis = int32(1), input = x, output_dtype = string("uint8"), scale = tensor<fp32, [2]>([1, 0.5]), zero_point = tensor<uint8, [2]>([10, 0])))",
         "x fp32 [2, 2] 2.5 3 | -20 200", "int32 [2, 2] 12 6 | 0 255"},
        // The rows have the tables (1, 2) and (3, 4). The mask leaves out an element of the first row.
        {"constexpr_lut_to_sparse(indices_mask = tensor<uint1, [2, 2]>([1, 0, 1, 1]), "
         "indices_nonzero_data = tensor<uint1, [3]>([1, 0, 1]), "
         "lut = tensor<fp32, [2, 1, 2, 1]>([1, 2, 3, 4]))",
         "", "int32 [2, 2] 1 0 | 1 1; fp32 [3] 2 3 4"},
        {"constexpr_lut_to_sparse(indices_mask = tensor<uint1, [2, 1]>([0, 1]), "
         "indices_nonzero_data = tensor<uint1, [1]>([1]), lut = tensor<fp32, [1, 1, 2, 2]>([1, 2, 3, 4]), "
         "vector_axis = int32(1))",
         "", "int32 [2, 2] 0 0 | 1 1; fp32 [2] 3 4"},
        {"constexpr_sparse_blockwise_shift_scale(data_mask = tensor<uint1, [2, 2]>([1, 0, 1, 1]), "
         "nonzero_data = tensor<int8, [3]>([1, 5, -7]), offset = tensor<int8, [2, 1]>([1, 2]), "
         "scale = tensor<fp32, [2, 1]>([10, 0.5]))",
         "", "int32 [2, 2] 1 0 | 1 1; fp32 [3] 0 1.5 -4.5"},
    });
}

TEST(Operations, RunConditionsAndLoops) {
    expectAll({
        // p ? x + x : x - 1
        {R"(cond(pred = p,
            _true_fn = { tensor<fp32, [2]> sum = add(x = x, y = x); } -> (sum),
            _false_fn = { tensor<fp32, [2]> less = sub(x = x, y = fp32(1)); } -> (less)))",
         "p bool [] 1; x fp32 [2] 1 2", "fp32 [2] 2 4"},
        {R"(cond(pred = p,
            _true_fn = { tensor<fp32, [2]> sum = add(x = x, y = x); } -> (sum),
            _false_fn = { tensor<fp32, [2]> less = sub(x = x, y = fp32(1)); } -> (less)))",
         "p bool [] 0; x fp32 [2] 1 2", "fp32 [2] 0 1"},
        // for (i = 0, power = 1; i < n; ++i) power *= x; The blocks may come before the other arguments.
        {R"(while_loop(
            _body = (int32 i, fp32 power) { int32 next = add(x = i, y = int32(1)); fp32 product = mul(x = power, y = x); } -> (next, product),
            _cond = (int32 i, fp32 power) { bool go = less(x = i, y = n); } -> (go),
            loop_vars = (int32(0), fp32(1))))",
         "n int32 [] 5; x fp32 [] 2", "int32 [] 5; fp32 [] 32"},
    });
}

// Tensors that are large enough to be shared among threads, and that don't fill their last vectors and tiles.
TEST(Operations, HandleLargeTensors) {
    constexpr int depth = 37, height = 70, width = 130;
    std::vector<float> elements(depth * height * width), rowNumbers(height);
    for (std::size_t i = 0; i < elements.size(); ++i) elements[i] = std::sin(static_cast<float>(i) * 0.37f);
    std::iota(rowNumbers.begin(), rowNumbers.end(), 0.0f);
    const MLDictionaryFeatureProvider inputs(
        {{"x", MLMultiArray::ofFloats({depth, height, width}, elements)},
         {"rowNumbers", MLMultiArray::ofFloats({height, 1}, rowNumbers)}});
    const auto x = [&](int i, int j, int k) {
        return static_cast<double>(elements[static_cast<std::size_t>((i * height + j) * width + k)]);
    };
    const auto sum = [](int count, auto function) {
        double result = 0;
        for (int i = 0; i < count; ++i) result += function(i);
        return result;
    };

    const struct {
        const char* operation;
        int sizes[3];
        std::function<double(int, int, int)> expected; ///< returns the result's element at (i, j, k)
    } cases[] = {
        {"add(x = x, y = rowNumbers)",
         {depth, height, width},
         [&](int i, int j, int k) { return x(i, j, k) + j; }},
        {"transpose(perm = tensor<int32, [3]>([2, 0, 1]), x = x)",
         {width, depth, height},
         [&](int i, int j, int k) { return x(j, k, i); }},
        {"transpose(perm = tensor<int32, [3]>([1, 0, 2]), x = x)",
         {height, depth, width},
         [&](int i, int j, int k) { return x(j, i, k); }},
        {"reverse(axes = tensor<int32, [2]>([0, 2]), x = x)",
         {depth, height, width},
         [&](int i, int j, int k) { return x(depth - 1 - i, j, width - 1 - k); }},
        {"concat(axis = int32(2), values = (x, x))",
         {depth, height, 2 * width},
         [&](int i, int j, int k) { return x(i, j, k % width); }},
        {"pad(mode = string(\"reflect\"), pad = tensor<int32, [2]>([5, 0]), x = x)",
         {depth, height, width + 5},
         [&](int i, int j, int k) { return x(i, j, std::abs(k - 5)); }},
        {"reduce_sum(axes = tensor<int32, [1]>([0]), keep_dims = true, x = x)",
         {1, height, width},
         [&](int, int j, int k) { return sum(depth, [&](int i) { return x(i, j, k); }); }},
        {"reduce_sum(axes = tensor<int32, [1]>([1]), keep_dims = true, x = x)",
         {depth, 1, width},
         [&](int i, int, int k) { return sum(height, [&](int j) { return x(i, j, k); }); }},
        {"reduce_mean(axes = tensor<int32, [2]>([0, 2]), keep_dims = true, x = x)",
         {1, height, 1},
         [&](int, int j, int) {
             return sum(depth * width, [&](int i) { return x(i / width, j, i % width); }) / (depth * width);
         }},
        {"softmax(axis = int32(1), x = x)",
         {depth, height, width},
         [&](int i, int j, int k) {
             return std::exp(x(i, j, k)) / sum(height, [&](int other) { return std::exp(x(i, other, k)); });
         }},
        {"softmax(axis = int32(2), x = x)",
         {depth, height, width},
         [&](int i, int j, int k) {
             return std::exp(x(i, j, k)) / sum(width, [&](int other) { return std::exp(x(i, j, other)); });
         }},
    };
    for (const auto& [operation, sizes, expected] : cases) {
        const ModelFolder folder(
            "func main<ios17>(tensor<fp32, [37, 70, 130]> x, tensor<fp32, [70, 1]> rowNumbers) {\n"
            "tensor<fp32, [?, ?, ?]> r = " +
            std::string(operation) + ";\n} -> (r);");
        const auto output = MLModel(folder.path()).prediction(inputs)->multiArray("r");
        ASSERT_EQ(output->shape(), (MLMultiArray::Shape{sizes[0], sizes[1], sizes[2]})) << operation;
        double worst = 0;
        const float* found = output->data<float>();
        for (int i = 0; i < sizes[0]; ++i)
            for (int j = 0; j < sizes[1]; ++j)
                for (int k = 0; k < sizes[2]; ++k)
                    worst = std::max(worst, std::fabs(*found++ - expected(i, j, k)));
        EXPECT_LT(worst, 2e-5) << operation;
    }
}

TEST(Operations, RunningTotalsOfManyNumbersStayExact) {
    const ModelFolder folder(R"(func main<ios17>(tensor<fp32, [100000]> x) {
        tensor<fp32, [100000]> y = cumsum(axis = int32(0), x = x);
    } -> (y);)");
    const MLMultiArray x({100000}, platform::MLMultiArrayDataType::float32);
    x.fill(0.1);
    const auto y =
        MLModel(folder.path()).prediction(MLDictionaryFeatureProvider({{"x", x}}))->multiArray("y");
    EXPECT_NEAR((*y)[99999], 100000 * 0.1, 1e-3);
}

const char* const randomNumbers = R"(func main<ios17>(tensor<fp32, [1, 4]> probabilities) {
    tensor<int32, [2]> shape = const()[val = tensor<int32, [2]>([100, 100])];
    tensor<fp32, [100, 100]> normal = random_normal(mean = fp32(5), shape = shape, stddev = fp32(2));
    tensor<fp32, [100, 100]> uniform = random_uniform(high = fp32(3), low = fp32(-1), shape = shape);
    tensor<fp32, [100, 100]> seeded = random_uniform(seed = int32(7), shape = shape);
    tensor<int32, [1, 10000]> classes = random_categorical(mode = string("probs"), size = int32(10000), x = probabilities);
} -> (normal, uniform, seeded, classes);)";

TEST(Operations, RandomNumbersHaveTheirDistribution) {
    const ModelFolder folder(randomNumbers);
    const auto probabilities = MLMultiArray::ofFloats({1, 4}, {0.1f, 0, 0.3f, 0.6f});
    const auto output =
        MLModel(folder.path()).prediction(MLDictionaryFeatureProvider({{"probabilities", probabilities}}));
    const auto expectDistribution = [&](const char* name, double mean, double deviation) {
        const auto elements = output->multiArray(name)->toFloats();
        const double count = double(elements.size());
        const double foundMean = std::accumulate(elements.begin(), elements.end(), 0.0) / count;
        double squares = 0;
        for (const double element : elements) squares += std::pow(element - foundMean, 2);
        EXPECT_NEAR(foundMean, mean, 0.1) << name;
        EXPECT_NEAR(std::sqrt(squares / count), deviation, 0.1) << name;
    };
    expectDistribution("normal", 5, 2);
    const double range = 3 - -1;
    expectDistribution("uniform", -1 + range / 2, range / std::sqrt(12));
    const double meanClass = 0.3 * 2 + 0.6 * 3, meanSquare = 0.3 * 2 * 2 + 0.6 * 3 * 3;
    expectDistribution("classes", meanClass, std::sqrt(meanSquare - meanClass * meanClass));
}

TEST(Operations, RandomNumbersAreNewInEveryPredictionUnlessSeeded) {
    const ModelFolder folder(randomNumbers);
    const MLModel model(folder.path());
    const MLDictionaryFeatureProvider input(
        {{"probabilities", MLMultiArray::ofFloats({1, 4}, {0.1f, 0, 0.3f, 0.6f})}});
    const auto first = model.prediction(input), second = model.prediction(input);
    const auto isRepeated = [&](const char* name) {
        return first->multiArray(name)->toFloats() == second->multiArray(name)->toFloats();
    };
    EXPECT_FALSE(isRepeated("normal"));
    EXPECT_FALSE(isRepeated("uniform"));
    EXPECT_FALSE(isRepeated("classes"));
    EXPECT_TRUE(isRepeated("seeded"));
}

// In a new shape, 0 copies the size at the same place in x, counted from the start or, since ios17, from the
// end.
TEST(Operations, FollowTheRulesOfTheirOpsetVersion) {
    const auto shapeAfterReshaping = [](const std::string& opset) {
        const ModelFolder folder("func main<" + opset + R"(>(tensor<fp32, [3, 4, 5]> x) {
            tensor<fp32, [?, ?]> r = reshape(shape = tensor<int32, [2]>([0, -1]), x = x);
            } -> (r);)");
        const MLMultiArray x({3, 4, 5}, platform::MLMultiArrayDataType::float32);
        return MLModel(folder.path())
            .prediction(MLDictionaryFeatureProvider({{"x", x}}))
            ->multiArray("r")
            ->shape();
    };
    EXPECT_EQ(shapeAfterReshaping("ios16"), (MLMultiArray::Shape{3, 4 * 5}));
    EXPECT_EQ(shapeAfterReshaping("ios17"), (MLMultiArray::Shape{4, 3 * 5}));
}

// A 3 × 3 convolution with constant weights uses another algorithm than one whose weights are an input.
TEST(Operations, ConvolveManyChannelsAlikeWithBothAlgorithms) {
    const auto waves = [](const char* name, const MLMultiArray::Shape& shape, float speed) {
        Tensor tensor{.name = name, .elementType = "fp32", .shape = shape};
        const std::int64_t count = MLMultiArray(shape, platform::MLMultiArrayDataType::float32).count();
        for (std::int64_t i = 0; i < count; ++i) tensor.elements.push_back(std::sin(float(i) * speed));
        return tensor;
    };
    constexpr int inputs = 17, outputs = 20; // channels
    const Tensor x = waves("x", {2, inputs, 13, 70}, 0.37f),
                 weight = waves("w", {outputs, inputs, 3, 3}, 1.7f);
    // With its paddings, the result has one row less and one column more than x.
    const Tensor summand = waves("y", {2, outputs, 13 - 1, 70 + 1}, 0.1f);
    Tensor bias{
        .name = "b", .elementType = "fp32", .shape = {outputs}, .elements = std::vector<float>(outputs)};
    std::iota(bias.elements.begin(), bias.elements.end(), 0.0f);
    const auto run = [&](bool areWeightsConstant) {
        const std::string parameters = x.asParameter() + ", " + summand.asParameter() +
                                       (areWeightsConstant ? "" : ", " + weight.asParameter());
        const std::string constants = bias.asConstant() + (areWeightsConstant ? weight.asConstant() : "");
        const ModelFolder folder("func main<ios17>(" + parameters + ") {\n" + constants + R"(
            tensor<fp32, [2, 20, 12, 71]> product = conv(bias = b, pad = tensor<int32, [4]>([0, 1, 2, 1]), pad_type = string("custom"), weight = w, x = x);
            tensor<fp32, [2, 20, 12, 71]> active = relu(x = product);
            tensor<fp32, [2, 20, 12, 71]> r = add(x = active, y = y);
            } -> (r);)");
        const MLDictionaryFeatureProvider features(
            {{"x", x.array()}, {"y", summand.array()}, {"w", weight.array()}});
        return MLModel(folder.path()).prediction(features)->multiArray("r")->toFloats();
    };
    const std::vector<float> found = run(/*areWeightsConstant=*/true),
                             expected = run(/*areWeightsConstant=*/false);
    ASSERT_EQ(found.size(), expected.size());
    EXPECT_NE(found, expected) << "the other algorithm rounds differently";
    float worst = 0;
    for (std::size_t i = 0; i < found.size(); ++i) worst = std::max(worst, std::fabs(found[i] - expected[i]));
    EXPECT_LT(worst, 2e-4) << "of values up to 100";
}
