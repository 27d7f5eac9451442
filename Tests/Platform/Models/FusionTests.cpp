#include "Platform/Models/MLModel.h"
#include "Tests/Platform/Models/Damage.h"
#include "Tests/Platform/Models/ModelFolder.h"

#include <gtest/gtest.h>

#include <cmath>
#include <fmt/format.h>
#include <map>
#include <regex>
#include <string>
#include <utility>
#include <vector>

using namespace platform;

// Some groups of operations are fused into a single one, which must return the same. A fused operation stores
// no intermediate results. So if a program also returns one of these, the operations stay separate.

namespace {

struct Case {
    const char* name;
    std::vector<std::pair<const char*, MLMultiArray::Shape>> inputs;
    const char* operations;              ///< their result is "r"
    const char* returnedToPreventFusion; ///< some intermediate results
};

const Case cases[] = {
    {.name = "AttentionInColumns",
     .inputs = {{"q", {1, 2, 4, 130}}, {"k", {1, 2, 4, 7}}, {"v", {1, 2, 3, 7}}, {"mask", {1, 1, 130, 7}}},
     .operations = R"(
        tensor<fp32, [1, 2, 130, 7]> scores = matmul(transpose_x = bool(true), x = q, y = k);
        tensor<fp32, [1, 2, 130, 7]> scaled = mul(x = scores, y = fp32(0.5));
        tensor<fp32, [1, 2, 130, 7]> masked = add(x = scaled, y = mask);
        tensor<fp32, [1, 2, 130, 7]> weights = softmax(axis = int32(-1), x = masked);
        tensor<fp32, [1, 2, 3, 130]> r = matmul(transpose_y = bool(true), x = v, y = weights);)",
     .returnedToPreventFusion = "scores, weights"},
    {.name = "AttentionInRows",
     .inputs = {{"q", {2, 100, 4}}, {"k", {2, 7, 4}}, {"v", {2, 7, 3}}, {"mask", {7}}},
     .operations = R"(
        tensor<fp32, [2, 100, 7]> scores = matmul(transpose_y = bool(true), x = q, y = k);
        tensor<fp32, [2, 100, 7]> masked = add(x = mask, y = scores);
        tensor<fp32, [2, 100, 7]> weights = softmax(axis = int32(2), x = masked);
        tensor<fp32, [2, 100, 3]> r = matmul(x = weights, y = v);)",
     .returnedToPreventFusion = "scores, weights"},
    {.name = "AttentionOfOneQuery",
     .inputs = {{"q", {1, 2, 4, 1}}, {"k", {1, 2, 4, 9}}, {"v", {1, 2, 4, 9}}},
     .operations = R"(
        tensor<fp32, [1, 2, 1, 9]> scores = matmul(transpose_x = bool(true), x = q, y = k);
        tensor<fp32, [1, 2, 1, 9]> weights = softmax(axis = int32(-1), x = scores);
        tensor<fp32, [1, 2, 4, 1]> r = matmul(transpose_y = bool(true), x = v, y = weights);)",
     .returnedToPreventFusion = "scores, weights"},
    {.name = "AttentionWithANewColumnInItsCaches",
     .inputs = {{"q", {1, 2, 4, 1}},
                {"keys", {1, 8, 1, 9}},
                {"values", {1, 8, 1, 9}},
                {"key", {1, 8, 1, 1}},
                {"value", {1, 8, 1, 1}},
                {"keepMask", {1, 1, 1, 9}},
                {"updateMask", {1, 1, 1, 9}},
                {"mask", {1, 1, 1, 9}}},
     .operations = R"(
        tensor<fp32, [1, 8, 1, 9]> keptKeys = mul(x = keys, y = keepMask);
        tensor<fp32, [1, 8, 1, 9]> placedKey = mul(x = key, y = updateMask);
        tensor<fp32, [1, 8, 1, 9]> allKeys = add(x = keptKeys, y = placedKey);
        tensor<fp32, [1, 8, 1, 9]> keptValues = mul(x = values, y = keepMask);
        tensor<fp32, [1, 8, 1, 9]> placedValue = mul(x = value, y = updateMask);
        tensor<fp32, [1, 8, 1, 9]> allValues = add(x = keptValues, y = placedValue);
        tensor<fp32, [1, 2, 4, 9]> k = reshape(shape = tensor<int32, [4]>([1, 2, 4, 9]), x = allKeys);
        tensor<fp32, [1, 2, 4, 9]> v = reshape(shape = tensor<int32, [4]>([1, 2, 4, 9]), x = allValues);
        tensor<fp32, [1, 2, 1, 9]> scores = matmul(transpose_x = bool(true), x = q, y = k);
        tensor<fp32, [1, 2, 1, 9]> masked = add(x = scores, y = mask);
        tensor<fp32, [1, 2, 1, 9]> weights = softmax(axis = int32(-1), x = masked);
        tensor<fp32, [1, 2, 4, 1]> r = matmul(transpose_y = bool(true), x = v, y = weights);)",
     .returnedToPreventFusion = "allKeys, allValues, weights"},
    {.name = "LayerNorm",
     .inputs = {{"x", {1, 5, 1, 70}}},
     .operations = R"(
        tensor<fp32, [1, 1, 1, 70]> mean = reduce_mean(axes = tensor<int32, [1]>([1]), keep_dims = bool(true), x = x);
        tensor<fp32, [1, 5, 1, 70]> centered = sub(x = x, y = mean);
        tensor<fp32, [1, 5, 1, 70]> square = mul(x = centered, y = centered);
        tensor<fp32, [1, 1, 1, 70]> variance = reduce_mean(axes = tensor<int32, [1]>([1]), keep_dims = bool(true), x = square);
        tensor<fp32, [1, 1, 1, 70]> scale = rsqrt(epsilon = fp32(0.001), x = variance);
        tensor<fp32, [1, 5, 1, 70]> unit = mul(x = centered, y = scale);
        tensor<fp32, [1, 5, 1, 70]> scaled = mul(x = unit, y = tensor<fp32, [1, 5, 1, 1]>([1, 2, 3, 4, 5]));
        tensor<fp32, [1, 5, 1, 70]> r = add(x = tensor<fp32, [5, 1, 1]>([5, 4, 3, 2, 1]), y = scaled);)",
     .returnedToPreventFusion = "mean, square, variance, unit, scaled"},
    {.name = "SumOfProducts",
     .inputs =
         {{"cache", {1, 6, 1, 9}}, {"keepMask", {1, 1, 1, 9}}, {"column", {1, 6, 1, 1}}, {"updateMask", {9}}},
     .operations = R"(
        tensor<fp32, [1, 6, 1, 9]> kept = mul(x = cache, y = keepMask);
        tensor<fp32, [1, 6, 1, 9]> placed = mul(x = column, y = updateMask);
        tensor<fp32, [1, 6, 1, 9]> r = add(x = kept, y = placed);)",
     .returnedToPreventFusion = "kept, placed"},
    // Each half of the cache gets a new column. The result also contains the old second half, so only the
    // first half may be overwritten.
    {.name = "NewColumnInHalvesOfACache",
     .inputs = {{"cache", {1, 6, 1, 9}}, {"mask", {1, 1, 1, 9}}, {"column", {1, 3, 1, 1}}},
     .operations = R"(
        tensor<bool, [1, 1, 1, 9]> isUpdated = greater(x = mask, y = fp32(0.9));
        tensor<fp32, [1, 1, 1, 9]> updateMask = cast(dtype = string("fp32"), x = isUpdated);
        tensor<fp32, [1, 1, 1, 9]> keepMask = sub(x = fp32(1), y = updateMask);
        tensor<fp32, [1, 3, 1, 9]> oldFirst, tensor<fp32, [1, 3, 1, 9]> oldSecond = split(axis = int32(1), num_splits = int32(2), x = cache);
        tensor<fp32, [1, 3, 1, 9]> keptFirst = mul(x = oldFirst, y = keepMask);
        tensor<fp32, [1, 3, 1, 9]> placedInFirst = mul(x = column, y = updateMask);
        tensor<fp32, [1, 3, 1, 9]> newFirst = add(x = keptFirst, y = placedInFirst);
        tensor<fp32, [1, 3, 1, 9]> keptSecond = mul(x = oldSecond, y = keepMask);
        tensor<fp32, [1, 3, 1, 9]> placedInSecond = mul(x = column, y = updateMask);
        tensor<fp32, [1, 3, 1, 9]> newSecond = add(x = keptSecond, y = placedInSecond);
        tensor<fp32, [1, 9, 1, 9]> r = concat(axis = int32(1), interleave = bool(false), values = (newFirst, newSecond, oldSecond));)",
     .returnedToPreventFusion = "keptFirst, placedInFirst, keptSecond, placedInSecond"},
    {.name = "ConvolutionWithActivationAndSum",
     .inputs = {{"x", {1, 4, 1, 40}}, {"w", {6, 4, 1, 3}}, {"b", {6}}, {"summand", {1, 6, 1, 40}}},
     .operations = R"(
        tensor<fp32, [1, 6, 1, 40]> product = conv(bias = b, pad = tensor<int32, [4]>([0, 0, 1, 1]), pad_type = string("custom"), weight = w, x = x);
        tensor<fp32, [1, 6, 1, 40]> active = gelu(mode = string("EXACT"), x = product);
        tensor<fp32, [1, 6, 1, 40]> r = add(x = summand, y = active);)",
     .returnedToPreventFusion = "product, active"},
    {.name = "LinearWithActivationAndSum",
     .inputs = {{"x", {9, 4}}, {"w", {6, 4}}, {"b", {6}}, {"summand", {9, 6}}},
     .operations = R"(
        tensor<fp32, [9, 6]> product = linear(bias = b, weight = w, x = x);
        tensor<fp32, [9, 6]> active = silu(x = product);
        tensor<fp32, [9, 6]> r = add(x = active, y = summand);)",
     .returnedToPreventFusion = "product, active"},
    {.name = "ConvolutionOfSingleChannels",
     .inputs = {{"x", {2, 3, 21}}, {"w", {3, 1, 5}}, {"b", {3}}},
     .operations = R"(
        tensor<fp32, [2, 3, 21]> product = conv(bias = b, groups = int32(3), pad_type = string("same"), weight = w, x = x);
        tensor<fp32, [2, 3, 21]> r = relu(x = product);)",
     .returnedToPreventFusion = "product"},
};

