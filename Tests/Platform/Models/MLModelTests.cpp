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
#include <optional>
#include <string>
#include <thread>

using namespace platform;
using testing::ElementsAre;
using testing::HasSubstr;
using Reason = MLModelError::Reason;
using Type = MLMultiArrayDataType;

namespace {

std::optional<MLModelError> failure(const std::function<void()>& action) {
    try {
        action();
        return std::nullopt;
    } catch (const MLModelError& error) {
        return error;
    }
}

std::vector<float> result(const MLModel& model, const MLDictionaryFeatureProvider& input,
                          const char* name = "y") {
    return model.prediction(input)->multiArray(name)->toFloats();
}

const char* const doubling = R"(func main<ios17>(tensor<fp16, [2, 3]> x) {
    tensor<fp16, [2, 3]> y = add(x = x, y = x)[name = string("y")];
} -> (y);)";

} // namespace

TEST(MLModel, DistinguishesMissingDamagedAndUnsupportedFiles) {
    EXPECT_EQ(failure([] { MLModel("/nowhere/at/all.mlmodelc"); })->reason, Reason::missing);
    EXPECT_EQ(failure([] { MLModel(ModelFolder("func main<ios17>(").path()); })->reason, Reason::damaged);
    const auto unsupported = failure([] {
        MLModel(
            ModelFolder(
                "func main<ios17>(tensor<fp32, [1]> x) { tensor<fp32, [1]> y = teleport(x = x); } -> (y);")
                .path());
    });
    EXPECT_EQ(unsupported->reason, Reason::unsupported);
    EXPECT_THAT(unsupported->what(), HasSubstr("teleport"));
    // The declared shapes make the parts look contiguous.
    const auto twisted = failure([] {
        MLModel(ModelFolder(R"(func main<ios17>(tensor<fp16, [2, 1, 4]> x, tensor<fp32, [1, 1, 2]> v) {
            tensor<fp16, [1, 1, 4]> a, tensor<fp16, [1, 1, 4]> b = split(axis = int32(2), num_splits = int32(2), x = x);
            tensor<fp16, [1, 2, 2]> p = reshape(shape = tensor<int32, [3]>([1, 2, 2]), x = a);
            tensor<fp16, [1, 2, 2]> q = reshape(shape = tensor<int32, [3]>([1, 2, 2]), x = b);
            tensor<fp32, [1, 1, 2]> r = matmul(x = v, y = p);
            tensor<fp32, [1, 1, 2]> s = matmul(x = r, y = q);
        } -> (s);)")
                    .path());
    });
    EXPECT_THAT(twisted->what(), HasSubstr("other shapes"));
    const auto noFunction = failure([] { MLModel(ModelFolder(doubling).path(), {.functionName = "other"}); });
    EXPECT_THAT(noFunction->what(), HasSubstr("other"));
}

TEST(MLModel, TakesInputsOfAnyTypeAndStridesAndNamesTheMissingOne) {
    const ModelFolder folder(doubling);
    const MLModel model(folder.path());
    const MLMultiArray whole({2, 16}, Type::float64);
    whole.fill(99);
    const MLMultiArray padded(whole.memory(), {2, 3}, Type::float64, {16, 1});
    for (int i = 0; i < 6; ++i) padded.set(i, i);
    const auto output =
        model.prediction(MLDictionaryFeatureProvider({{"x", padded}, {"unknown to it", padded}}));
    EXPECT_EQ(output->featureNames(), std::set<std::string>{"y"});
    EXPECT_EQ(output->multiArray("y")->dataType(), Type::float16);
    EXPECT_THAT(output->multiArray("y")->toFloats(), ElementsAre(0, 2, 4, 6, 8, 10));

    const auto missing = failure([&] { model.prediction(MLDictionaryFeatureProvider()); });
    EXPECT_EQ(missing->reason, Reason::invalidInput);
    EXPECT_THAT(missing->what(), HasSubstr("\"x\""));
    const auto wrong = failure([&] {
        result(model, MLDictionaryFeatureProvider({{"x", MLMultiArray({3, 2}, Type::float32)}}));
    });
    EXPECT_THAT(wrong->what(), HasSubstr("[2, 3]"));
}

