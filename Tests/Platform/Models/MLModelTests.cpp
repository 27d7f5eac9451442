#include "Platform/Models/MLModel.h"
#include "Platform/Models/Memory.h"
#include "Platform/System/Files.h"
#include "Platform/System/Host.h"
#include "Tests/Platform/Models/ModelFolder.h"
#include "Tests/Support/Networks/WhisperNetworks.h"
#include "Tests/Support/RefusedThreads.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <atomic>
#include <fmt/format.h>
#include <optional>
#include <string>
#include <thread>

using namespace platform;
using Inputs = MLDictionaryFeatureProvider;
using testing::ElementsAre;
using testing::HasSubstr;
using Reason = MLModelError::Reason;
using Type = MLMultiArrayDataType;

namespace {

/// Returns the error that an action throws.
std::optional<MLModelError> failure(const std::function<void()>& action) {
    try {
        action();
        return std::nullopt;
    } catch (const MLModelError& error) {
        return error;
    }
}

std::vector<float> result(const MLModel& model, const Inputs& inputs, const char* name = "y") {
    return model.prediction(inputs)->multiArray(name)->toFloats();
}

const char* const doubling = R"(func main<ios17>(tensor<fp16, [2, 3]> x) {
    tensor<fp16, [2, 3]> y = add(x = x, y = x)[name = string("y")];
} -> (y);)";

struct FlexibleInput {
    const char *name, *defaultShape;
    const char* sizes; ///< the smallest and the greatest allowed size of each dimension
};

/// Returns the part of a function's declaration that lets inputs have different shapes.
std::string flexibleShapes(const std::vector<FlexibleInput>& inputs) {
    std::vector<std::string> defaults, ranges;
    for (const FlexibleInput& input : inputs) {
        defaults.push_back(fmt::format(R"({{"{}", {}}})", input.name, input.defaultShape));
        ranges.push_back(fmt::format(R"({{"{}", {}}})", input.name, input.sizes));
    }
    return fmt::format(
        R"([FlexibleShapeInformation = tuple<tuple<string, dict<string, tensor<int32, [?]>>>, tuple<string, dict<string, list<tensor<int32, [2]>, ?>>>>(
            (("DefaultShapes", {{{}}}), ("RangeDims", {{{}}})))])",
        fmt::join(defaults, ", "), fmt::join(ranges, ", "));
}

} // namespace

TEST(MLModel, DistinguishesMissingDamagedAndUnsupportedFiles) {
    EXPECT_EQ(failure([] { MLModel("/nowhere/at/all.mlmodelc"); })->reason, Reason::missing);
    EXPECT_EQ(failure([] { MLModel(ModelFolder("func main<ios17>(").path()); })->reason, Reason::damaged);
    const ModelFolder unknownOperation(
        "func main<ios17>(tensor<fp32, [1]> x) { tensor<fp32, [1]> y = teleport(x = x); } -> (y);");
    const auto unsupported = failure([&] { MLModel(unknownOperation.path()); });
    EXPECT_EQ(unsupported->reason, Reason::unsupported);
    EXPECT_THAT(unsupported->what(), HasSubstr("teleport"));
}

TEST(MLModel, NamesAMissingFunction) {
    const auto error = failure([] { MLModel(ModelFolder(doubling).path(), {.functionName = "other"}); });
    EXPECT_THAT(error->what(), HasSubstr("other"));
}

