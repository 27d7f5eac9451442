#include "Platform/Models/MLModel.h"
#include "Tests/Platform/Models/Damage.h"
#include "Tests/Platform/Models/ModelFolder.h"

#include <gtest/gtest.h>

#include <cmath>
#include <string>

using namespace platform;

// Fused operations must return the same as separate ones. A program that also returns the values between them
// prevents their fusion.

namespace {

struct Case {
    const char* name;
    const char* inputs; ///< "x [1, 4, 1, 5]; y [3]"
    const char* operations;
    const char* result;
    const char* between;
};

void PrintTo(const Case& tested, std::ostream* stream) { *stream << tested.name; }

class Fusion : public testing::TestWithParam<Case> {};

MLMultiArray waves(const MLMultiArray::Shape& shape, float phase) {
    const MLMultiArray array(shape, MLMultiArrayDataType::float32);
    for (std::int64_t i = 0; i < array.count(); ++i)
        array.data<float>()[i] = std::sin(phase + 1.7f * static_cast<float>(i * i));
    return array;
}

} // namespace

TEST_P(Fusion, DoesNotChangeResults) {
    const Case& tested = GetParam();
    std::string parameters;
    std::map<std::string, MLFeatureValue> inputs;
    std::istringstream all(tested.inputs);
    for (std::string input; std::getline(all, input, ';');) {
        std::string name;
        MLMultiArray::Shape shape;
        std::istringstream words(input);
        words >> name;
        words.ignore(2);
        for (std::int64_t size; words >> size; words.ignore(1)) shape.push_back(size);
        parameters += (parameters.empty() ? "tensor<fp32, " : ", tensor<fp32, ") +
                      input.substr(input.find('[')) + "> " + name;
        inputs.emplace(name, waves(shape, static_cast<float>(inputs.size())));
    }
    std::string operations = tested.operations;
    const auto run = [&](const std::string& results) {
        const ModelFolder folder("func main<ios17>(" + parameters + ") {\n" + operations + "\n} -> (" +
                                 results + ");");
        return MLModel(folder.path())
            .prediction(MLDictionaryFeatureProvider(inputs))
            ->multiArray(tested.result)
            ->toFloats();
    };
    const auto joined = run(tested.result), apart = run(std::string(tested.result) + ", " + tested.between);
    ASSERT_EQ(joined.size(), apart.size());
    for (std::size_t i = 0; i < joined.size(); ++i) EXPECT_NEAR(joined[i], apart[i], 2e-6) << i;

    // An operation with a missing or misnamed argument isn't fused: it fails, or uses its default.
    const std::string sound = operations;
    for (std::size_t at = sound.find(" = "); at != std::string::npos; at = sound.find(" = ", at + 1)) {
        const std::size_t start = sound.find_last_of("(, ", at - 1) + 1;
        if (sound[start - 1] == ' ' && sound[start - 2] != ',') continue; // a result, not an argument
        operations = sound;
        operations.replace(start, at - start, "other");
        SCOPED_TRACE(operations);
        runsOrIsRefused([&] { run(tested.result); });
    }
}

