#include "Platform/Models/MLModel.h"
#include "Tests/Platform/Models/ModelFolder.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <ctime>
#include <string>
#include <vector>

using namespace platform;

namespace {

struct Case {
    const char* name;
    /// Takes three floats "x" and an integer "n", and returns "r".
    const char* program;
    std::vector<float> expected; ///< for x = 1, 2, 3 and n = 4
};

std::ostream& operator<<(std::ostream& stream, const Case& network) { return stream << network.name; }

class ControlFlow : public testing::TestWithParam<Case> {};

MLDictionaryFeatureProvider input(int n) {
    return MLDictionaryFeatureProvider(
        {{"x", MLMultiArray::ofFloats({3}, {1, 2, 3})}, {"n", MLMultiArray::ofInts({}, {n})}});
}

} // namespace

TEST_P(ControlFlow, ReturnsTheExpectedValues) {
    const ModelFolder folder("func main<ios17>(tensor<fp32, [3]> x, int32 n) {\n" +
                             std::string(GetParam().program) + "\n} -> (r);");
    const MLModel model(folder.path());
    for (int round = 0; round < 2; ++round)
        EXPECT_THAT(model.prediction(input(4))->multiArray("r")->toFloats(),
                    testing::ElementsAreArray(GetParam().expected));
}

INSTANTIATE_TEST_SUITE_P(All, ControlFlow,
                         testing::Values(Case{"VariablesThatChangePlaces",
                                              R"(
            tensor<fp32, [3]> doubled = add(x = x, y = x);
            int32 i, tensor<fp32, [3]> r, tensor<fp32, [3]> other = while_loop(loop_vars = (int32(1), x, doubled),
                _cond = (int32 a, tensor<fp32, [3]> b, tensor<fp32, [3]> c) { bool go = less(x = a, y = n); } -> (go),
                _body = (int32 a, tensor<fp32, [3]> b, tensor<fp32, [3]> c) { int32 next = add(x = a, y = int32(1)); } -> (next, c, b));)",
                                              {2, 4, 6}},
                                         Case{"AnOldValueThatIsReadAfterItsChange",
                                              R"(
            int32 i, tensor<fp32, [3]> r = while_loop(loop_vars = (int32(0), x),
                _cond = (int32 a, tensor<fp32, [3]> b) { bool go = less(x = a, y = n); } -> (go),
                _body = (int32 a, tensor<fp32, [3]> b) {
                    int32 next = add(x = a, y = int32(1));
                    tensor<fp32, [3]> changed = scatter(data = b, indices = tensor<int32, [1]>([0]), mode = string("update"), updates = tensor<fp32, [1]>([10]));
                    tensor<fp32, [3]> sum = add(x = changed, y = b);
                } -> (next, sum));)",
                                              {41, 32, 48}},
                                         Case{"LoopsAndConditionsInsideEachOther",
                                              R"(
            int32 i, tensor<fp32, [3]> r = while_loop(loop_vars = (int32(0), x),
                _cond = (int32 a, tensor<fp32, [3]> b) { bool go = less(x = a, y = n); } -> (go),
                _body = (int32 a, tensor<fp32, [3]> b) {
                    int32 next = add(x = a, y = int32(1));
                    int32 rest = mod(x = a, y = int32(2));
                    bool isOdd = equal(x = rest, y = int32(1));
                    tensor<fp32, [3]> sum = cond(pred = isOdd,
                        _true_fn = { tensor<fp32, [3]> t = add(x = b, y = x); } -> (t),
                        _false_fn = {
                            int32 j, tensor<fp32, [3]> t = while_loop(loop_vars = (int32(0), b),
                                _cond = (int32 c, tensor<fp32, [3]> d) { bool more = less(x = c, y = a); } -> (more),
                                _body = (int32 c, tensor<fp32, [3]> d) {
                                    int32 then = add(x = c, y = int32(1));
                                    tensor<fp32, [3]> less_1 = sub(x = d, y = fp32(1));
                                } -> (then, less_1));
                        } -> (t));
                } -> (next, sum));)",
                                              {1, 4, 7}},
                                         Case{"AVariableThatGrows",
                                              R"(
            int32 i, tensor<fp32, [?]> r = while_loop(loop_vars = (int32(2), x),
                _cond = (int32 a, tensor<fp32, [?]> b) { bool go = less(x = a, y = n); } -> (go),
                _body = (int32 a, tensor<fp32, [?]> b) {
                    int32 next = add(x = a, y = int32(1));
                    tensor<fp32, [?]> longer = concat(axis = int32(0), interleave = bool(false), values = (b, x));
                } -> (next, longer));)",
                                              {1, 2, 3, 1, 2, 3, 1, 2, 3}},
                                         Case{"ABranchThatWouldNotFit",
                                              R"(
            bool isLong = greater(x = n, y = int32(100));
            tensor<fp32, [?]> r = cond(pred = isLong,
                _true_fn = { tensor<fp32, [?]> t = slice_by_size(begin = tensor<int32, [1]>([0]), size = tensor<int32, [1]>([100]), x = x); } -> (t),
                _false_fn = { tensor<fp32, [?]> t = slice_by_size(begin = tensor<int32, [1]>([1]), size = tensor<int32, [1]>([2]), x = x); } -> (t));)",
                                              {2, 3}},
                                         Case{"ShapesThatALoopFinds",
                                              R"(
            int32 i, int32 size = while_loop(loop_vars = (int32(0), int32(0)),
                _cond = (int32 a, int32 b) { bool go = less(x = a, y = n); } -> (go),
                _body = (int32 a, int32 b) { int32 next = add(x = a, y = int32(2)); int32 more = add(x = b, y = int32(1)); } -> (next, more));
            tensor<int32, [1]> sizes = concat(axis = int32(0), interleave = bool(false), values = (size));
            tensor<fp32, [?]> r = slice_by_size(begin = tensor<int32, [1]>([0]), size = sizes, x = x);)",
                                              {1, 2}}),
                         [](const auto& network) { return std::string(network.param.name); });

