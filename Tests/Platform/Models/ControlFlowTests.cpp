#include "Platform/Models/MLModel.h"
#include "Tests/Platform/Models/ModelFolder.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <ctime>
#include <regex>
#include <string>
#include <vector>

using namespace platform;
using Inputs = MLDictionaryFeatureProvider;

namespace {

struct Case {
    const char* name;
    /// Takes three floats "x" and an integer "n", and returns "r". A `while_loop` begins with `loop_vars`. As
    /// long as `_cond` returns true, `_body` returns their new values. Above each program, the same in C++.
    const char* program;
    std::vector<float> expected; ///< for x = 1, 2, 3 and n = 4
};

const Case cases[] = {
    // r = x; other = 2 * x; for (i = 1; i < 4; ++i) swap(r, other);
    {"VariablesThatChangePlaces",
     R"(
        tensor<fp32, [3]> doubled = add(x = x, y = x);
        int32 end, tensor<fp32, [3]> r, tensor<fp32, [3]> other = while_loop(loop_vars = (int32(1), x, doubled),
            _cond = (int32 i, tensor<fp32, [3]> a, tensor<fp32, [3]> b) { bool go = less(x = i, y = n); } -> (go),
            _body = (int32 i, tensor<fp32, [3]> a, tensor<fp32, [3]> b) { int32 next = add(x = i, y = int32(1)); } -> (next, b, a));)",
     {2, 4, 6}},
    // r = x; for (i = 0; i < 4; ++i) { old = r; r[0] = 10; r = r + old; }
    {"AnOldValueThatIsReadAfterItsChange",
     R"(
        int32 end, tensor<fp32, [3]> r = while_loop(loop_vars = (int32(0), x),
            _cond = (int32 i, tensor<fp32, [3]> old) { bool go = less(x = i, y = n); } -> (go),
            _body = (int32 i, tensor<fp32, [3]> old) {
                int32 next = add(x = i, y = int32(1));
                tensor<fp32, [3]> changed = scatter(data = old, indices = tensor<int32, [1]>([0]), mode = string("update"), updates = tensor<fp32, [1]>([10]));
                tensor<fp32, [3]> sum = add(x = changed, y = old);
            } -> (next, sum));)",
     {1 + 4 * 10, 2 * 16, 3 * 16}},
    // r = x; for (i = 0; i < 4; ++i) if (i % 2 == 1) r += x; else for (step = 0; step < i; ++step) r -= 1;
    {"LoopsAndConditionsInsideEachOther",
     R"(
        int32 end, tensor<fp32, [3]> r = while_loop(loop_vars = (int32(0), x),
            _cond = (int32 i, tensor<fp32, [3]> old) { bool go = less(x = i, y = n); } -> (go),
            _body = (int32 i, tensor<fp32, [3]> old) {
                int32 next = add(x = i, y = int32(1));
                int32 remainder = mod(x = i, y = int32(2));
                bool isOdd = equal(x = remainder, y = int32(1));
                tensor<fp32, [3]> new = cond(pred = isOdd,
                    _true_fn = { tensor<fp32, [3]> t = add(x = old, y = x); } -> (t),
                    _false_fn = {
                        int32 steps, tensor<fp32, [3]> t = while_loop(loop_vars = (int32(0), old),
                            _cond = (int32 step, tensor<fp32, [3]> count) { bool goOn = less(x = step, y = i); } -> (goOn),
                            _body = (int32 step, tensor<fp32, [3]> count) {
                                int32 nextStep = add(x = step, y = int32(1));
                                tensor<fp32, [3]> nextCount = sub(x = count, y = fp32(1));
                            } -> (nextStep, nextCount));
                    } -> (t));
            } -> (next, new));)",
     {1 + 1 - 2 + 1, 2 + 2 - 2 + 2, 3 + 3 - 2 + 3}},
    // r = x; for (i = 2; i < 4; ++i) r.append(x);
    {"AVariableThatGrows",
     R"(
        int32 end, tensor<fp32, [?]> r = while_loop(loop_vars = (int32(2), x),
            _cond = (int32 i, tensor<fp32, [?]> old) { bool go = less(x = i, y = n); } -> (go),
            _body = (int32 i, tensor<fp32, [?]> old) {
                int32 next = add(x = i, y = int32(1));
                tensor<fp32, [?]> longer = concat(axis = int32(0), interleave = bool(false), values = (old, x));
            } -> (next, longer));)",
     {1, 2, 3, 1, 2, 3, 1, 2, 3}},
    // r = n > 100 ? the first 100 elements of x : the last two. But x has only three.
    {"ABranchThatWouldNotFit",
     R"(
        bool isLong = greater(x = n, y = int32(100));
        tensor<fp32, [?]> r = cond(pred = isLong,
            _true_fn = { tensor<fp32, [?]> t = slice_by_size(begin = tensor<int32, [1]>([0]), size = tensor<int32, [1]>([100]), x = x); } -> (t),
            _false_fn = { tensor<fp32, [?]> t = slice_by_size(begin = tensor<int32, [1]>([1]), size = tensor<int32, [1]>([2]), x = x); } -> (t));)",
     {2, 3}},
    // for (i = 0; i < 4; i += 2) ++rounds; r = the first `rounds` elements of x;
    {"ShapesThatALoopFinds",
     R"(
        int32 end, int32 rounds = while_loop(loop_vars = (int32(0), int32(0)),
            _cond = (int32 i, int32 count) { bool go = less(x = i, y = n); } -> (go),
            _body = (int32 i, int32 count) { int32 next = add(x = i, y = int32(2)); int32 newCount = add(x = count, y = int32(1)); } -> (next, newCount));
        tensor<int32, [1]> length = concat(axis = int32(0), interleave = bool(false), values = (rounds));
        tensor<fp32, [?]> r = slice_by_size(begin = tensor<int32, [1]>([0]), size = length, x = x);)",
     {1, 2}},
};