TEST(MLModel, RejectsPartsOfAnInputInOtherShapesThanDeclared) {
    // Half of x is [2, 1, 2], not [1, 1, 4]. This must also be noticed if x isn't copied, but read in place.
    // That is possible here, as x is only split and multiplied by vectors.
    const ModelFolder folder(R"(func main<ios17>(tensor<fp16, [2, 1, 4]> x, tensor<fp32, [1, 1, 2]> v) {
        tensor<fp16, [1, 1, 4]> half, tensor<fp16, [1, 1, 4]> otherHalf = split(axis = int32(2), num_splits = int32(2), x = x);
        tensor<fp16, [1, 2, 2]> matrix = reshape(shape = tensor<int32, [3]>([1, 2, 2]), x = half);
        tensor<fp16, [1, 2, 2]> otherMatrix = reshape(shape = tensor<int32, [3]>([1, 2, 2]), x = otherHalf);
        tensor<fp32, [1, 1, 2]> product = matmul(x = v, y = matrix);
        tensor<fp32, [1, 1, 2]> y = matmul(x = product, y = otherMatrix);
    } -> (y);)");
    EXPECT_THAT(failure([&] { MLModel(folder.path()); })->what(), HasSubstr("wrong shapes"));
}

TEST(MLModel, TakesInputsOfAnyTypeAndStrides) {
    const ModelFolder folder(doubling);
    const MLModel model(folder.path());
    const MLMultiArray wide({2, 16}, Type::float64);
    wide.fill(99); // must not be read
    const MLMultiArray padded(wide.memory(), {2, 3}, Type::float64, /*strides=*/{16, 1});
    for (int i = 0; i < 6; ++i) padded.set(i, i);
    const auto output = model.prediction(Inputs({{"x", padded}, {"ignored", padded}}));
    EXPECT_EQ(output->featureNames(), std::set<std::string>{"y"});
    EXPECT_EQ(output->multiArray("y")->dataType(), Type::float16);
    EXPECT_THAT(output->multiArray("y")->toFloats(), ElementsAre(0, 2, 4, 6, 8, 10));
}

TEST(MLModel, ExplainsWhichInputIsMissingOrHasAnotherShape) {
    const ModelFolder folder(doubling);
    const MLModel model(folder.path());
    const auto missing = failure([&] { model.prediction(Inputs()); });
    EXPECT_EQ(missing->reason, Reason::invalidInput);
    EXPECT_THAT(missing->what(), HasSubstr("\"x\""));
    const Inputs transposed({{"x", MLMultiArray({3, 2}, Type::float32)}});
    EXPECT_THAT(failure([&] { model.prediction(transposed); })->what(), HasSubstr("[2, 3]"));
}

// The model copies a large input with several threads, each of which takes a part.
TEST(MLModel, ReadsLargeInputsCompletely) {
    const ModelFolder folder(R"(func main<ios17>(tensor<fp16, [300001]> x) {
        tensor<fp16, [300001]> y = add(x = x, y = x);
    } -> (y);)");
    const MLModel model(folder.path());
    std::vector<float> elements(300001), doubled;
    for (std::size_t i = 0; i < elements.size(); ++i)
        elements[i] = float(i % 1009); // a prime, so that no two parts are equal
    for (const float element : elements) doubled.push_back(2 * element);
    const auto single = MLMultiArray::ofFloats({300001}, elements);
    const MLMultiArray half({300001}, Type::float16);
    half.copyFrom(single);
    for (const MLMultiArray& x : {single, half}) EXPECT_TRUE(result(model, Inputs({{"x", x}})) == doubled);
}

