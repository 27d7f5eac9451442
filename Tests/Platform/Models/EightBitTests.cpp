#include "Platform/Models/Kernels/IntegerSums.h"
#include "Platform/Models/MLModel.h"
#include "Platform/System/Files.h"
#include "Tests/Support/Networks/FolderWriter.h"
#include "Tests/Support/Networks/WhisperNetworks.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <limits>
#include <string>
#include <vector>

using platform::MLDictionaryFeatureProvider;
using platform::MLModel;
using platform::MLModelConfiguration;
using platform::MLMultiArray;

// Models whose weights are converted to 8 bits return nearly the same as in single precision, with and
// without the processor's instructions for integer products.

namespace {

const MLModelConfiguration allWeightsInEightBits{.minQuantizedMatrixWidth = 1};
const MLModelConfiguration largeWeightsInEightBits{.minQuantizedMatrixWidth =
                                                       MLModelConfiguration::recommendedQuantizedMatrixWidth};

/// Returns the Euclidean distance.
double distance(const MLMultiArray& a, const MLMultiArray& b) {
    const std::vector<float> first = a.toFloats(), second = b.toFloats();
    double squares = 0;
    for (std::size_t i = 0; i < first.size(); ++i) squares += std::pow(double(first[i]) - second.at(i), 2);
    return std::sqrt(squares);
}
double norm(const MLMultiArray& array) {
    const MLMultiArray zeros(array.shape(), platform::MLMultiArrayDataType::float32);
    return distance(array, zeros);
}

/// Runs a model that has one input and one output.
MLMultiArray output(const MLModel& model, const MLMultiArray& x) {
    const auto results = model.prediction(
        MLDictionaryFeatureProvider({{model.modelDescription().inputDescriptionsByName.begin()->first, x}}));
    return *results->multiArray(*results->featureNames().begin());
}

// The networks transform a sequence. At each position, every output channel is the sum of all input channels,
// multiplied by weights. Products are computed in tiles, and these sizes leave the last ones partly empty.
constexpr int inChannels = 1030, outChannels = 200, positions = 75;

constexpr float weightScale = 0.1f, biasScale = 1; // of random numbers

/// Writes a network's operations, which read the input "x", and returns the name of the result.
using Write = std::function<std::string(FolderWriter&)>;

struct Network {
    std::string name;
    std::vector<int> input = {1, inChannels, positions}; ///< the shape of "x"
    Write write;
    double maxError = 0.012; ///< relative to the result for inputs without outliers; 8 bits cost about 1 %
    std::vector<int> outlierChannels = {}; ///< input channels that have much larger numbers or weights
    float outlierScale = 1;                ///< how much larger the numbers of these channels are
};

void save(const Network& network, const platform::Path& folder) {
    FolderWriter writer(folder);
    const std::string result = network.write(writer);
    writer.finish(FolderWriter::type(network.input) + " x", result);
}

struct Convolution {
    std::string bias = "", weight;
    int kernel = 1; ///< how many neighbouring positions are added up
    int stride = 1;
    std::string input = "x";
};
std::string convolve(const Convolution& convolution) {
    const auto& [bias, weight, kernel, stride, input] = convolution;
    return fmt::format(
        R"(conv(dilations = tensor<int32, [1]>([1]), groups = int32(1), pad = tensor<int32, [2]>([{0}, {0}]), pad_type = string("custom"), strides = tensor<int32, [1]>([{1}]), weight = {2}, {3}x = {4}))",
        kernel / 2, stride, weight, bias.empty() ? "" : "bias = " + bias + ", ", input);
}

// The following write a single operation, which multiplies "x" by weights.

/// Uses random weights, which replace "{}" in the operation.
Write withRandomWeights(const std::string& operation, const std::vector<int>& weightShape,
                        const std::vector<int>& resultShape) {
    return [=](FolderWriter& writer) {
        const std::string weights = writer.weight(weightShape, weightScale);
        return writer.add(resultShape, fmt::format(fmt::runtime(operation), weights));
    };
}
Write convolutionWith(const std::vector<float>& weights) {
    return [weights](FolderWriter& writer) {
        const auto weight = writer.constant({outChannels, inChannels, 1}, weights);
        return writer.add({1, outChannels, positions}, convolve({.weight = weight}));
    };
}
Write linearWith(const std::vector<float>& weights, int inputPositions) {
    return [weights, inputPositions](FolderWriter& writer) {
        const auto weight = writer.constant({outChannels, inChannels}, weights);
        return writer.add({inputPositions, outChannels}, fmt::format("linear(weight = {}, x = x)", weight));
    };
}

// The following return the weights of the first output channel, one for each input channel, then those of the
// second, and so on.

/// Returns weights between -range / 2 and range / 2.
std::vector<float> randomWeights(float range) {
    std::vector<float> weights = whisper::noise({outChannels * inChannels}).toFloats();
    for (float& weight : weights) weight *= range;
    return weights;
}

const std::vector<int> fewChannels = {3, 77, 500, 1021};

/// Returns random weights. Those of a few input channels are larger than the others by `factor`.
std::vector<float> weightsWithOutliers(float factor) {
    std::vector<float> weights = randomWeights(0.2f);
    for (int output = 0; output < outChannels; ++output)
        for (const int input : fewChannels) weights[output * inChannels + input] *= factor;
    return weights;
}

/// Returns weights with only 16 different values, unevenly spaced: the cubes of -8 to 7. Such weights are
/// stored in 4 bits each.
std::vector<float> weightsWithOnly16Values(bool exceptInOneChannel = false) {
    std::vector<float> weights = randomWeights(16);
    for (std::size_t i = 0; i < weights.size(); ++i) {
        const bool isException = exceptInOneChannel && i / inChannels == 1;
        if (!isException) weights[i] = std::floor(weights[i]);
        weights[i] = std::pow(weights[i], 3.0f);
    }
    return weights;
}

/// Returns weights whose average is about 0, but not after they are rounded to 8 bits.
std::vector<float> weightsWithRoundingBias() {
    constexpr int values[16] = {-5055, -3107, -1895, -1124, -686, -396, -183, -72,
                                45,    197,   421,   690,   1149, 1909, 3080, 5028};
    std::vector<float> weights = randomWeights(16);
    for (float& weight : weights)
        weight = float(values[int(std::floor(weight)) + 8]); // floor() returns -8 to 7
    return weights;
}

/// Returns weights of which only every 101st isn't 0.
std::vector<float> sparseWeights(bool exceptInSomeChannels = false) {
    std::vector<float> weights = randomWeights(1);
    for (std::size_t i = 0; i < weights.size(); ++i) {
        const bool isException = exceptInSomeChannels && i / inChannels % 3 == 1;
        if (i % 101 != 0 && !isException) weights[i] = 0;
    }
    return weights;
}

const Network networks[] = {
    {.name = "Convolution",
     .write =
         [](FolderWriter& writer) {
             const std::vector<int> shape{1, outChannels, positions}, weightShape{outChannels, inChannels, 1};
             const auto withBias =
                 writer.add(shape, convolve({.bias = writer.weight({outChannels}, biasScale),
                                             .weight = writer.weight(weightShape, weightScale)}));
             const auto active = writer.add(shape, "gelu(mode = string(\"EXACT\"), x = " + withBias + ")");
             const auto withoutBias =
                 writer.add(shape, convolve({.weight = writer.weight(weightShape, weightScale)}));
             return writer.add(shape, fmt::format("add(x = {}, y = {})", active, withoutBias));
         }},
    {.name = "FeedForward",
     .write =
         [](FolderWriter& writer) {
             constexpr int hiddenChannels = 700; // like the other sizes, not a multiple of a tile's
             const std::vector<int> outer{1, inChannels, positions}, hidden{1, hiddenChannels, positions};
             const auto first = writer.add(
                 hidden, convolve({.bias = writer.weight({hiddenChannels}, biasScale),
                                   .weight = writer.weight({hiddenChannels, inChannels, 1}, weightScale)}));
             const auto active = writer.add(hidden, "gelu(mode = string(\"EXACT\"), x = " + first + ")");
             const auto second = writer.add(
                 outer, convolve({.bias = writer.weight({inChannels}, biasScale),
                                  .weight = writer.weight({inChannels, hiddenChannels, 1}, weightScale),
                                  .input = active}));
             return writer.add(outer, "add(x = x, y = " + second + ")");
         }},
    {.name = "WideConvolution",
     .write = withRandomWeights(convolve({.weight = "{}", .kernel = 3, .stride = 2}),
                                /*weightShape=*/{outChannels, inChannels, 3},
                                /*resultShape=*/{1, outChannels, (positions + 1) / 2})},
    {.name = "SinglePositionOfManyChannels",
     .input = {1, 2 * inChannels, 1},
     .write = withRandomWeights(convolve({.weight = "{}"}), /*weightShape=*/{outChannels, 2 * inChannels, 1},
                                /*resultShape=*/{1, outChannels, 1})},
    {.name = "Linear",
     .input = {positions, inChannels},
     .write =
         [](FolderWriter& writer) {
             const std::vector<int> shape{positions, outChannels};
             const auto bias = writer.weight({outChannels}, biasScale),
                        weight = writer.weight({outChannels, inChannels}, weightScale);
             const auto withBias =
                 writer.add(shape, fmt::format("linear(bias = {}, weight = {}, x = x)", bias, weight));
             const auto withoutBias = writer.add(shape, fmt::format("linear(weight = {}, x = x)", weight));
             return writer.add(shape, fmt::format("add(x = {}, y = {})", withoutBias, withBias));
         }},
    {.name = "LinearAtThreePositions",
     .input = {3, inChannels},
     .write = withRandomWeights("linear(weight = {}, x = x)", /*weightShape=*/{outChannels, inChannels},
                                /*resultShape=*/{3, outChannels})},
    // In a few input channels, elements of x or weights are a hundred times as large as in the others.
    {.name = "LargeInputs",
     .write = convolutionWith(randomWeights(0.2f)),
     .maxError = 0.05,
     .outlierChannels = fewChannels,
     .outlierScale = 100},
    {.name = "LargeWeights",
     .write = convolutionWith(weightsWithOutliers(100)),
     .maxError = 0.05,
     .outlierChannels = fewChannels},
    // Here small weights make up for the large elements, so these channels count no more than the others.
    {.name = "LargeInputsWithSmallWeights",
     .write = convolutionWith(weightsWithOutliers(0.01f)),
     .outlierChannels = fewChannels,
     .outlierScale = 100},
    {.name = "MatrixOnTheRight",
     .input = {1, positions, inChannels},
     .write = withRandomWeights("matmul(x = x, y = {})", /*weightShape=*/{inChannels, outChannels},
                                /*resultShape=*/{1, positions, outChannels})},
    {.name = "SparseMatrixOnTheRight",
     .input = {1, positions, inChannels},
     .write =
         [](FolderWriter& writer) {
             const std::vector<int> shape{inChannels, outChannels};
             const auto stored = writer.sparseConstant(shape, sparseWeights());
             const auto weight = writer.add(shape, "cast(dtype = string(\"fp32\"), x = " + stored + ")");
             return writer.add({1, positions, outChannels}, "matmul(x = x, y = " + weight + ")");
         }},
    {.name = "TransposedMatrixOnTheRight",
     .input = {1, positions, inChannels},
     .write = withRandomWeights("matmul(transpose_y = bool(true), x = x, y = {})",
                                /*weightShape=*/{outChannels, inChannels},
                                /*resultShape=*/{1, positions, outChannels})},
    {.name = "MatrixOnTheLeft",
     .input = {2, inChannels, positions},
     .write = withRandomWeights("matmul(x = {}, y = x)", /*weightShape=*/{outChannels, inChannels},
                                /*resultShape=*/{2, outChannels, positions})},
    {.name = "TransposedMatrixOnTheLeft",
     .input = {2, inChannels, positions},
     .write = withRandomWeights("matmul(transpose_x = bool(true), x = {}, y = x)",
                                /*weightShape=*/{inChannels, outChannels},
                                /*resultShape=*/{2, outChannels, positions})},
    {.name = "WeightsWithOnly16Values", .write = convolutionWith(weightsWithOnly16Values())},
    {.name = "WeightsWithOnly16ValuesAtOnePosition",
     .input = {1, inChannels},
     .write = linearWith(weightsWithOnly16Values(), /*inputPositions=*/1)},
    {.name = "WeightsWithOnly16ValuesExceptInOneChannel",
     .write = convolutionWith(weightsWithOnly16Values(/*exceptInOneChannel=*/true))},
    // If these weights are simply rounded, their average changes. After the activation no input is negative,
    // so these errors would add up instead of cancelling each other out.
    {.name = "WeightsWithRoundingBiasAfterActivation",
     .input = {positions, inChannels},
     .write =
         [](FolderWriter& writer) {
             const auto active = writer.add({positions, inChannels}, "relu(x = x)");
             const auto weight = writer.constant({outChannels, inChannels}, weightsWithRoundingBias());
             return writer.add({positions, outChannels},
                               fmt::format("linear(weight = {}, x = {})", weight, active));
         },
     .maxError = 0.01},
    {.name = "SingleOutputChannel",
     .input = {positions, inChannels},
     .write =
         [](FolderWriter& writer) {
             const auto bias = writer.weight({1}, biasScale),
                        weight = writer.weight({1, inChannels}, weightScale);
             return writer.add({positions, 1},
                               fmt::format("linear(bias = {}, weight = {}, x = x)", bias, weight));
         }},
    {.name = "SparseWeights", .write = convolutionWith(sparseWeights())},
    {.name = "SparseWeightsAtManyPositions",
     .input = {positions, inChannels},
     .write = linearWith(sparseWeights(), /*inputPositions=*/positions)},
    {.name = "SparseWeightsAtOnePosition",
     .input = {1, inChannels},
     .write = linearWith(sparseWeights(), /*inputPositions=*/1)},
    {.name = "SparseWeightsExceptInSomeChannels",
     .write = convolutionWith(sparseWeights(/*exceptInSomeChannels=*/true))},
};

void PrintTo(const Network& network, std::ostream* stream) { *stream << network.name; }

class EightBits : public testing::TestWithParam<Network> {};

void withAndWithoutIntegerInstructions(const std::function<void()>& compare) {
    for (const bool areUsed : {true, false}) {
        SCOPED_TRACE(areUsed ? "with integer instructions" : "without integer instructions");
        platform::network::enableIntegerFunctions(areUsed);
        compare();
    }
    platform::network::enableIntegerFunctions(true);
}

} // namespace