std::ostream& operator<<(std::ostream& stream, const Case& network) { return stream << network.name; }

class ControlFlow : public testing::TestWithParam<Case> {};

Inputs input(int n) {
    return Inputs({{"x", MLMultiArray::ofFloats({3}, {1, 2, 3})}, {"n", MLMultiArray::ofInts({}, {n})}});
}

} // namespace

TEST_P(ControlFlow, ReturnsTheExpectedValues) {
    const ModelFolder folder("func main<ios17>(tensor<fp32, [3]> x, int32 n) {\n" +
                             std::string(GetParam().program) + "\n} -> (r);");
    const MLModel model(folder.path());
    for (int round = 0; round < 2; ++round) // the second prediction reuses the memory of the first
        EXPECT_THAT(model.prediction(input(4))->multiArray("r")->toFloats(),
                    testing::ElementsAreArray(GetParam().expected));
}

INSTANTIATE_TEST_SUITE_P(All, ControlFlow, testing::ValuesIn(cases),
                         [](const auto& network) { return std::string(network.param.name); });

TEST(ControlFlow, EndlessLoopIsAnError) {
    const ModelFolder folder(R"(func main<ios17>(tensor<fp32, [3]> x, int32 n) {
        int32 r = while_loop(loop_vars = (n),
            _cond = (int32 i) { bool isBelow7 = less(x = i, y = int32(7)); } -> (isBelow7),
            _body = (int32 i) { int32 next = sub(x = i, y = int32(1)); } -> (next));
        } -> (r);)");
    const MLModel model(folder.path());
    EXPECT_THROW(model.prediction(input(4)), MLModelError) << "counts down, so it stays below 7";
    EXPECT_THAT(model.prediction(input(8))->multiArray("r")->toInts(), testing::ElementsAre(8))
        << "the loop ends at once";
}

// Recurrent layers are converted to loops like this one, in which each round changes one row of an array.
// Copying the whole array in every round would take quadratic time.
TEST(ControlFlow, LoopTimeGrowsLinearlyWithIterations) {
    const std::string program = R"(func main<ios17>(tensor<fp32, [ROUNDS, 64]> x) {
        int32 end, tensor<fp32, [ROUNDS, 64]> r = while_loop(loop_vars = (int32(0), x),
            _cond = (int32 i, tensor<fp32, [ROUNDS, 64]> old) { bool go = less(x = i, y = int32(ROUNDS)); } -> (go),
            _body = (int32 i, tensor<fp32, [ROUNDS, 64]> old) {
                int32 next = add(x = i, y = int32(1));
                tensor<int32, [1]> place = expand_dims(axes = tensor<int32, [1]>([0]), x = i);
                tensor<fp32, [1, 64]> row = gather(axis = int32(0), indices = place, x = old);
                tensor<fp32, [1, 64]> changed = tanh(x = row);
                tensor<fp32, [ROUNDS, 64]> new = scatter(axis = int32(0), data = old, indices = place, mode = string("update"), updates = changed);
            } -> (next, new));
        } -> (r);)";
    const auto seconds = [&](int rounds) {
        const ModelFolder folder(std::regex_replace(program, std::regex("ROUNDS"), std::to_string(rounds)));
        const MLModel model(folder.path());
        const Inputs input({{"x", MLMultiArray({rounds, 64}, MLMultiArrayDataType::float32)}});
        double fastest = 1e9;
        for (int i = 0; i < 5; ++i) {
            const std::clock_t start = std::clock(); // CPU time, as other processes may be busy
            model.prediction(input);
            fastest = std::min(fastest, double(std::clock() - start) / CLOCKS_PER_SEC);
        }
        return fastest;
    };
    EXPECT_LT(seconds(8000), 100 * seconds(400)); // 20 times as long if linear, 400 times if quadratic
}