// A decoder's caches are read in place if they have the layout that the model wants.
TEST(MLModel, ReadsCachesOfAnyTypeAndStridesAndLeavesThemAlone) {
    const TemporaryFolder folder;
    const whisper::Size size{
        .name = "", .width = 64, .heads = 2, .decoderLayers = 2, .vocabulary = 50, .frames = 20};
    whisper::writeDecoder(folder.path(), size);
    const MLModel model(folder.path());
    const int cacheChannels = size.width * size.decoderLayers, position = 3;
    const MLMultiArray::Shape shape{1, cacheChannels, 1, whisper::positions};
    const MLMultiArray half(shape, Type::float16), single(shape, Type::float32),
        wide({1, cacheChannels, 1, 2 * whisper::positions}, Type::float16),
        withGaps(wide.memory(), shape, Type::float16, /*strides=*/{1, 2 * whisper::positions, 1, 2});
    half.copyFrom(whisper::noise(shape));
    single.copyFrom(half);
    withGaps.copyFrom(half);
    const auto updateMask = MLMultiArray({1, whisper::positions}, Type::int32);
    updateMask.set(position, 1);
    std::vector<std::vector<float>> scores;
    for (const MLMultiArray& cache : {half, single, withGaps}) {
        scores.push_back(result(
            model,
            Inputs({{"input_ids", MLMultiArray::ofInts({1}, {7})},
                    {"cache_length", MLMultiArray::ofInts({1}, {position})},
                    {"key_cache", cache},
                    {"value_cache", cache},
                    {"kv_cache_update_mask", updateMask},
                    {"encoder_output_embeds", whisper::noise({1, size.width, 1, size.frames})},
                    {"decoder_key_padding_mask", MLMultiArray({1, whisper::positions}, Type::float16)}}),
            "logits"));
        EXPECT_EQ(scores.back(), scores.front());
        EXPECT_EQ(cache.toFloats(), single.toFloats());
    }
}

// The program declares a single length of x, but the metadata allows others. Like a decoder's caches, x is
// only split and multiplied by vectors. So the model may read x in place instead of copying it, and must find
// the right elements for every length.
TEST(MLModel, TakesInputsOfEveryLengthThatItsDescriptionAllows) {
    const ModelFolder folder(R"(func main<ios17>(tensor<fp16, [1, 4, 64]> x, tensor<fp32, [1, 1, 2]> v) {
        tensor<fp16, [1, 2, ?]> half, tensor<fp16, [1, 2, ?]> otherHalf = split(axis = int32(1), num_splits = int32(2), x = x);
        tensor<fp16, [1, 2, ?]> matrix = reshape(shape = tensor<int32, [3]>([1, 2, -1]), x = half);
        tensor<fp16, [1, 2, ?]> otherMatrix = reshape(shape = tensor<int32, [3]>([1, 2, -1]), x = otherHalf);
        tensor<fp32, [1, 1, ?]> y = matmul(x = v, y = matrix);
        tensor<fp32, [1, 1, ?]> z = matmul(x = v, y = otherMatrix);
    } -> (y, z);)");
    folder.write("metadata.json",
                 R"([{"inputSchema": [{"name": "x", "dataType": "Float16", "shape": "[1, 4, 64]",
        "hasShapeFlexibility": "1", "shapeRange": "[[1, 1], [4, 4], [1, 4096]]"}]}])");
    const MLModel model(folder.path());
    for (const std::int64_t length : {2, 64, 4096}) {
        const MLMultiArray x({1, 4, length}, Type::float32);
        x.fill(3);
        const Inputs input({{"x", x}, {"v", MLMultiArray::ofFloats({1, 1, 2}, {1, 1})}});
        for (const char* const output : {"y", "z"})
            EXPECT_EQ(result(model, input, output), std::vector<float>(std::size_t(length), 3 + 3));
    }
}

const char* const sumAndDifference = R"(func main<ios17>(tensor<fp32, [2]> a, tensor<fp32, [2]> b) {
    tensor<fp32, [2]> sum = add(x = a, y = b);
    tensor<fp32, [2]> difference = sub(x = a, y = b);
} -> (sum, difference);)";

TEST(MLModel, WritesIntoOutputBackingsThatMayBeItsInputs) {
    const ModelFolder folder(sumAndDifference);
    const auto a = MLMultiArray::ofFloats({2}, {5, 7}), b = MLMultiArray::ofFloats({2}, {1, 2});
    const auto output =
        MLModel(folder.path())
            .prediction(Inputs({{"a", a}, {"b", b}}), {.outputBackings = {{"sum", a}, {"difference", b}}});
    EXPECT_THAT(a.toFloats(), ElementsAre(5 + 1, 7 + 2));
    EXPECT_THAT(b.toFloats(), ElementsAre(5 - 1, 7 - 2));
    EXPECT_EQ(output->multiArray("sum")->dataPointer(), a.dataPointer());
}