TEST_P(EightBits, MatchSinglePrecisionClosely) {
    const Network& network = GetParam();
    const platform::TemporaryFolder folder;
    save(network, folder.path());
    const MLModel exact(folder.path()), quick(folder.path(), allWeightsInEightBits);

    const MLMultiArray x = whisper::noise({network.input.begin(), network.input.end()});
    const MLMultiArray withoutOutliers = x.copy();
    for (const int channel : network.outlierChannels)
        for (int i = channel * positions; i < (channel + 1) * positions; ++i) {
            x.set(i, x[i] * network.outlierScale);
            withoutOutliers.set(i, 0);
        }
    const MLMultiArray expected = output(exact, x);
    // Outliers make the result so large that errors in the rest would hardly count beside it.
    const double usualSize = norm(output(exact, withoutOutliers));
    withAndWithoutIntegerInstructions([&] {
        const double error = distance(output(quick, x), expected) / usualSize;
        EXPECT_LT(error, network.maxError);
        EXPECT_GT(error, 0) << "it didn't run in 8 bits";
    });
}
INSTANTIATE_TEST_SUITE_P(Products, EightBits, testing::ValuesIn(networks),
                         [](const auto& test) { return test.param.name; });

// A damaged network must not seem to work.
TEST(EightBitModels, NonFiniteNumbersSpreadAsInSinglePrecision) {
    constexpr float infinity = std::numeric_limits<float>::infinity();
    std::vector<float> weights = randomWeights(1);
    weights[3 * inChannels + 5] = std::nanf(""); // in output channel 3
    weights[4 * inChannels + 900] = infinity;
    const auto areFinite = [](const MLMultiArray& array) {
        std::vector<bool> result;
        for (const float element : array.toFloats()) result.push_back(std::isfinite(element));
        return result;
    };
    // The weights are converted to 8 bits. So is the input, unless it has only a few positions.
    for (const int inputPositions : {3, positions}) {
        const platform::TemporaryFolder folder;
        save(
            {.name = "", .input = {inputPositions, inChannels}, .write = linearWith(weights, inputPositions)},
            folder.path());
        const MLMultiArray x = whisper::noise({inputPositions, inChannels});
        x.set({2, 7}, infinity);
        const auto expected = areFinite(output(MLModel(folder.path()), x));
        const MLModel quick(folder.path(), allWeightsInEightBits);
        withAndWithoutIntegerInstructions([&] { EXPECT_EQ(areFinite(output(quick, x)), expected); });
    }
}

