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
using platform::MLMultiArray;

// Models that may run in 8 bits return nearly the same as in single precision, with and without the
// processor's instructions for integer products.

namespace {

double size(const MLMultiArray& array) {
    double squares = 0;
    for (const float element : array.toFloats()) squares += std::pow(double(element), 2);
    return std::sqrt(squares);
}

MLMultiArray difference(const MLMultiArray& a, const MLMultiArray& b) {
    std::vector<float> elements = a.toFloats();
    const std::vector<float> others = b.toFloats();
    for (std::size_t i = 0; i < elements.size(); ++i) elements[i] -= others.at(i);
    return MLMultiArray::ofFloats(a.shape(), elements);
}

MLMultiArray output(const MLModel& model, const MLMultiArray& x) {
    const auto results = model.prediction(
        MLDictionaryFeatureProvider({{model.modelDescription().inputDescriptionsByName.begin()->first, x}}));
    return *results->multiArray(*results->featureNames().begin());
}

constexpr double usualTolerance = 0.012;

/// A network of one input "x" and one result, whose weights may all be held in 8 bits.
struct Network {
    std::string name;
    std::vector<int> input, result;
    std::function<std::string(FolderWriter&)> write; ///< returns the result's name
    double tolerance = usualTolerance;               ///< relative to the result without the uneven channels
    std::vector<int> unevenChannels = {};
    float factor = 1; ///< scales the input of those channels
};

std::vector<float> randomNumbers(std::size_t count, float scale) {
    std::vector<float> elements = whisper::noise({static_cast<std::int64_t>(count)}).toFloats();
    for (float& element : elements) element *= scale;
    return elements;
}

std::string convolution(const std::string& weight, const std::string& more = "", int kernel = 1,
                        int stride = 1) {
    return fmt::format(
        "conv(dilations = tensor<int32, [1]>([1]), groups = int32(1), pad = tensor<int32, [2]>([{0}, "
        "{0}]), pad_type = string(\"custom\"), strides = tensor<int32, [1]>([{1}]), weight = {2}, {3}x = x)",
        kernel / 2, stride, weight, more);
}

constexpr int channels = 1030, columns = 75;

const std::vector<int> fewChannels = {3, 77, 500, 1021};

std::vector<float> unevenWeights(float factor) {
    std::vector<float> weights = randomNumbers(200 * channels, 0.2f);
    for (std::size_t i = 0; i < weights.size(); ++i)
        if (std::count(fewChannels.begin(), fewChannels.end(), int(i % channels))) weights[i] *= factor;
    return weights;
}

/// Returns 16 different values. With `isOneRowOther`, one row has more.
std::vector<float> fewDifferentWeights(bool isOneRowOther) {
    std::vector<float> weights = randomNumbers(200 * channels, 16);
    for (std::size_t i = 0; i < weights.size(); ++i)
        if (!isOneRowOther || i / channels != 1) weights[i] = std::floor(weights[i]) + 0.7f;
    return weights;
}

/// Returns weights of which about one in a hundred isn't 0. With `areSomeRowsFull`, some rows have no zeros.
std::vector<float> fewWeights(bool areSomeRowsFull) {
    std::vector<float> weights = randomNumbers(200 * channels, 1);
    for (std::size_t i = 0; i < weights.size(); ++i)
        if (i * 7919 % 101 != 5 && !(areSomeRowsFull && i / channels % 3 == 1)) weights[i] = 0;
    return weights;
}

/// Returns 16 different values with an average of 0, which rounding to 8 bits changes.
std::vector<float> weightsWithRest() {
    constexpr int values[16] = {-5055, -3107, -1895, -1124, -686, -396, -183, -72,
                                45,    197,   421,   690,   1149, 1909, 3080, 5028};
    std::vector<float> weights = randomNumbers(200 * channels, 16);
    for (float& weight : weights) weight = float(values[int(std::floor(weight)) + 8]);
    return weights;
}

Network manyPlaces(const char* name, const std::vector<float>& weights, double tolerance = usualTolerance,
                   const std::vector<int>& unevenChannels = {}, float factor = 1) {
    return {
        name,
        {1, channels, columns},
        {1, 200, columns},
        [weights](FolderWriter& writer) {
            return writer.add({1, 200, columns}, convolution(writer.constant({200, channels, 1}, weights)));
        },
        tolerance,
        unevenChannels,
        factor};
}
Network rowByRow(const char* name, const std::vector<float>& weights, int rows) {
    return {name, {rows, channels}, {rows, 200}, [weights, rows](FolderWriter& writer) {
                return writer.add({rows, 200}, fmt::format("linear(weight = {}, x = x)",
                                                           writer.constant({200, channels}, weights)));
            }};
}

const Network networks[] = {
    {"Convolution",
     {1, channels, columns},
     {1, 200, columns},
     [](FolderWriter& writer) {
         const auto bias = "bias = " + writer.weight({200}, 1) + ", ";
         const auto sum =
             writer.add({1, 200, columns}, convolution(writer.weight({200, channels, 1}, 0.1f), bias));
         const auto active = writer.add({1, 200, columns}, "gelu(mode = string(\"EXACT\"), x = " + sum + ")");
         const auto other =
             writer.add({1, 200, columns}, convolution(writer.weight({200, channels, 1}, 0.1f)));
         return writer.add({1, 200, columns}, fmt::format("add(x = {}, y = {})", active, other));
     }},
    {"FeedForward",
     {1, channels, columns},
     {1, channels, columns},
     [](FolderWriter& writer) {
         constexpr int between = 700;
         const auto up =
             writer.add({1, between, columns}, convolution(writer.weight({between, channels, 1}, 0.1f),
                                                           "bias = " + writer.weight({between}, 1) + ", "));
         const auto active =
             writer.add({1, between, columns}, "gelu(mode = string(\"EXACT\"), x = " + up + ")");
         std::string down = convolution(writer.weight({channels, between, 1}, 0.1f),
                                        "bias = " + writer.weight({channels}, 1) + ", ");
         down.replace(down.rfind("x = x"), 5, "x = " + active);
         const auto sum = writer.add({1, channels, columns}, down);
         return writer.add({1, channels, columns}, "add(x = x, y = " + sum + ")");
     }},
    {"WideConvolution",
     {1, channels, columns},
     {1, 200, 38},
     [](FolderWriter& writer) {
         return writer.add({1, 200, 38}, convolution(writer.weight({200, channels, 3}, 0.1f), "", 3, 2));
     }},
    {"SinglePlace",
     {1, 2 * channels, 1},
     {1, 200, 1},
     [](FolderWriter& writer) {
         return writer.add({1, 200, 1}, convolution(writer.weight({200, 2 * channels, 1}, 0.1f)));
     }},
    {"Linear",
     {columns, channels},
     {columns, 200},
     [](FolderWriter& writer) {
         const auto bias = writer.weight({200}, 1), weight = writer.weight({200, channels}, 0.1f);
         const auto sum =
             writer.add({columns, 200}, fmt::format("linear(bias = {}, weight = {}, x = x)", bias, weight));
         const auto other = writer.add({columns, 200}, fmt::format("linear(weight = {}, x = x)", weight));
         return writer.add({columns, 200}, fmt::format("add(x = {}, y = {})", other, sum));
     }},
    {"LinearOfFewRows",
     {3, channels},
     {3, 200},
     [](FolderWriter& writer) {
         return writer.add({3, 200},
                           fmt::format("linear(weight = {}, x = x)", writer.weight({200, channels}, 1)));
     }},
    // A few channels have an input a hundred times as large as the rest, or such weights, or such an input
    // with weights so small that these channels count no more than the rest.
    {"LargeChannels",
     {1, channels, columns},
     {1, 200, columns},
     [](FolderWriter& writer) {
         return writer.add({1, 200, columns}, convolution(writer.weight({200, channels, 1}, 0.1f)));
     },
     0.05,
     fewChannels,
     100},
    manyPlaces("LargeWeights", unevenWeights(100), 0.05, fewChannels),
    manyPlaces("LargeChannelsWithSmallWeights", unevenWeights(0.01f), usualTolerance, fewChannels, 100),
    {"MatrixOnTheRight",
     {1, columns, channels},
     {1, columns, 200},
     [](FolderWriter& writer) {
         return writer.add({1, columns, 200}, "matmul(x = x, y = " + writer.weight({channels, 200}, 1) + ")");
     }},
    {"PackedMatrixOnTheRight",
     {1, columns, channels},
     {1, columns, 200},
     [](FolderWriter& writer) {
         const auto packed = writer.sparseConstant({channels, 200}, fewWeights(false));
         const auto whole = writer.add({channels, 200}, "cast(dtype = string(\"fp32\"), x = " + packed + ")");
         return writer.add({1, columns, 200}, "matmul(x = x, y = " + whole + ")");
     }},
    {"TurnedMatrixOnTheRight",
     {1, columns, channels},
     {1, columns, 200},
     [](FolderWriter& writer) {
         return writer.add({1, columns, 200}, "matmul(transpose_y = bool(true), x = x, y = " +
                                                  writer.weight({200, channels}, 1) + ")");
     }},
    {"MatrixOnTheLeft",
     {2, channels, columns},
     {2, 200, columns},
     [](FolderWriter& writer) {
         return writer.add({2, 200, columns}, "matmul(x = " + writer.weight({200, channels}, 1) + ", y = x)");
     }},
    {"TurnedMatrixOnTheLeft",
     {2, channels, columns},
     {2, 200, columns},
     [](FolderWriter& writer) {
         return writer.add({2, 200, columns}, "matmul(transpose_x = bool(true), x = " +
                                                  writer.weight({channels, 200}, 1) + ", y = x)");
     }},
    manyPlaces("FewDifferentWeights", fewDifferentWeights(false)),
    rowByRow("FewDifferentWeightsForOneRow", fewDifferentWeights(false), 1),
    manyPlaces("FewDifferentWeightsInMostRows", fewDifferentWeights(true)),
    {"FewDifferentWeightsBehindActivation",
     {columns, channels},
     {columns, 200},
     [](FolderWriter& writer) {
         const auto active = writer.add({columns, channels}, "relu(x = x)");
         const auto weight = writer.constant({200, channels}, weightsWithRest());
         return writer.add({columns, 200}, fmt::format("linear(weight = {}, x = {})", weight, active));
     },
     0.01},
    {"SingleRow",
     {columns, channels},
     {columns, 1},
     [](FolderWriter& writer) {
         const auto bias = writer.weight({1}, 1000), weight = writer.weight({1, channels}, 0.1f);
         return writer.add({columns, 1}, fmt::format("linear(bias = {}, weight = {}, x = x)", bias, weight));
     }},
    manyPlaces("FewWeights", fewWeights(false)),
    rowByRow("FewWeightsForManyRows", fewWeights(false), columns),
    rowByRow("FewWeightsForOneRow", fewWeights(false), 1),
    manyPlaces("FewWeightsInMostRows", fewWeights(true)),
};

void PrintTo(const Network& network, std::ostream* stream) { *stream << network.name; }

class EightBits : public testing::TestWithParam<Network> {};

/// Calls `compare` with and without the processor's instructions for integer products.
void withAndWithoutIntegers(const std::function<void()>& compare) {
    for (const bool areUsed : {true, false}) {
        SCOPED_TRACE(areUsed ? "with integers" : "without integers");
        platform::network::enableIntegerFunctions(areUsed);
        compare();
    }
    platform::network::enableIntegerFunctions(true);
}

} // namespace