TEST(MLModel, ReadsLargeInputsCompletely) {
    const ModelFolder folder(R"(func main<ios17>(tensor<fp16, [300001]> x) {
        tensor<fp16, [300001]> y = add(x = x, y = x);
    } -> (y);)");
    const MLModel model(folder.path());
    std::vector<float> elements(300001), doubled;
    for (std::size_t i = 0; i < elements.size(); ++i) elements[i] = float(i % 1009);
    for (const float element : elements) doubled.push_back(2 * element);
    const auto single = MLMultiArray::ofFloats({300001}, elements);
    const MLMultiArray half({300001}, Type::float16);
    half.copyFrom(single);
    for (const MLMultiArray& x : {single, half})
        EXPECT_TRUE(result(model, MLDictionaryFeatureProvider({{"x", x}})) == doubled);
}

// A decoder's caches are read in place if they have the layout that the model wants.
TEST(MLModel, ReadsCachesOfAnyTypeAndStridesAndLeavesThemAlone) {
    const TemporaryFolder folder;
    const whisper::Size size{
        .name = "", .width = 64, .heads = 2, .decoderLayers = 2, .vocabulary = 50, .frames = 20};
    whisper::writeDecoder(folder.path(), size);
    const MLModel model(folder.path());
    const MLMultiArray::Shape shape{1, 128, 1, whisper::positions};
    const MLMultiArray half(shape, Type::float16), single(shape, Type::float32),
        wide({1, 128, 1, 2 * whisper::positions}, Type::float16),
        apart(wide.memory(), shape, Type::float16, {1, 2 * whisper::positions, 1, 2});
    half.copyFrom(whisper::noise(shape));
    single.copyFrom(half);
    apart.copyFrom(half);
    const auto here = MLMultiArray({1, whisper::positions}, Type::int32);
    here.set(3, 1);
    std::vector<std::vector<float>> scores;
    for (const MLMultiArray& cache : {half, single, apart}) {
        scores.push_back(
            result(model,
                   MLDictionaryFeatureProvider(
                       {{"input_ids", MLMultiArray::ofInts({1}, {7})},
                        {"cache_length", MLMultiArray::ofInts({1}, {3})},
                        {"key_cache", cache},
                        {"value_cache", cache},
                        {"kv_cache_update_mask", here},
                        {"encoder_output_embeds", whisper::noise({1, 64, 1, 20})},
                        {"decoder_key_padding_mask", MLMultiArray({1, whisper::positions}, Type::float16)}}),
                   "logits"));
        EXPECT_EQ(scores.back(), scores.front());
        EXPECT_EQ(cache.toFloats(), single.toFloats());
    }
}

// The program states a single length, but its description allows others.
TEST(MLModel, ReadsCachesOfEveryLengthThatItsDescriptionAllows) {
    const ModelFolder folder(R"(func main<ios17>(tensor<fp16, [1, 4, 64]> x, tensor<fp32, [1, 1, 2]> v) {
        tensor<fp16, [1, 2, ?]> a, tensor<fp16, [1, 2, ?]> b = split(axis = int32(1), num_splits = int32(2), x = x);
        tensor<fp16, [1, 2, ?]> p = reshape(shape = tensor<int32, [3]>([1, 2, -1]), x = a);
        tensor<fp16, [1, 2, ?]> q = reshape(shape = tensor<int32, [3]>([1, 2, -1]), x = b);
        tensor<fp32, [1, 1, ?]> r = matmul(x = v, y = p);
        tensor<fp32, [1, 1, ?]> s = matmul(x = v, y = q);
    } -> (r, s);)");
    folder.write("metadata.json",
                 R"([{"inputSchema": [{"name": "x", "dataType": "Float16", "shape": "[1, 4, 64]",
        "hasShapeFlexibility": "1", "shapeRange": "[[1, 1], [4, 4], [1, 4096]]"}]}])");
    const MLModel model(folder.path());
    for (const std::int64_t length : {2, 64, 4096}) {
        const MLMultiArray x({1, 4, length}, Type::float32);
        x.fill(3);
        const MLDictionaryFeatureProvider input({{"x", x}, {"v", MLMultiArray::ofFloats({1, 1, 2}, {1, 1})}});
        for (const char* const output : {"r", "s"})
            EXPECT_EQ(result(model, input, output), std::vector<float>(std::size_t(length), 6));
    }
}