void PrintTo(const Case& tested, std::ostream* stream) { *stream << tested.name; }

/// Returns numbers between -1 and 1 that differ for each phase.
MLMultiArray waves(const MLMultiArray::Shape& shape, float phase) {
    const MLMultiArray array(shape, MLMultiArrayDataType::float32);
    for (std::int64_t i = 0; i < array.count(); ++i)
        array.data<float>()[i] = std::sin(phase + 1.7f * static_cast<float>(i * i));
    return array;
}

class Fusion : public testing::TestWithParam<Case> {
protected:
    /// Runs a program with the case's inputs and returns "r".
    static std::vector<float> run(const std::string& operations, const std::string& results = "r") {
        std::vector<std::string> parameters;
        std::map<std::string, MLFeatureValue> inputs;
        for (const auto& [name, shape] : GetParam().inputs) {
            parameters.push_back(fmt::format("tensor<fp32, [{}]> {}", fmt::join(shape, ", "), name));
            inputs.emplace(name, waves(shape, static_cast<float>(inputs.size())));
        }
        const ModelFolder folder(fmt::format("func main<ios17>({}) {{\n{}\n}} -> ({});",
                                             fmt::join(parameters, ", "), operations, results));
        const MLModel model(folder.path());
        return model.prediction(MLDictionaryFeatureProvider(inputs))->multiArray("r")->toFloats();
    }
};

} // namespace

TEST_P(Fusion, DoesNotChangeResults) {
    const Case& tested = GetParam();
    const std::vector<float> fused = run(tested.operations);
    const std::vector<float> separate =
        run(tested.operations, std::string("r, ") + tested.returnedToPreventFusion);
    ASSERT_EQ(fused.size(), separate.size());
    for (std::size_t i = 0; i < fused.size(); ++i) EXPECT_NEAR(fused[i], separate[i], 2e-6) << i;
}

// With a misnamed argument, an operation isn't fused. It fails, or uses a default value.
TEST_P(Fusion, ToleratesAnyMisnamedArgument) {
    const std::string operations = GetParam().operations;
    const std::regex argument(R"((\(|, )(\w+) = )"); // "(x = " or ", y = "
    for (std::sregex_iterator found(operations.begin(), operations.end(), argument), end; found != end;
         ++found) {
        std::string damaged = operations;
        damaged.replace(found->position(2), found->length(2), "other");
        SCOPED_TRACE(damaged);
        runOrRefuse([&] { run(damaged); });
    }
}

INSTANTIATE_TEST_SUITE_P(, Fusion, testing::ValuesIn(cases),
                         [](const auto& tested) { return std::string(tested.param.name); });