TEST_P(EightBits, MatchSinglePrecisionClosely) {
    const Network& network = GetParam();
    const platform::TemporaryFolder folder;
    FolderWriter writer(folder.path());
    const std::string result = network.write(writer);
    writer.finish(FolderWriter::type(network.input) + " x", result);
    const MLModel exact(folder.path()), quick(folder.path(), {.minQuantizedMatrixWidth = 1});

    const MLMultiArray x = whisper::noise({network.input.begin(), network.input.end()}), even = x.copy();
    for (const int channel : network.unevenChannels)
        for (int i = channel * columns; i < (channel + 1) * columns; ++i) {
            x.set(i, x[i] * network.factor);
            even.set(i, 0);
        }
    const MLMultiArray expected = output(exact, x);
    const double whole = size(output(exact, even));
    withAndWithoutIntegers([&] {
        const double distance = size(difference(output(quick, x), expected)) / whole;
        EXPECT_LT(distance, network.tolerance);
        EXPECT_GT(distance, 0) << "it didn't run in 8 bits";
    });
}
INSTANTIATE_TEST_SUITE_P(Products, EightBits, testing::ValuesIn(networks),
                         [](const auto& test) { return test.param.name; });

// A damaged network must not seem to work.
TEST(EightBitModels, NonFiniteNumbersSpreadAsInSinglePrecision) {
    constexpr float infinity = std::numeric_limits<float>::infinity();
    std::vector<float> weights = randomNumbers(200 * channels, 1);
    weights[3 * channels + 5] = std::nanf("");
    weights[4 * channels + 900] = infinity;
    const auto areNumbers = [](const MLMultiArray& array) {
        std::vector<bool> all;
        for (const float element : array.toFloats()) all.push_back(std::isfinite(element));
        return all;
    };
    for (const int rows : {3, columns}) {
        const Network network = rowByRow("", weights, rows);
        const platform::TemporaryFolder folder;
        FolderWriter writer(folder.path());
        const std::string result = network.write(writer);
        writer.finish(FolderWriter::type(network.input) + " x", result);
        const MLMultiArray x = whisper::noise({rows, channels});
        x.set(2 * channels + 7, infinity);
        const auto expected = areNumbers(output(MLModel(folder.path()), x));
        const MLModel quick(folder.path(), {.minQuantizedMatrixWidth = 1});
        withAndWithoutIntegers([&] { EXPECT_EQ(areNumbers(output(quick, x)), expected); });
    }
}