TEST(MLModel, WritesIntoOutputBackingsThatMayBeItsInputs) {
    const ModelFolder folder(R"(func main<ios17>(tensor<fp32, [2]> a, tensor<fp32, [2]> b) {
        tensor<fp32, [2]> sum = add(x = a, y = b);
        tensor<fp32, [2]> difference = sub(x = a, y = b);
    } -> (sum, difference);)");
    const MLModel model(folder.path());
    const auto a = MLMultiArray::ofFloats({2}, {5, 7}), b = MLMultiArray::ofFloats({2}, {1, 2});
    const auto output = model.prediction(MLDictionaryFeatureProvider({{"a", a}, {"b", b}}),
                                         {.outputBackings = {{"sum", a}, {"difference", b}}});
    EXPECT_THAT(a.toFloats(), ElementsAre(6, 9));
    EXPECT_THAT(b.toFloats(), ElementsAre(4, 5));
    EXPECT_EQ(output->multiArray("sum")->dataPointer(), a.dataPointer());

    const MLMultiArray apart({4}, Type::float32);
    model.prediction(MLDictionaryFeatureProvider({{"a", a}, {"b", b}}),
                     {.outputBackings = {{"sum", MLMultiArray(apart.memory(), {2}, Type::float32, {2})}}});
    EXPECT_THAT(apart.toFloats(), ElementsAre(10, 0, 14, 0));

    // After an error the caller tries again without backings, and these may hold its input.
    for (const MLMultiArray& wrong : {MLMultiArray({3}, Type::float32), MLMultiArray({2}, Type::float16)}) {
        const auto refused = failure([&] {
            model.prediction(MLDictionaryFeatureProvider({{"a", a}, {"b", b}}),
                             {.outputBackings = {{"sum", a}, {"difference", wrong}}});
        });
        EXPECT_EQ(refused->reason, Reason::invalidInput);
        EXPECT_THAT(refused->what(), HasSubstr("difference"));
        EXPECT_THAT(a.toFloats(), ElementsAre(6, 9));
    }
}

TEST(MLModel, StatesBeginAtZeroAndChangeWithTheirOwnPredictions) {
    const ModelFolder folder(
        R"(func main<ios18>(tensor<fp16, [2]> x, state<tensor<fp16, [2]>> total, state<tensor<fp16, [2]>> before) {
        tensor<fp16, [2]> old = read_state(input = total);
        tensor<fp16, [2]> new = add(x = old, y = x);
        write_state(data = new, input = total);
        write_state(data = old, input = before);
        tensor<fp16, [2]> again = read_state(input = total);
        tensor<fp16, [2]> y = mul(x = again, y = fp16(10));
    } -> (y, old);)");
    const MLModel model(folder.path());
    EXPECT_EQ(model.modelDescription().stateDescriptionsByName.size(), 2u);
    const MLState first = model.makeState(), second = model.makeState();
    const auto predict = [&](const MLState& state, float x) {
        const auto output = model.prediction(
            MLDictionaryFeatureProvider({{"x", MLMultiArray::ofFloats({2}, {x, 1})}}), state);
        return std::pair(output->multiArray("y")->toFloats(), output->multiArray("old")->toFloats());
    };
    predict(first, 3);
    const auto [y, old] = predict(first, 4);
    EXPECT_THAT(y, ElementsAre(70, 20));
    EXPECT_THAT(old, ElementsAre(3, 1)) << "what was read before the write";
    EXPECT_THAT(first.multiArray("total").toFloats(), ElementsAre(7, 2));
    EXPECT_THAT(first.multiArray("before").toFloats(), ElementsAre(3, 1));
    EXPECT_THAT(predict(second, 1).first, ElementsAre(10, 10)) << "another state is another memory";
    EXPECT_EQ(failure([&] {
                  model.prediction(MLDictionaryFeatureProvider({{"x", MLMultiArray({2}, Type::float32)}}));
              })->reason,
              Reason::invalidInput);
}

TEST(MLModel, ListsFunctionsInTheOrderOfItsFiles) {
    const auto function = [](const std::string& name, int length) {
        const std::string type = "tensor<fp32, [" + std::to_string(length) + "]>";
        return "func " + name + "<ios18>(" + type + " x) { " + type + " y = mul(x = x, y = fp32(" +
               std::to_string(length) + ")); } -> (y);\n";
    };
    const ModelFolder folder(function("long", 3) + function("main", 2) + function("short", 1));
    EXPECT_THAT(MLModel::functionNames(folder.path()), ElementsAre("long", "main", "short"));
    const MLModel main(folder.path()), longer(folder.path(), {.functionName = "long"});
    EXPECT_THAT(result(main, MLDictionaryFeatureProvider({{"x", MLMultiArray::ofFloats({2}, {1, 2})}})),
                ElementsAre(2, 4));
    EXPECT_THAT(result(longer, MLDictionaryFeatureProvider({{"x", MLMultiArray::ofFloats({3}, {1, 2, 3})}})),
                ElementsAre(3, 6, 9));
    EXPECT_THAT(longer.modelDescription().inputDescriptionsByName.at("x").multiArrayConstraint->shape,
                ElementsAre(3));
}