TEST(MLModel, WritesIntoOutputBackingsWithGaps) {
    const ModelFolder folder(sumAndDifference);
    const auto a = MLMultiArray::ofFloats({2}, {5, 7}), b = MLMultiArray::ofFloats({2}, {1, 2});
    const MLMultiArray four({4}, Type::float32),
        everySecond(four.memory(), {2}, Type::float32, /*strides=*/{2});
    MLModel(folder.path())
        .prediction(Inputs({{"a", a}, {"b", b}}), {.outputBackings = {{"sum", everySecond}}});
    EXPECT_THAT(four.toFloats(), ElementsAre(5 + 1, 0, 7 + 2, 0));
}

// Callers may try again with the same inputs, even if an output was to replace one of them.
TEST(MLModel, LeavesInputsIntactIfAnOutputBackingDoesNotFit) {
    const ModelFolder folder(sumAndDifference);
    const MLModel model(folder.path());
    const auto a = MLMultiArray::ofFloats({2}, {5, 7}), b = MLMultiArray::ofFloats({2}, {1, 2});
    const MLMultiArray tooLong({3}, Type::float32), ofAnotherType({2}, Type::float16);
    for (const MLMultiArray& wrong : {tooLong, ofAnotherType}) {
        const auto error = failure([&] {
            model.prediction(Inputs({{"a", a}, {"b", b}}),
                             {.outputBackings = {{"sum", a}, {"difference", wrong}}});
        });
        EXPECT_EQ(error->reason, Reason::invalidInput);
        EXPECT_THAT(error->what(), HasSubstr("difference"));
        EXPECT_THAT(a.toFloats(), ElementsAre(5, 7));
    }
}

/// Adds x to the state "total". Returns the old total, and ten times the new one as y.
const char* const addingUp =
    R"(func main<ios18>(tensor<fp16, [2]> x, state<tensor<fp16, [2]>> total, state<tensor<fp16, [2]>> previous) {
    tensor<fp16, [2]> old = read_state(input = total);
    tensor<fp16, [2]> new = add(x = old, y = x);
    write_state(data = new, input = total);
    write_state(data = old, input = previous);
    tensor<fp16, [2]> again = read_state(input = total);
    tensor<fp16, [2]> y = mul(x = again, y = fp16(10));
} -> (y, old);)";

TEST(MLModel, StatesKeepWhatPredictionsWrite) {
    const ModelFolder folder(addingUp);
    const MLModel model(folder.path());
    EXPECT_EQ(model.modelDescription().stateDescriptionsByName.size(), 2u);
    const MLState state = model.makeState();
    model.prediction(Inputs({{"x", MLMultiArray::ofFloats({2}, {3, 1})}}), state);
    const auto output = model.prediction(Inputs({{"x", MLMultiArray::ofFloats({2}, {4, 1})}}), state);
    EXPECT_THAT(output->multiArray("old")->toFloats(), ElementsAre(3, 1)) << "read before the write";
    EXPECT_THAT(output->multiArray("y")->toFloats(), ElementsAre(10 * (3 + 4), 10 * (1 + 1)))
        << "ten times the total";
    EXPECT_THAT(state.multiArray("total").toFloats(), ElementsAre(3 + 4, 1 + 1));
    EXPECT_THAT(state.multiArray("previous").toFloats(), ElementsAre(3, 1));
}

TEST(MLModel, EveryStateBeginsAtZeroAndChangesOnItsOwn) {
    const ModelFolder folder(addingUp);
    const MLModel model(folder.path());
    const MLState first = model.makeState(), second = model.makeState();
    const Inputs input({{"x", MLMultiArray::ofFloats({2}, {1, 2})}});
    for (const MLState& state : {first, second})
        EXPECT_THAT(model.prediction(input, state)->multiArray("y")->toFloats(), ElementsAre(10, 20));
    EXPECT_EQ(failure([&] { model.prediction(input); })->reason, Reason::invalidInput) << "without a state";
}