TEST(EightBitModels, SparseWeightsKeepTheirPositions) {
    const platform::TemporaryFolder folder;
    FolderWriter writer(folder.path());
    std::vector<float> weights = fewWeights(true);
    for (float& weight : weights) weight = std::round(weight * 64) / 64; // fits half precision
    const std::vector<int> shape{200, channels};
    const auto stored = writer.sparseConstant(shape, weights);
    writer.finish(writer.type(shape) + " x", writer.add(shape, "mul(x = x, y = " + stored + ")"));
    const MLMultiArray ones(std::vector<std::int64_t>{200, channels},
                            platform::MLMultiArrayDataType::float32);
    ones.fill(1);
    EXPECT_EQ(output(MLModel(folder.path()), ones).toFloats(), weights);
}

// Half of the attention goes to one position whose value is 0: what counts is the little left for the others.
TEST(EightBitModels, AttentionKeepsSmallShares) {
    constexpr int heads = 2, depth = 64, places = 333;
    const platform::TemporaryFolder folder;
    FolderWriter writer(folder.path());
    const std::vector<int> one{1, heads, depth, places};
    writer.line(
        fmt::format("{0} query, {0} key, {0} value = split(axis = int32(1), num_splits = int32(3), x = "
                    "x)[name = string(\"parts\")];",
                    writer.type(one)));
    const auto scores =
        writer.add({1, heads, places, places},
                   "matmul(transpose_x = bool(true), transpose_y = bool(false), x = query, y = key)");
    const auto scaled = writer.add({1, heads, places, places}, "mul(x = " + scores + ", y = fp32(0x1p-3))");
    const auto shares =
        writer.add({1, heads, places, places}, "softmax(axis = int32(-1), x = " + scaled + ")");
    const auto result = writer.add(
        one, "matmul(transpose_x = bool(false), transpose_y = bool(true), x = value, y = " + shares + ")");
    writer.finish(writer.type({1, 3 * heads, depth, places}) + " x", result);

    const MLMultiArray x = whisper::noise({1, 3 * heads, depth, places});
    for (int row = 0; row < heads * depth; ++row) {
        for (int place = 0; place < places; ++place) x.set(row * places + place, x[row * places + place] + 1);
        x.set((heads * depth + row) * places, 0.73);
        x.set((2 * heads * depth + row) * places, 0);
    }
    const MLMultiArray expected = output(MLModel(folder.path()), x);
    withAndWithoutIntegers([&] {
        const MLModel quick(folder.path(), {.minQuantizedMatrixWidth = 1});
        EXPECT_LT(size(difference(output(quick, x), expected)) / size(expected), 0.01);
    });
}