TEST(MLModel, TakesFlexibleInputsWithinTheirBounds) {
    const ModelFolder folder(
        R"(func main<ios17>(tensor<fp32, [?, 2]> x) [FlexibleShapeInformation = tuple<tuple<string, dict<string, tensor<int32, [?]>>>, tuple<string, dict<string, list<tensor<int32, [2]>, ?>>>>((("DefaultShapes", {{"x", [1, 2]}}), ("RangeDims", {{"x", [[1, 3], [2, 2]]}})))] {
        tensor<fp32, [?]> y = reduce_sum(axes = tensor<int32, [1]>([1]), keep_dims = bool(false), x = x);
    } -> (y);)");
    const MLModel model(folder.path());
    for (const int rows : {3, 1, 2, 3}) {
        const MLMultiArray x({rows, 2}, Type::float32);
        x.fill(rows);
        EXPECT_EQ(result(model, MLDictionaryFeatureProvider({{"x", x}})), std::vector<float>(rows, 2 * rows));
    }
    for (const int rows : {0, 4})
        EXPECT_EQ(
            failure([&] {
                result(model, MLDictionaryFeatureProvider({{"x", MLMultiArray({rows, 2}, Type::float32)}}));
            })->reason,
            Reason::invalidInput);
}

// If nobody chose bounds, the lower one is 1, and so is the default.
TEST(MLModel, LoadsEvenIfTheDefaultShapeIsTooShort) {
    const auto windows = [](const char* size) {
        return ModelFolder(
            R"(func main<ios17>(tensor<fp32, [1, 1, ?]> x) [FlexibleShapeInformation = tuple<tuple<string, dict<string, tensor<int32, [?]>>>, tuple<string, dict<string, list<tensor<int32, [2]>, ?>>>>((("DefaultShapes", {{"x", [1, 1, 1]}}), ("RangeDims", {{"x", [[1, 1], [1, 1], [1, 90]]}})))] {
            tensor<fp32, [1, 1, ?]> y = max_pool(kernel_sizes = tensor<int32, [1]>([)" +
            std::string(size) + R"(]), pad_type = string("valid"), x = x);
        } -> (y);)");
    };
    const ModelFolder folder = windows("30");
    const MLModel model(folder.path());
    EXPECT_THAT(model.modelDescription().inputDescriptionsByName.at("x").multiArrayConstraint->shape,
                ElementsAre(1, 1, 1));
    EXPECT_EQ(result(model, MLDictionaryFeatureProvider({{"x", MLMultiArray({1, 1, 31}, Type::float32)}})),
              std::vector<float>(2, 0));
    const MLDictionaryFeatureProvider tooShort({{"x", MLMultiArray({1, 1, 29}, Type::float32)}});
    EXPECT_EQ(failure([&] { result(model, tooShort); })->reason, Reason::invalidInput);
    EXPECT_TRUE(failure([&] { MLModel(windows("91").path()); })) << "no allowed length is enough";

    // One number for every fourth frame.
    const ModelFolder related(
        R"(func main<ios17>(tensor<fp32, [1, 1, ?]> x, tensor<fp32, [1, 1, ?]> z) [FlexibleShapeInformation = tuple<tuple<string, dict<string, tensor<int32, [?]>>>, tuple<string, dict<string, list<tensor<int32, [2]>, ?>>>>((("DefaultShapes", {{"x", [1, 1, 1]}, {"z", [1, 1, 1]}}), ("RangeDims", {{"x", [[1, 1], [1, 1], [1, 90]]}, {"z", [[1, 1], [1, 1], [1, 90]]}})))] {
            tensor<fp32, [1, 1, ?]> fourth = max_pool(kernel_sizes = tensor<int32, [1]>([4]), pad_type = string("valid"), strides = tensor<int32, [1]>([4]), x = x);
            tensor<fp32, [1, 2, ?]> y = concat(axis = int32(1), values = (fourth, z));
        } -> (y);)");
    EXPECT_EQ(result(MLModel(related.path()),
                     MLDictionaryFeatureProvider({{"x", MLMultiArray({1, 1, 9}, Type::float32)},
                                                  {"z", MLMultiArray({1, 1, 2}, Type::float32)}})),
              std::vector<float>(4, 0));
}