TEST(ControlFlow, EndlessLoopIsAnError) {
    const ModelFolder folder(R"(func main<ios17>(tensor<fp32, [3]> x, int32 n) {
        int32 r = while_loop(loop_vars = (n),
            _cond = (int32 a) { bool go = less(x = a, y = int32(7)); } -> (go),
            _body = (int32 a) { int32 same = minimum(x = a, y = int32(5)); } -> (same));
        } -> (r);)");
    const MLModel model(folder.path());
    EXPECT_THROW(model.prediction(input(4)), MLModelError);
    EXPECT_THAT(model.prediction(input(8))->multiArray("r")->toInts(), testing::ElementsAre(8));
}

// Recurrent layers are converted to loops that write each step into one array.
TEST(ControlFlow, LoopTimeGrowsLinearlyWithIterations) {
    const auto seconds = [](int rounds) {
        const std::string count = std::to_string(rounds),
                          all = "tensor<fp32, [" + count + ", 64]>"; // every round changes one row
        const ModelFolder folder(
            "func main<ios17>(" + all + R"( x) {
            int32 i, )" +
            all + R"( r = while_loop(loop_vars = (int32(0), x),
                _cond = (int32 a, )" +
            all + R"( b) { bool go = less(x = a, y = int32()" + count + R"()); } -> (go),
                _body = (int32 a, )" +
            all + R"( b) {
                    int32 next = add(x = a, y = int32(1));
                    tensor<int32, [1]> place = expand_dims(axes = tensor<int32, [1]>([0]), x = a);
                    tensor<fp32, [1, 64]> row = gather(axis = int32(0), indices = place, x = b);
                    tensor<fp32, [1, 64]> changed = tanh(x = row);
                    )" +
            all +
            R"( written = scatter(axis = int32(0), data = b, indices = place, mode = string("update"), updates = changed);
                } -> (next, written));
            } -> (r);)");
        const MLModel model(folder.path());
        const MLDictionaryFeatureProvider input(
            {{"x", MLMultiArray({rounds, 64}, MLMultiArrayDataType::float32)}});
        double best = 1e9;
        for (int i = 0; i < 5; ++i) {
            const std::clock_t start = std::clock(); // CPU time, as other processes may be busy
            model.prediction(input);
            best = std::min(best, double(std::clock() - start) / CLOCKS_PER_SEC);
        }
        return best;
    };
    EXPECT_LT(seconds(8000), 100 * seconds(400)); // 20 times as long if linear, 400 times if quadratic
}