INSTANTIATE_TEST_SUITE_P(
    , Fusion,
    testing::Values(Case{"AttentionInColumns",
                         "q [1, 2, 4, 130]; k [1, 2, 4, 7]; v [1, 2, 3, 7]; mask [1, 1, 130, 7]", R"(
             tensor<fp32, [1, 2, 130, 7]> scores = matmul(transpose_x = bool(true), x = q, y = k);
             tensor<fp32, [1, 2, 130, 7]> scaled = mul(x = scores, y = fp32(0.5));
             tensor<fp32, [1, 2, 130, 7]> masked = add(x = scaled, y = mask);
             tensor<fp32, [1, 2, 130, 7]> weights = softmax(axis = int32(-1), x = masked);
             tensor<fp32, [1, 2, 3, 130]> r = matmul(transpose_y = bool(true), x = v, y = weights);)",
                         "r", "scores, weights"},
                    Case{"AttentionInRows", "q [2, 100, 4]; k [2, 7, 4]; v [2, 7, 3]; mask [7]", R"(
             tensor<fp32, [2, 100, 7]> scores = matmul(transpose_y = bool(true), x = q, y = k);
             tensor<fp32, [2, 100, 7]> masked = add(x = mask, y = scores);
             tensor<fp32, [2, 100, 7]> weights = softmax(axis = int32(2), x = masked);
             tensor<fp32, [2, 100, 3]> r = matmul(x = weights, y = v);)",
                         "r", "scores, weights"},
                    Case{"AttentionOfOneQuery", "q [1, 2, 4, 1]; k [1, 2, 4, 9]; v [1, 2, 4, 9]", R"(
             tensor<fp32, [1, 2, 1, 9]> scores = matmul(transpose_x = bool(true), x = q, y = k);
             tensor<fp32, [1, 2, 1, 9]> weights = softmax(axis = int32(-1), x = scores);
             tensor<fp32, [1, 2, 4, 1]> r = matmul(transpose_y = bool(true), x = v, y = weights);)",
                         "r", "scores, weights"},
                    Case{"AttentionWithANewColumnInItsCaches",
                         "q [1, 2, 4, 1]; keys [1, 8, 1, 9]; values [1, 8, 1, 9]; key [1, 8, 1, 1]; value "
                         "[1, 8, 1, 1]; elsewhere [1, 1, 1, 9]; here [1, 1, 1, 9]; mask [1, 1, 1, 9]",
                         R"(
             tensor<fp32, [1, 8, 1, 9]> keptKeys = mul(x = keys, y = elsewhere);
             tensor<fp32, [1, 8, 1, 9]> placedKey = mul(x = key, y = here);
             tensor<fp32, [1, 8, 1, 9]> allKeys = add(x = keptKeys, y = placedKey);
             tensor<fp32, [1, 8, 1, 9]> keptValues = mul(x = values, y = elsewhere);
             tensor<fp32, [1, 8, 1, 9]> placedValue = mul(x = value, y = here);
             tensor<fp32, [1, 8, 1, 9]> allValues = add(x = keptValues, y = placedValue);
             tensor<fp32, [1, 2, 4, 9]> k = reshape(shape = tensor<int32, [4]>([1, 2, 4, 9]), x = allKeys);
             tensor<fp32, [1, 2, 4, 9]> v = reshape(shape = tensor<int32, [4]>([1, 2, 4, 9]), x = allValues);
             tensor<fp32, [1, 2, 1, 9]> scores = matmul(transpose_x = bool(true), x = q, y = k);
             tensor<fp32, [1, 2, 1, 9]> masked = add(x = scores, y = mask);
             tensor<fp32, [1, 2, 1, 9]> weights = softmax(axis = int32(-1), x = masked);
             tensor<fp32, [1, 2, 4, 1]> r = matmul(transpose_y = bool(true), x = v, y = weights);)",
                         "r", "allKeys, allValues, weights"},
                    Case{"LayerNorm", "x [1, 5, 1, 70]", R"(
             tensor<fp32, [1, 1, 1, 70]> mean = reduce_mean(axes = tensor<int32, [1]>([1]), keep_dims = bool(true), x = x);
             tensor<fp32, [1, 5, 1, 70]> centered = sub(x = x, y = mean);
             tensor<fp32, [1, 5, 1, 70]> square = mul(x = centered, y = centered);
             tensor<fp32, [1, 1, 1, 70]> variance = reduce_mean(axes = tensor<int32, [1]>([1]), keep_dims = bool(true), x = square);
             tensor<fp32, [1, 1, 1, 70]> scale = rsqrt(epsilon = fp32(0.001), x = variance);
             tensor<fp32, [1, 5, 1, 70]> unit = mul(x = centered, y = scale);
             tensor<fp32, [1, 5, 1, 70]> scaled = mul(x = unit, y = tensor<fp32, [1, 5, 1, 1]>([1, 2, 3, 4, 5]));
             tensor<fp32, [1, 5, 1, 70]> r = add(x = tensor<fp32, [5, 1, 1]>([5, 4, 3, 2, 1]), y = scaled);)",
                         "r", "mean, square, variance, unit, scaled"},
                    Case{"SumOfProducts",
                         "cache [1, 6, 1, 9]; elsewhere [1, 1, 1, 9]; column [1, 6, 1, 1]; here [9]", R"(
             tensor<fp32, [1, 6, 1, 9]> kept = mul(x = cache, y = elsewhere);
             tensor<fp32, [1, 6, 1, 9]> placed = mul(x = column, y = here);
             tensor<fp32, [1, 6, 1, 9]> r = add(x = kept, y = placed);)",
                         "r", "kept, placed"},
                    // The first part is no longer needed, but the second is.
                    Case{"NewColumnInPartsOfACache",
                         "cache [1, 6, 1, 9]; mask [1, 1, 1, 9]; column [1, 3, 1, 1]",
                         R"(
             tensor<bool, [1, 1, 1, 9]> isHere = greater(x = mask, y = fp32(0.9));
             tensor<fp32, [1, 1, 1, 9]> here = cast(dtype = string("fp32"), x = isHere);
             tensor<fp32, [1, 1, 1, 9]> elsewhere = sub(x = fp32(1), y = here);
             tensor<fp32, [1, 3, 1, 9]> first, tensor<fp32, [1, 3, 1, 9]> second = split(axis = int32(1), num_splits = int32(2), x = cache);
             tensor<fp32, [1, 3, 1, 9]> firstKept = mul(x = first, y = elsewhere);
             tensor<fp32, [1, 3, 1, 9]> placed = mul(x = column, y = here);
             tensor<fp32, [1, 3, 1, 9]> newFirst = add(x = firstKept, y = placed);
             tensor<fp32, [1, 3, 1, 9]> secondKept = mul(x = second, y = elsewhere);
             tensor<fp32, [1, 3, 1, 9]> alsoPlaced = mul(x = column, y = here);
             tensor<fp32, [1, 3, 1, 9]> newSecond = add(x = secondKept, y = alsoPlaced);
             tensor<fp32, [1, 9, 1, 9]> r = concat(axis = int32(1), interleave = bool(false), values = (newFirst, newSecond, second));)",
                         "r", "firstKept, placed, secondKept, alsoPlaced"},
                    Case{"ConvolutionWithActivationAndSum",
                         "x [1, 4, 1, 40]; w [6, 4, 1, 3]; b [6]; rest [1, 6, 1, 40]", R"(
             tensor<fp32, [1, 6, 1, 40]> product = conv(bias = b, pad = tensor<int32, [4]>([0, 0, 1, 1]), pad_type = string("custom"), weight = w, x = x);
             tensor<fp32, [1, 6, 1, 40]> active = gelu(mode = string("EXACT"), x = product);
             tensor<fp32, [1, 6, 1, 40]> r = add(x = rest, y = active);)",
                         "r", "product, active"},
                    Case{"LinearWithActivationAndSum", "x [9, 4]; w [6, 4]; b [6]; rest [9, 6]", R"(
             tensor<fp32, [9, 6]> product = linear(bias = b, weight = w, x = x);
             tensor<fp32, [9, 6]> active = silu(x = product);
             tensor<fp32, [9, 6]> r = add(x = active, y = rest);)",
                         "r", "product, active"},
                    Case{"ConvolutionOfSingleChannels", "x [2, 3, 21]; w [3, 1, 5]; b [3]", R"(
             tensor<fp32, [2, 3, 21]> product = conv(bias = b, groups = int32(3), pad_type = string("same"), weight = w, x = x);
             tensor<fp32, [2, 3, 21]> r = relu(x = product);)",
                         "r", "product"}),
    [](const auto& tested) { return std::string(tested.param.name); });