TEST(MLModel, ListsItsFunctionsAndRunsTheChosenOne) {
    // Multiplies an array of this length by its length.
    const auto function = [](const std::string& name, int length) {
        const std::string type = "tensor<fp32, [" + std::to_string(length) + "]>";
        return "func " + name + "<ios18>(" + type + " x) { " + type + " y = mul(x = x, y = fp32(" +
               std::to_string(length) + ")); } -> (y);\n";
    };
    const ModelFolder folder(function("long", 3) + function("main", 2) + function("short", 1));
    EXPECT_THAT(MLModel::functionNames(folder.path()), ElementsAre("long", "main", "short"));
    const MLModel main(folder.path()), longer(folder.path(), {.functionName = "long"});
    EXPECT_THAT(result(main, Inputs({{"x", MLMultiArray::ofFloats({2}, {1, 2})}})), ElementsAre(2, 4));
    EXPECT_THAT(result(longer, Inputs({{"x", MLMultiArray::ofFloats({3}, {1, 2, 3})}})),
                ElementsAre(3, 6, 9));
    EXPECT_THAT(longer.modelDescription().inputDescriptionsByName.at("x").multiArrayConstraint->shape,
                ElementsAre(3));
}

TEST(MLModel, TakesFlexibleInputsWithinTheirBounds) {
    const ModelFolder folder(
        "func main<ios17>(tensor<fp32, [?, 2]> x) " +
        flexibleShapes({{.name = "x", .defaultShape = "[1, 2]", .sizes = "[[1, 3], [2, 2]]"}}) + R"({
        tensor<fp32, [?]> y = reduce_sum(axes = tensor<int32, [1]>([1]), keep_dims = bool(false), x = x);
    } -> (y);)");
    const MLModel model(folder.path());
    for (const int rows : {3, 1, 2, 3}) {
        const MLMultiArray x({rows, 2}, Type::float32);
        x.fill(rows);
        EXPECT_EQ(result(model, Inputs({{"x", x}})), std::vector<float>(rows, 2 * rows));
    }
    for (const int rows : {0, 4}) {
        const Inputs input({{"x", MLMultiArray({rows, 2}, Type::float32)}});
        EXPECT_EQ(failure([&] { result(model, input); })->reason, Reason::invalidInput);
    }
}

// If nobody chose an input's default length, it is 1, even if the network needs more.
TEST(MLModel, LoadsEvenIfTheDefaultShapeIsTooShort) {
    const std::string parameters =
        "(tensor<fp32, [1, 1, ?]> x) " +
        flexibleShapes({{.name = "x", .defaultShape = "[1, 1, 1]", .sizes = "[[1, 1], [1, 1], [1, 90]]"}});
    const auto modelThatNeeds = [&](const std::string& length) {
        return ModelFolder("func main<ios17>" + parameters +
                           "{ tensor<fp32, [1, 1, ?]> y = max_pool(kernel_sizes = tensor<int32, [1]>([" +
                           length + R"(]), pad_type = string("valid"), x = x); } -> (y);)");
    };
    const ModelFolder folder = modelThatNeeds("30");
    const MLModel model(folder.path());
    EXPECT_THAT(model.modelDescription().inputDescriptionsByName.at("x").multiArrayConstraint->shape,
                ElementsAre(1, 1, 1));
    const Inputs longEnough({{"x", MLMultiArray({1, 1, 30}, Type::float32)}});
    EXPECT_THAT(result(model, longEnough), ElementsAre(0));
    const Inputs tooShort({{"x", MLMultiArray({1, 1, 29}, Type::float32)}});
    EXPECT_EQ(failure([&] { result(model, tooShort); })->reason, Reason::invalidInput);
    EXPECT_TRUE(failure([&] { MLModel(modelThatNeeds("91").path()); })) << "at most 90 are allowed";
}