TEST(SparseConstants, KeepThePositionsOfTheirElements) {
    const platform::TemporaryFolder folder;
    FolderWriter writer(folder.path());
    std::vector<float> weights = sparseWeights(/*exceptInSomeChannels=*/true);
    for (float& weight : weights) weight = std::round(weight * 64) / 64; // fits half precision
    const std::vector<int> shape{outChannels, inChannels};
    const auto stored = writer.sparseConstant(shape, weights);
    writer.finish(writer.type(shape) + " x", writer.add(shape, "mul(x = x, y = " + stored + ")"));
    const MLMultiArray ones({outChannels, inChannels}, platform::MLMultiArrayDataType::float32);
    ones.fill(1);
    EXPECT_EQ(output(MLModel(folder.path()), ones).toFloats(), weights);
}

// Half of the attention goes to the first position, whose value is 0. So the result consists of the small
// shares of all others, which must not be lost in rounding.
TEST(EightBitModels, AttentionKeepsSmallShares) {
    constexpr int heads = 2, depth = 64, length = 333;
    const platform::TemporaryFolder folder;
    FolderWriter writer(folder.path());
    const std::vector<int> partShape{1, heads, depth, length}, scoresShape{1, heads, length, length};
    // x holds the queries of each head, then the keys, then the values.
    writer.line(fmt::format("{0} queries, {0} keys, {0} values = split(axis = int32(1), num_splits = "
                            "int32(3), x = x)[name = string(\"parts\")];",
                            writer.type(partShape)));
    const auto scores = writer.add(
        scoresShape, "matmul(transpose_x = bool(true), transpose_y = bool(false), x = queries, y = keys)");
    const auto scaled = writer.add(scoresShape, "mul(x = " + scores + ", y = fp32(0x1p-3))"); // 1 / 8
    const auto attention = writer.add(scoresShape, "softmax(axis = int32(-1), x = " + scaled + ")");
    const auto result = writer.add(
        partShape,
        "matmul(transpose_x = bool(false), transpose_y = bool(true), x = values, y = " + attention + ")");
    writer.finish(writer.type({1, 3 * heads, depth, length}) + " x", result);

    const MLMultiArray x = whisper::noise({1, 3 * heads, depth, length});
    // Queries of about 1 give the first position a score of about log(length), and all others one of about 0.
    // So the first position gets about as much attention as all others together.
    const double firstKey = std::log(length) * 8 / depth; // the network divides scores by 8
    for (int head = 0; head < heads; ++head)
        for (int i = 0; i < depth; ++i) {
            for (int position = 0; position < length; ++position)
                x.set({0, head, i, position}, 1 + x[{0, head, i, position}]);
            x.set({0, heads + head, i, 0}, firstKey);
            x.set({0, 2 * heads + head, i, 0}, 0); // the first value
        }
    const MLMultiArray expected = output(MLModel(folder.path()), x);
    withAndWithoutIntegerInstructions([&] {
        const MLModel quick(folder.path(), allWeightsInEightBits);
        EXPECT_LT(distance(output(quick, x), expected) / norm(expected), 0.01);
    });
}