TEST(EightBitModels, StayNearSinglePrecisionOverManyLayers) {
    const platform::TemporaryFolder folder;
    whisper::Size network = whisper::turbo;
    network.frames = 96;
    network.repeatsWeights = true;
    whisper::writeEncoder(folder.path(), network);
    const MLMultiArray window = whisper::noise({1, network.bands, 1, 2 * network.frames});
    const MLMultiArray expected = output(MLModel(folder.path()), window);
    const MLModel quick(folder.path(), {.minQuantizedMatrixWidth =
                                            platform::MLModelConfiguration::recommendedQuantizedMatrixWidth});
    EXPECT_LT(size(difference(output(quick, window), expected)) / size(expected), 0.02);
}

// The keys and values of the sound are computed once and kept in half precision.
TEST(EightBitModels, DecodersStayNearSinglePrecisionOverManyTokens) {
    const platform::TemporaryFolder folder;
    const whisper::Size network{
        .name = "", .width = 256, .heads = 4, .decoderLayers = 2, .vocabulary = 1000, .frames = 333};
    whisper::writeDecoder(folder.path(), network);
    whisper::Decoding exact(MLModel(folder.path()), network);
    withAndWithoutIntegers([&] {
        whisper::Decoding quick(
            MLModel(folder.path(), {.minQuantizedMatrixWidth =
                                        platform::MLModelConfiguration::recommendedQuantizedMatrixWidth}),
            network);
        for (int token = 0; token < 5; ++token) {
            const MLMultiArray expected = exact.next();
            EXPECT_LT(size(difference(quick.next(), expected)) / size(expected), 0.02);
        }
        exact = whisper::Decoding(MLModel(folder.path()), network);
    });
}