// The default length of both inputs is 1, but z must have one element for every four of x.
TEST(MLModel, LoadsEvenIfTheDefaultShapesDoNotFitEachOther) {
    const std::string shapes =
        flexibleShapes({{.name = "x", .defaultShape = "[1, 1, 1]", .sizes = "[[1, 1], [1, 1], [1, 90]]"},
                        {.name = "z", .defaultShape = "[1, 1, 1]", .sizes = "[[1, 1], [1, 1], [1, 90]]"}});
    const ModelFolder folder("func main<ios17>(tensor<fp32, [1, 1, ?]> x, tensor<fp32, [1, 1, ?]> z) " +
                             shapes + R"({
        tensor<fp32, [1, 1, ?]> maxima = max_pool(kernel_sizes = tensor<int32, [1]>([4]), pad_type = string("valid"), strides = tensor<int32, [1]>([4]), x = x);
        tensor<fp32, [1, 2, ?]> y = concat(axis = int32(1), values = (maxima, z));
    } -> (y);)");
    // The ninth element of x is left over.
    const Inputs input(
        {{"x", MLMultiArray({1, 1, 9}, Type::float32)}, {"z", MLMultiArray({1, 1, 2}, Type::float32)}});
    EXPECT_THAT(result(MLModel(folder.path()), input), ElementsAre(0, 0, 0, 0));
}

/// Returns the length of x. Then writes x twice in a row, and returns the sum of every other element, from
/// the first and from the second on. If all elements of x are equal, each of these is the sum of x.
const char* const lengthAndSums = R"(func main<ios17>(tensor<fp32, [?]> x) {
    tensor<int32, [1]> length = shape(x = x);
    tensor<fp32, [?]> twice = concat(axis = int32(0), values = (x, x));
    tensor<fp32, [?, 2]> pairs = reshape(shape = tensor<int32, [2]>([-1, 2]), x = twice);
    tensor<fp32, [2]> sums = reduce_sum(axes = tensor<int32, [1]>([0]), keep_dims = bool(false), x = pairs);
} -> (length, sums);)";

/// Makes predictions with longer and longer inputs. Returns how many of them were wrong.
static int wrongPredictionsWhileGrowing(const MLModel& model, int step) {
    int wrong = 0;
    for (int length = 2; length < 40; length += step) {
        const MLMultiArray x({length}, Type::float32);
        x.fill(step); // tells this thread's sums from those of threads with other steps
        const auto outputs = model.prediction(Inputs({{"x", x}}));
        const float sum = length * step;
        if ((*outputs->multiArray("length"))[0] != length ||
            outputs->multiArray("sums")->toFloats() != std::vector{sum, sum})
            ++wrong;
    }
    return wrong;
}

// While inputs grow steadily, another thread already prepares the model for the next length. Several
// predictions may wait for this thread, and the model may be destroyed while it runs.
TEST(MLModel, TakesInputsThatGrowWithEachPrediction) {
    const ModelFolder folder(lengthAndSums);
    std::atomic<int> wrong = 0;
    {
        const MLModel model(folder.path());
        std::vector<std::thread> threads;
        for (const int step : {1, 1, 2, 3})
            threads.emplace_back([&, step] { wrong += wrongPredictionsWhileGrowing(model, step); });
        for (std::thread& thread : threads) thread.join();
    }
    EXPECT_EQ(wrong, 0);
}

TEST(MLModel, TakesGrowingInputsEvenIfNoThreadStarts) {
    const ModelFolder folder(lengthAndSums);
    const MLModel model(folder.path());
    const test::RefusedThreads noNewThreads;
    EXPECT_EQ(wrongPredictionsWhileGrowing(model, /*step=*/1), 0);
}