TEST(EightBitModels, StayNearSinglePrecisionOverManyLayers) {
    const platform::TemporaryFolder folder;
    whisper::Size size = whisper::turbo;
    size.frames = 96;
    size.repeatsWeights = true; // keeps the file small
    whisper::writeEncoder(folder.path(), size);
    const int inputFrames = 2 * size.frames; // the encoder halves their number
    const MLMultiArray window = whisper::noise({1, size.bands, 1, inputFrames});
    const MLMultiArray expected = output(MLModel(folder.path()), window);
    const MLModel quick(folder.path(), largeWeightsInEightBits);
    EXPECT_LT(distance(output(quick, window), expected) / norm(expected), 0.02);
}

// The keys and values of the sound are computed once and kept in half precision.
TEST(EightBitModels, DecodersStayNearSinglePrecisionOverManyTokens) {
    const platform::TemporaryFolder folder;
    const whisper::Size size{
        .name = "", .width = 256, .heads = 4, .decoderLayers = 2, .vocabulary = 1000, .frames = 333};
    whisper::writeDecoder(folder.path(), size);
    withAndWithoutIntegerInstructions([&] {
        whisper::Decoding exact(MLModel(folder.path()), size);
        whisper::Decoding quick(MLModel(folder.path(), largeWeightsInEightBits), size);
        for (int token = 0; token < 5; ++token) {
            const MLMultiArray expected = exact.next();
            EXPECT_LT(distance(quick.next(), expected) / norm(expected), 0.02);
        }
    });
}