// The next plan is prepared in parallel with a prediction. Several threads may need it, it may fail to start,
// and the model may be destroyed meanwhile.
TEST(MLModel, TakesInputsThatGrowWithEachPrediction) {
    const ModelFolder folder(R"(func main<ios17>(tensor<fp32, [?]> x) {
        tensor<int32, [1]> count = shape(x = x);
        tensor<fp32, [?]> twice = concat(axis = int32(0), values = (x, x));
        tensor<fp32, [?, 2]> pairs = reshape(shape = tensor<int32, [2]>([-1, 2]), x = twice);
        tensor<fp32, [2]> y = reduce_sum(axes = tensor<int32, [1]>([0]), keep_dims = bool(false), x = pairs);
    } -> (y, count);)");
    std::atomic<int> wrong = 0;
    const auto grow = [&](const MLModel& model, int step) {
        for (int size = 2; size < 40; size += step) {
            const MLMultiArray x({size}, Type::float32);
            x.fill(step);
            const auto outputs = model.prediction(MLDictionaryFeatureProvider({{"x", x}}));
            if (outputs->multiArray("y")->toFloats() != std::vector<float>(2, size * step) ||
                (*outputs->multiArray("count"))[0] != size)
                ++wrong;
        }
    };
    {
        const MLModel model(folder.path());
        std::vector<std::thread> threads;
        for (const int step : {1, 1, 2, 3}) threads.emplace_back([&, step] { grow(model, step); });
        for (std::thread& thread : threads) thread.join();
    }
    const MLModel model(folder.path());
    const test::RefusedThreads refused;
    grow(model, 1);
    EXPECT_EQ(wrong, 0);
}

// A projection of one input, worth keeping, that is combined with another input.
const char* const projecting =
    R"(func main<ios17>(tensor<fp32, [1, 64, 1, 100]> sound, tensor<fp32, [1]> token) {
    tensor<fp32, [64, 64, 1, 1]> w = fill(shape = tensor<int32, [4]>([64, 64, 1, 1]), value = fp32(0.5));
    tensor<fp32, [1, 64, 1, 100]> keys = conv(weight = w, x = sound);
    tensor<fp32, [1, 64, 1, 100]> shifted = add(x = keys, y = token);
    tensor<fp32, []> y = reduce_max(keep_dims = bool(false), x = shifted);
} -> (y);)";

TEST(MLModel, DetectsInPlaceChangesOfACachedInput) {
    const ModelFolder folder(projecting);
    const MLModel model(folder.path());
    const MLMultiArray sound({1, 64, 1, 100}, Type::float16), token({1}, Type::float32);
    const MLDictionaryFeatureProvider input({{"sound", sound}, {"token", token}});
    sound.fill(1);
    for (int i = 0; i < 3; ++i) {
        token.set(0, i);
        EXPECT_THAT(result(model, input), ElementsAre(32 + i));
    }
    sound.set({0, 63, 0, 99}, -3); // the last element
    sound.set({0, 62, 0, 99}, 9);
    EXPECT_THAT(result(model, input), ElementsAre(36));
    sound.fill(1);
    EXPECT_THAT(result(model, input), ElementsAre(34));
}

TEST(MLModel, FreesCachedMemoryAfterAFailedAllocation) {
    const ModelFolder folder(R"(func main<ios17>(tensor<fp32, [1]> x) {
        tensor<fp32, [16000000]> many = tile(reps = tensor<int32, [1]>([16000000]), x = x);
        tensor<fp32, [1]> r = reduce_max(axes = tensor<int32, [1]>([0]), keep_dims = bool(true), x = many);
    } -> (r);)");
    const MLModel model(folder.path());
    const MLDictionaryFeatureProvider input({{"x", MLMultiArray::ofFloats({1}, {3})}});
    model.prediction(input);
    const auto before = host::residentMemory();
    EXPECT_THROW(network::allocate(std::size_t{1} << 50), std::bad_alloc);
    EXPECT_EQ((*model.prediction(input)->multiArray("r"))[0], 3);
    EXPECT_LT(host::residentMemory() + 50'000'000, before);
    EXPECT_EQ((*model.prediction(input)->multiArray("r"))[0], 3);
}