/// If all elements of "sound" are equal, y = sound + token. The convolution takes long and depends only on
/// "sound", so the model keeps its result for later predictions with the same sound.
const char* const soundPlusToken =
    R"(func main<ios17>(tensor<fp32, [1, 64, 1, 100]> sound, tensor<fp32, [1]> token) {
    tensor<fp32, [64, 64, 1, 1]> w = fill(shape = tensor<int32, [4]>([64, 64, 1, 1]), value = fp32(0x1p-6));
    tensor<fp32, [1, 64, 1, 100]> average = conv(weight = w, x = sound);
    tensor<fp32, [1, 64, 1, 100]> sum = add(x = average, y = token);
    tensor<fp32, []> y = reduce_max(keep_dims = bool(false), x = sum);
} -> (y);)";

TEST(MLModel, DetectsInPlaceChangesOfACachedInput) {
    const ModelFolder folder(soundPlusToken);
    const MLModel model(folder.path());
    const MLMultiArray sound({1, 64, 1, 100}, Type::float16), token({1}, Type::float32);
    const Inputs input({{"sound", sound}, {"token", token}});
    sound.fill(1);
    for (int i = 0; i < 3; ++i) {
        token.set(0, i);
        EXPECT_THAT(result(model, input), ElementsAre(1 + i));
    }
    sound.set({0, 63, 0, 99}, 65); // the last element raises the average of its 64 channels by 1
    EXPECT_THAT(result(model, input), ElementsAre(1 + 1 + 2));
    sound.fill(1);
    EXPECT_THAT(result(model, input), ElementsAre(1 + 2));
}

// If an allocation has failed, memory is short. So the next prediction frees its memory at the end, instead
// of keeping it for later ones.
TEST(MLModel, FreesCachedMemoryAfterAFailedAllocation) {
    const ModelFolder folder(R"(func main<ios17>(tensor<fp32, [1]> x) {
        tensor<fp32, [16000000]> many = tile(reps = tensor<int32, [1]>([16000000]), x = x);
        tensor<fp32, [1]> r = reduce_max(axes = tensor<int32, [1]>([0]), keep_dims = bool(true), x = many);
    } -> (r);)");
    const MLModel model(folder.path());
    const Inputs input({{"x", MLMultiArray::ofFloats({1}, {3})}});
    model.prediction(input);
    const auto before = host::residentMemory();
    EXPECT_THROW(network::allocate(std::size_t{1} << 50), std::bad_alloc);
    EXPECT_EQ((*model.prediction(input)->multiArray("r"))[0], 3);
    EXPECT_LT(host::residentMemory() + 50'000'000, before) << "`many` takes 64 MB";
    EXPECT_EQ((*model.prediction(input)->multiArray("r"))[0], 3);
}

TEST(MLModel, PredictsOnManyThreadsAtOnce) {
    const ModelFolder folder(soundPlusToken);
    const MLModel model(folder.path());
    std::atomic<int> wrong = 0;
    std::vector<std::thread> threads;
    for (int thread = 1; thread <= 8; ++thread)
        threads.emplace_back([&, thread] {
            const MLMultiArray sound({1, 64, 1, 100}, Type::float32);
            for (int i = 0; i < 60; ++i) {
                const int loudness = thread + i / 10; // so threads also share cached results
                sound.fill(loudness);
                const auto token = MLMultiArray::ofFloats({1}, {float(i)});
                if (result(model, Inputs({{"sound", sound}, {"token", token}})) !=
                    std::vector{float(loudness + i)})
                    ++wrong;
            }
        });
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(wrong, 0);
}