TEST(MLModel, PredictsOnManyThreadsAtOnce) {
    const ModelFolder folder(projecting);
    const MLModel model(folder.path());
    std::atomic<int> wrong = 0;
    std::vector<std::thread> threads;
    for (int thread = 1; thread <= 8; ++thread)
        threads.emplace_back([&, thread] {
            const MLMultiArray sound({1, 64, 1, 100}, Type::float32);
            for (int i = 0; i < 60; ++i) {
                const int loudness = thread + i / 10;
                sound.fill(loudness);
                const auto token = MLMultiArray::ofFloats({1}, {float(i)});
                if (result(model, MLDictionaryFeatureProvider({{"sound", sound}, {"token", token}})) !=
                    std::vector<float>{32.0f * loudness + i})
                    ++wrong;
            }
        });
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(wrong, 0);
}

// Values that depend on one input alone are kept for later predictions, even if they are outputs.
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
                sound.fill(100 * thread + i);
                const auto y =
                    *model.prediction(MLDictionaryFeatureProvider({{"sound", sound}, {"token", token}}))
                         ->multiArray("y");
                const float* const elements = y.data<float>();
                if (std::count(elements, elements + y.count(), float(100 * thread + i)) != y.count()) ++wrong;
            }
        });
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(wrong, 0);
}

TEST(MLModel, PredictsManyInputsInTheirOrder) {
    const ModelFolder folder(projecting);
    const MLModel model(folder.path());
    for (const int count : {0, 1, 50}) { // 50 tokens for 17 sounds
        std::vector<MLModel::Features> inputs;
        std::vector<float> expected, found;
        MLMultiArray sound({1, 64, 1, 100}, Type::float32);
        for (int i = 0; i < count; ++i) {
            if (i % 3 == 0) sound = MLMultiArray({1, 64, 1, 100}, Type::float32), sound.fill(i);
            inputs.push_back(
                std::make_shared<MLDictionaryFeatureProvider>(std::map<std::string, MLFeatureValue>{
                    {"sound", sound}, {"token", MLMultiArray::ofFloats({1}, {float(i)})}}));
            expected.push_back(float(32 * (i / 3 * 3) + i));
        }
        for (const auto& output : model.predictions(inputs))
            found.push_back(output->multiArray("y")->toFloats().at(0));
        EXPECT_EQ(found, expected);
    }
    const std::vector<MLModel::Features> incomplete(
        9, std::make_shared<MLDictionaryFeatureProvider>(
               std::map<std::string, MLFeatureValue>{{"token", MLMultiArray({1}, Type::float32)}}));
    EXPECT_EQ(failure([&] { model.predictions(incomplete); })->reason, Reason::invalidInput);
}

TEST(MLModel, RunsACppFunction) {
    MLModelDescription description;
    description.inputDescriptionsByName["x"].multiArrayConstraint = MLMultiArrayConstraint{.shape = {2}};
    description.stateDescriptionsByName["count"].multiArrayConstraint =
        MLMultiArrayConstraint{.shape = {1}, .dataType = Type::int32};
    const MLModel model(description, [](const MLFeatureProvider& input, const MLState* state,
                                        const MLPredictionOptions&) {
        const MLMultiArray x = input.multiArray("x")->copy();
        if (state) x.set(0, x[0] + state->multiArray("count")[0]), state->multiArray("count").set(0, 5);
        return std::make_shared<MLDictionaryFeatureProvider>(std::map<std::string, MLFeatureValue>{{"y", x}});
    });
    const MLDictionaryFeatureProvider input({{"x", MLMultiArray::ofFloats({2}, {1, 2})}});
    const MLState state = model.makeState();
    model.prediction(input, state);
    const MLMultiArray backing({2}, Type::float32);
    const auto output = model.prediction(input, state, {.outputBackings = {{"y", backing}}});
    EXPECT_THAT(backing.toFloats(), ElementsAre(6, 2));
    EXPECT_EQ(output->multiArray("y")->dataPointer(), backing.dataPointer());
    EXPECT_EQ(model.modelDescription().inputDescriptionsByName.at("x").multiArrayConstraint->shape,
              MLMultiArray::Shape{2});
}