// Values that depend on one input alone are kept for later predictions, even if they are outputs. These
// mustn't be overwritten while a caller still reads them.
TEST(MLModel, OutputsStayIntactWhileOtherThreadsPredict) {
    const ModelFolder folder(R"(func main<ios17>(tensor<fp32, [1, 4]> sound, tensor<fp32, [1]> token) {
        tensor<fp32, [200000, 4]> many = tile(x = sound, reps = tensor<int32, [2]>([200000, 1]));
        tensor<fp32, [200000, 4]> y = abs(x = many);
        tensor<fp32, [1]> z = add(x = token, y = token);
    } -> (y, z);)");
    const MLModel model(folder.path());
    std::atomic<int> wrong = 0;
    std::vector<std::thread> threads;
    for (int thread = 1; thread <= 8; ++thread)
        threads.emplace_back([&, thread] {
            const MLMultiArray sound({1, 4}, Type::float32), token({1}, Type::float32);
            for (int i = 1; i <= 30; ++i) {
                const int loudness = 100 * thread + i; // differs in every prediction
                sound.fill(loudness);
                const auto y =
                    *model.prediction(Inputs({{"sound", sound}, {"token", token}}))->multiArray("y");
                const float* const elements = y.data<float>();
                if (std::count(elements, elements + y.count(), float(loudness)) != y.count()) ++wrong;
            }
        });
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(wrong, 0);
}

TEST(MLModel, PredictsManyInputsInTheirOrder) {
    const ModelFolder folder(soundPlusToken);
    const MLModel model(folder.path());
    for (const int count : {0, 1, 50}) {
        std::vector<MLModel::Features> inputs;
        std::vector<float> expected, found;
        MLMultiArray sound({1, 64, 1, 100}, Type::float32);
        for (int i = 0; i < count; ++i) {
            const int loudness = 100 * (i / 3); // three tokens in a row have the same sound
            if (i % 3 == 0) sound = MLMultiArray({1, 64, 1, 100}, Type::float32);
            sound.fill(loudness);
            inputs.push_back(std::make_shared<Inputs>(std::map<std::string, MLFeatureValue>{
                {"sound", sound}, {"token", MLMultiArray::ofFloats({1}, {float(i)})}}));
            expected.push_back(float(loudness + i));
        }
        for (const auto& output : model.predictions(inputs))
            found.push_back(output->multiArray("y")->toFloats().at(0));
        EXPECT_EQ(found, expected);
    }
}

TEST(MLModel, ReportsAnInputThatIsMissingInManyPredictions) {
    const ModelFolder folder(soundPlusToken);
    const MLModel model(folder.path());
    const auto withoutSound = std::make_shared<Inputs>(
        std::map<std::string, MLFeatureValue>{{"token", MLMultiArray({1}, Type::float32)}});
    const std::vector<MLModel::Features> inputs(9, withoutSound);
    EXPECT_EQ(failure([&] { model.predictions(inputs); })->reason, Reason::invalidInput);
}

TEST(MLModel, RunsACppFunction) {
    MLModelDescription description;
    description.inputDescriptionsByName["x"].multiArrayConstraint = MLMultiArrayConstraint{.shape = {2}};
    description.stateDescriptionsByName["count"].multiArrayConstraint =
        MLMultiArrayConstraint{.shape = {1}, .dataType = Type::int32};
    // Counts the predictions and adds their number to x.
    const auto function = [](const MLFeatureProvider& input, const MLState* state,
                             const MLPredictionOptions&) {
        const MLMultiArray& count = state->multiArray("count");
        count.set(0, count[0] + 1);
        const MLMultiArray x = *input.multiArray("x");
        const auto y = MLMultiArray::ofFloats({2}, {float(x[0] + count[0]), float(x[1] + count[0])});
        return std::make_shared<Inputs>(std::map<std::string, MLFeatureValue>{{"y", y}});
    };
    const MLModel model(description, function);
    const Inputs input({{"x", MLMultiArray::ofFloats({2}, {10, 20})}});
    const MLState state = model.makeState();
    model.prediction(input, state);
    const MLMultiArray backing({2}, Type::float32);
    const auto output = model.prediction(input, state, {.outputBackings = {{"y", backing}}});
    EXPECT_THAT(backing.toFloats(), ElementsAre(10 + 2, 20 + 2));
    EXPECT_EQ(output->multiArray("y")->dataPointer(), backing.dataPointer());
    EXPECT_EQ(model.modelDescription().inputDescriptionsByName.at("x").multiArrayConstraint->shape,
              MLMultiArray::Shape{2});
}
