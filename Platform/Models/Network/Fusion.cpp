#include "Platform/Models/Network/Fusion.h"

#include "Platform/Models/Kernels/Attention.h"
#include "Platform/Models/Kernels/EightBitMatrix.h"
#include "Platform/Models/Kernels/FeedForward.h"
#include "Platform/Models/Kernels/SumOfProducts.h"
#include "Platform/Models/Network/Evaluation.h"
#include "Platform/Models/Network/Plan.h"

#include <algorithm>
#include <initializer_list>
#include <limits>
#include <optional>
#include <string_view>
#include <tuple>
#include <utility>

namespace platform::network {
namespace {

constexpr std::size_t noOperation = std::numeric_limits<std::size_t>::max();
constexpr ValueIndex noValue = std::numeric_limits<ValueIndex>::max();

/// Fuses each group of operations into its last one, which keeps its place and its result. The others stay in
/// the list. Planning the function drops them, because nobody reads their results any more.
class Fusion {
public:
    explicit Fusion(Function& function) : function_(function), operations_(function.body.operations) {
        producers_.assign(function.values.size(), noOperation);
        readerCounts_.assign(function.values.size(), 0);
        for (const ValueIndex output : function.body.results) ++readerCounts_[output];
        for (std::size_t i = 0; i < operations_.size(); ++i) {
            for (const ValueIndex result : operations_[i].results) producers_[result] = i;
            for (const ValueIndex read : valuesReadBy(operations_[i])) ++readerCounts_[read];
        }
    }

    void run() {
        for (std::size_t i = 0; i < operations_.size(); ++i) {
            Operation& operation = operations_[i];
            if (operation.results.size() != 1) continue;
            if (operation.type == "matmul")
                fuseAttention(operation);
            else if (operation.type == "rsqrt") // normalisations divide by a square root
                fuseLayerNorm(i);
            else if (operation.type == "gelu" || operation.type == "relu" || operation.type == "silu")
                fuseActivation(operation);
            else if (operation.type == "conv") // feed-forward layers consist of convolutions
                fuseFeedForward(operation);
            else if (operation.type == "add")
                fuseSum(operation);
        }
    }

private:
    static ValueIndex argument(const Operation& operation, std::string_view name) {
        for (const auto& argument : operation.arguments)
            if (argument.name == name && argument.values.size() == 1) return argument.values[0];
        return noValue;
    }

    /// Returns the operation that computes a value, or null if it isn't of that type.
    Operation* producer(ValueIndex value, std::string_view type) const {
        if (value == noValue || producers_[value] == noOperation) return nullptr;
        Operation& operation = operations_[producers_[value]];
        return operation.type == type && operation.results.size() == 1 ? &operation : nullptr;
    }
    /// Does the same, but also returns null if the value has other readers.
    Operation* unsharedProducer(ValueIndex value, std::string_view type) const {
        Operation* const operation = producer(value, type);
        return operation && readerCounts_[value] == 1 ? operation : nullptr;
    }

    const Constant* constant(ValueIndex value) const {
        return value == noValue ? nullptr : function_.values[value].constant.get();
    }
    /// Returns the elements of a constant; empty if the value isn't a constant or holds texts.
    std::optional<std::vector<double>> numbers(ValueIndex value) const {
        const Constant* const stored = constant(value);
        if (!stored || stored->element == ElementType::string) return std::nullopt;
        const Tensor tensor = toTensor(*stored);
        std::vector<double> numbers;
        for (std::int64_t i = 0; i < tensor.type.count(); ++i)
            numbers.push_back(tensor.type.kind == Kind::real ? static_cast<double>(tensor.reals()[i])
                                                             : tensor.integers()[i]);
        return numbers;
    }
    /// Does the same for a constant with a single element.
    std::optional<double> number(ValueIndex value) const {
        const Constant* const stored = constant(value);
        if (!stored || TensorType{kindOf(stored->element), stored->shape}.count() != 1) return std::nullopt;
        const auto all = numbers(value);
        return all ? std::optional((*all)[0]) : std::nullopt;
    }
    bool isSet(const Operation& operation, std::string_view argumentName) const {
        return number(argument(operation, argumentName)).value_or(0) != 0;
    }

    const Shape& shapeOf(ValueIndex value) const {
        static const Shape none;
        return value == noValue ? none : function_.values[value].type.shape;
    }

    /// Splits a product into a value and a constant number. Empty if neither factor is constant.
    std::optional<std::pair<ValueIndex, double>> splitConstantFactor(const Operation& operation) const {
        const ValueIndex x = argument(operation, "x"), y = argument(operation, "y");
        if (const auto factor = number(y)) return std::pair(x, *factor);
        if (const auto factor = number(x)) return std::pair(y, *factor);
        return std::nullopt;
    }

    ValueIndex addConstant(Constant constant) {
        producers_.push_back(noOperation);
        readerCounts_.push_back(0);
        return function_.addConstant(std::move(constant));
    }
    template<typename T>
    ValueIndex addNumber(ElementType element, T value) {
        const auto kept = std::make_shared<T>(value);
        const std::shared_ptr<const std::byte> bytes(kept, reinterpret_cast<const std::byte*>(kept.get()));
        return addConstant({.element = element,
                            .data = std::make_shared<const ConstantData>(bytes),
                            .byteCount = sizeof(T)});
    }
    ValueIndex addText(std::string text) {
        return addConstant({.element = ElementType::string, .texts = {std::move(text)}});
    }

    /// Updates the numbers of readers when an operation stops reading its arguments. An argument may lose its
    /// last reader. The operation that computes it will then never run, so it stops reading as well.
    void stopReading(const Operation& operation) {
        for (const ValueIndex read : valuesReadBy(operation)) {
            if (--readerCounts_[read] > 0 || producers_[read] == noOperation) continue;
            const Operation& producer = operations_[producers_[read]];
            if (std::ranges::all_of(producer.results,
                                    [&](ValueIndex result) { return readerCounts_[result] == 0; }))
                stopReading(producer);
        }
    }
    void replace(Operation& operation, std::string type, std::vector<Operation::Argument> arguments) {
        // If an argument is missing, the program is faulty. Leave the operation unchanged: when its kernel is
        // prepared later, that reports the fault.
        for (const auto& argument : arguments)
            if (std::ranges::count(argument.values, noValue) > 0) return;
        const Operation original = operation;
        operation.type = std::move(type);
        operation.arguments = std::move(arguments);
        for (const ValueIndex read : valuesReadBy(operation)) ++readerCounts_[read];
        stopReading(original);
    }

    /// Whether a tensor with this shape can be added to one with the shape `whole`, which the sum then has.
    static bool broadcastsTo(const Shape& shape, const Shape& whole) {
        return shape.size() <= whole.size() &&
               std::equal(shape.rbegin(), shape.rend(), whole.rbegin(),
                          [](auto size, auto wanted) { return size == 1 || size == wanted; });
    }

    /// Fuses an attention, softmax(query · keyᵀ · scale + mask) · value, in which the scale and the mask may
    /// be missing. `last` is the last product.
    void fuseAttention(Operation& last) {
        const ValueIndex x = argument(last, "x"), y = argument(last, "y");
        const bool transposesX = isSet(last, "transpose_x"), transposesY = isSet(last, "transpose_y");
        // `last` computes weights · value, with the weights that the softmax returns. Or it computes the
        // transpose of that, valueᵀ · weightsᵀ.
        const Operation* const softmaxBeforeX = transposesX ? nullptr : unsharedProducer(x, "softmax");
        const Operation* const softmaxBeforeY = transposesY ? unsharedProducer(y, "softmax") : nullptr;
        const Operation* const softmax = softmaxBeforeY ? softmaxBeforeY : softmaxBeforeX;
        if (!softmax) return;
        const bool resultIsTransposed = softmax == softmaxBeforeY;
        const ValueIndex valueMatrix = resultIsTransposed ? x : y;
        ValueIndex scores = argument(*softmax, "x");
        if (scores == noValue) return;
        const auto axis = number(argument(*softmax, "axis"));
        // The softmax must be taken over the last dimension.
        if (axis && *axis != -1 && *axis + 1 != static_cast<double>(shapeOf(scores).size())) return;

        ValueIndex mask = noValue;
        double scale = 1;
        if (const Operation* const sum = unsharedProducer(scores, "add")) {
            const ValueIndex a = argument(*sum, "x"), b = argument(*sum, "y");
            if (a == noValue || b == noValue) return;
            // The scores are a product, perhaps multiplied by the scale. The other operand is the mask.
            const bool aIsScores = unsharedProducer(a, "matmul") || unsharedProducer(a, "mul");
            mask = aIsScores ? b : a;
            scores = aIsScores ? a : b;
        }
        if (const Operation* const product = unsharedProducer(scores, "mul")) {
            const auto parts = splitConstantFactor(*product);
            if (!parts) return;
            std::tie(scores, scale) = *parts;
        }
        const Operation* const queryTimesKey = unsharedProducer(scores, "matmul");
        if (!queryTimesKey || (mask != noValue && !broadcastsTo(shapeOf(mask), shapeOf(scores)))) return;
        const ValueIndex queryMatrix = argument(*queryTimesKey, "x"),
                         keyMatrix = argument(*queryTimesKey, "y");
        for (const ValueIndex matrix : {queryMatrix, keyMatrix, valueMatrix})
            if (matrix == noValue || shapeOf(matrix).size() < 2) return;

        // The matrices have one row for each position in a sequence or, if they are transposed, one column.
        // The normal product is query · keyᵀ. So a key that is multiplied without `transpose_y` is already
        // stored transposed. In valueᵀ · weightsᵀ, so is a value that is multiplied without `transpose_x`.
        const bool queryIsTransposed = isSet(*queryTimesKey, "transpose_x");
        const bool keyIsTransposed = !isSet(*queryTimesKey, "transpose_y");
        const bool valueIsTransposed = resultIsTransposed ? !transposesX : transposesY;
        std::vector<Operation::Argument> arguments{
            {"query", {queryMatrix}}, {"key", {keyMatrix}}, {"value", {valueMatrix}}};
        if (mask != noValue) arguments.push_back({"attn_mask", {mask}});
        const auto addSetting = [&](const char* name, bool setting) {
            arguments.push_back({name, {addNumber(ElementType::boolean, std::uint8_t{setting})}});
        };
        addSetting("query_is_transposed", queryIsTransposed);
        addSetting("key_is_transposed", keyIsTransposed);
        addSetting("value_is_transposed", valueIsTransposed);
        addSetting("result_is_transposed", resultIsTransposed);
        arguments.push_back({"scale", {addNumber(ElementType::fp32, static_cast<float>(scale))}});
        // For a single query in a column, the attention can also insert a decoder's newest key and value.
        const bool canInsert = resultIsTransposed && queryIsTransposed && shapeOf(queryMatrix).back() == 1;
        const auto keyUpdate = canInsert ? cacheUpdateOf(keyMatrix) : std::nullopt;
        const auto valueUpdate = canInsert ? cacheUpdateOf(valueMatrix) : std::nullopt;
        const bool insertsNewest = keyUpdate && valueUpdate &&
                                   keyUpdate->keepFactors == valueUpdate->keepFactors &&
                                   keyUpdate->insertFactors == valueUpdate->insertFactors;
        if (insertsNewest) { // "here" is 1 at the newest column, and "elsewhere" is 1 at all others
            arguments.push_back({"elsewhere", {keyUpdate->keepFactors}});
            arguments.push_back({"here", {keyUpdate->insertFactors}});
            arguments.push_back({"newest_key", {keyUpdate->newestColumn}});
            arguments.push_back({"newest_value", {valueUpdate->newestColumn}});
        }
        replace(last, fusedAttention, std::move(arguments));
        if (!insertsNewest) return;
        // The attention inserts the newest columns itself, so let the reshapes read the caches without them.
        for (const CacheUpdate& update : {*keyUpdate, *valueUpdate}) {
            auto reshapeArguments = update.reshape->arguments;
            for (auto& each : reshapeArguments)
                if (each.name == "x") each.values = {update.cache};
            replace(*update.reshape, "reshape", std::move(reshapeArguments));
        }
    }

    /// A text decoder caches the keys and values of all earlier tokens, with one column for each token. It
    /// inserts the newest one by computing cache · keepFactors + newestColumn · insertFactors. Normally, the
    /// `insertFactors` are 1 at the newest column and 0 at all others, and the `keepFactors` are the reverse.
    /// The updated cache is then reshaped into one matrix per head. An attention can insert the column
    /// itself, so that the cache needn't be copied.
    struct CacheUpdate {
        ValueIndex cache, keepFactors, newestColumn, insertFactors;
        Operation* reshape;
    };
    /// Returns the update from which an attention gets its matrices; empty if they don't come from a cache.
    std::optional<CacheUpdate> cacheUpdateOf(ValueIndex matrices) const {
        Operation* const reshape = unsharedProducer(matrices, "reshape");
        const Operation* const sum =
            reshape ? unsharedProducer(argument(*reshape, "x"), sumOfProducts) : nullptr;
        if (!sum) return std::nullopt;
        const CacheUpdate update{.cache = argument(*sum, "a"),
                                 .keepFactors = argument(*sum, "b"),
                                 .newestColumn = argument(*sum, "c"),
                                 .insertFactors = argument(*sum, "d"),
                                 .reshape = reshape};
        const Shape whole = shapeOf(update.cache);
        if (whole.empty() || std::ranges::count(whole, ValueType::unknown) > 0) return std::nullopt;
        if (whole.back() == 0) return std::nullopt; // there is no column that the newest one could replace
        // There must be one factor for each column, and the newest column must have one number for each row.
        Shape row(whole.size(), 1), column = whole;
        row.back() = whole.back();
        column.back() = 1;
        const bool fits = shapeOf(update.keepFactors) == row && shapeOf(update.newestColumn) == column &&
                          shapeOf(update.insertFactors) == row && shapeOf(matrices).back() == whole.back();
        return fits ? std::optional(update) : std::nullopt;
    }

    /// Fuses a layer norm that is written out as centered · rsqrt(mean(centered²) + epsilon), where centered
    /// is x - mean(x). A constant factor and a constant addend are included if they follow. `rsqrtIndex` is
    /// the index of the `rsqrt` operation, which adds the epsilon itself.
    void fuseLayerNorm(std::size_t rsqrtIndex) {
        const Operation& rsqrt = operations_[rsqrtIndex];
        const Operation* const variance = unsharedProducer(argument(rsqrt, "x"), "reduce_mean");
        if (!variance || !isSet(*variance, "keep_dims")) return;
        ValueIndex centered = noValue;
        if (const Operation* const square = unsharedProducer(argument(*variance, "x"), "mul")) {
            if (argument(*square, "x") == argument(*square, "y")) centered = argument(*square, "x");
        } else if (const Operation* const power = unsharedProducer(argument(*variance, "x"), "square")) {
            centered = argument(*power, "x");
        }
        const Operation* const difference = producer(centered, "sub");
        if (!difference) return;
        const ValueIndex x = argument(*difference, "x");
        const Operation* const mean = unsharedProducer(argument(*difference, "y"), "reduce_mean");
        if (!mean || argument(*mean, "x") != x || !isSet(*mean, "keep_dims")) return;
        const auto axes = numbers(argument(*mean, "axes"));
        if (!axes || axes->size() != 1 || axes != numbers(argument(*variance, "axes"))) return;

        // Returns the only operation that reads a value; null if there are others or it isn't of that type.
        const auto onlyReader = [&](ValueIndex value, std::string_view type) -> Operation* {
            if (readerCounts_[value] != 1) return nullptr;
            for (std::size_t i = rsqrtIndex + 1; i < operations_.size(); ++i) {
                Operation& operation = operations_[i];
                if (std::ranges::count(valuesReadBy(operation), value) == 0) continue;
                return operation.type == type && operation.results.size() == 1 ? &operation : nullptr;
            }
            return nullptr;
        };
        // Returns the other operand of an operation that reads `value`.
        const auto otherOperand = [&](const Operation& operation, ValueIndex value) {
            const ValueIndex a = argument(operation, "x"), b = argument(operation, "y");
            return a == value ? b : a;
        };
        Operation* last = onlyReader(rsqrt.results[0], "mul");
        if (!last || otherOperand(*last, rsqrt.results[0]) != centered) return;

        const Shape shape = shapeOf(x);
        const auto rank = static_cast<std::int64_t>(shape.size());
        const auto axis = static_cast<std::int64_t>((*axes)[0]) + ((*axes)[0] < 0 ? rank : 0);
        if (axis < 0 || axis >= rank) return;
        const std::int64_t axisSize = shape[static_cast<std::size_t>(axis)];
        // Returns the value as a vector if it is a constant with one number for each element along the axis.
        // Otherwise returns `noValue`.
        const auto vectorAlongAxis = [&](ValueIndex value) {
            const Constant* const stored = constant(value);
            if (!stored || kindOf(stored->element) != Kind::real) return noValue;
            // The constant may have fewer dimensions than x. Their last dimensions correspond.
            const std::int64_t missingDimensions = rank - std::ssize(stored->shape);
            const std::int64_t ownAxis = axis - missingDimensions;
            if (ownAxis < 0 || ownAxis >= std::ssize(stored->shape)) return noValue;
            Shape wanted(stored->shape.size(), 1);
            wanted[static_cast<std::size_t>(ownAxis)] = axisSize;
            if (stored->shape != wanted) return noValue;
            return addConstant({.element = stored->element,
                                .shape = {axisSize},
                                .data = stored->data,
                                .byteCount = stored->byteCount});
        };
        std::vector<Operation::Argument> arguments{{"x", {x}}, {"axes", {argument(*mean, "axes")}}};
        constexpr float defaultEpsilon = 1e-12f; // of `rsqrt`
        ValueIndex epsilon = argument(rsqrt, "epsilon");
        if (epsilon == noValue) epsilon = addNumber(ElementType::fp32, defaultEpsilon);
        arguments.push_back({"epsilon", {epsilon}});
        // A constant factor may follow, and then a constant addend.
        if (Operation* const scaling = onlyReader(last->results[0], "mul")) {
            const ValueIndex gamma = vectorAlongAxis(otherOperand(*scaling, last->results[0]));
            if (gamma != noValue) {
                arguments.push_back({"gamma", {gamma}});
                last = scaling;
            }
        }
        if (Operation* const shifting = onlyReader(last->results[0], "add")) {
            const ValueIndex beta = vectorAlongAxis(otherOperand(*shifting, last->results[0]));
            if (beta != noValue) {
                arguments.push_back({"beta", {beta}});
                last = shifting;
            }
        }
        replace(*last, "layer_norm", std::move(arguments));
    }

    /// Returns the layer (a convolution or matrix product with weights) that makes a value, if another
    /// operation can still be fused into it.
    Operation* layerBefore(ValueIndex value) const {
        for (const char* const type : {"conv", "linear", fusedFeedForward})
            if (Operation* const operation = unsharedProducer(value, type))
                return argument(*operation, "addend") == noValue ? operation : nullptr;
        return nullptr;
    }

    /// Whether a convolution is a plain matrix product with weights in 8 bits, and large enough to be fast.
    bool isEightBitProduct(const Operation& conv) const {
        const Constant* const weight = constant(argument(conv, "weight"));
        const Shape& shape = shapeOf(argument(conv, "x"));
        if (!weight || !weight->eightBits || weight->eightBits->isSparse() || shape.size() < 3 ||
            std::ranges::count(shape, ValueType::unknown) > 0 || shape[0] != 1)
            return false;
        // The weights must have a single number for each pair of an input channel and an output channel.
        const std::int64_t channels = shape[1];
        if (weight->eightBits->rowLength() != channels || weight->shape[1] != channels) return false;
        const auto strides = numbers(argument(conv, "strides"));
        const std::int64_t columns = TensorType{Kind::real, shape}.count() / channels;
        Shape resultShape = shape;
        resultShape[1] = weight->eightBits->rows();
        const bool hasUnitStrides = strides && std::ranges::count(*strides, 1) == std::ssize(*strides);
        constexpr std::int64_t minColumns = 64; // as many are computed at once
        return columns >= minColumns && hasUnitStrides && shapeOf(conv.results[0]) == resultShape;
    }

    /// Fuses two convolutions with an activation in between, if `isEightBitProduct` is true for both.
    void fuseFeedForward(Operation& second) {
        const Operation* const first = unsharedProducer(argument(second, "x"), "conv");
        if (!first || argument(*first, "activation") == noValue || argument(*first, "addend") != noValue ||
            !isEightBitProduct(*first) || !isEightBitProduct(second))
            return;
        std::vector<Operation::Argument> arguments{{"x", {argument(*first, "x")}}};
        for (const char* const name : {"weight", "bias", "activation"}) {
            if (const ValueIndex value = argument(*first, name); value != noValue)
                arguments.push_back({std::string("first_") + name, {value}});
            if (const ValueIndex value = argument(second, name); value != noValue)
                arguments.push_back({name, {value}});
        }
        replace(second, fusedFeedForward, std::move(arguments));
    }

    /// Fuses an activation, such as `gelu`, into the layer before it.
    void fuseActivation(Operation& activation) {
        const Operation* const layer = layerBefore(argument(activation, "x"));
        if (!layer || argument(*layer, "activation") != noValue) return;
        // `gelu` also has modes that approximate it, which layers don't support.
        const Constant* const mode = constant(argument(activation, "mode"));
        if (mode && mode->texts != std::vector<std::string>{"EXACT"}) return;
        auto arguments = layer->arguments;
        arguments.push_back({"activation", {addText(activation.type)}});
        replace(activation, layer->type, std::move(arguments));
    }

    /// Fuses an addition. If both operands are element-wise products, the result is a `sumOfProducts`. If one
    /// comes from a layer, the other becomes the layer's argument "addend".
    void fuseSum(Operation& addition) {
        const ValueIndex x = argument(addition, "x"), y = argument(addition, "y");
        if (x == noValue || y == noValue || x == y) return;
        const Operation *const first = unsharedProducer(x, "mul"), *const second = unsharedProducer(y, "mul");
        // Leave the scaled scores of an attention alone: they are fused with its softmax.
        const auto isScores = [&](const Operation* product) {
            return producer(argument(*product, "x"), "matmul") || producer(argument(*product, "y"), "matmul");
        };
        if (first && second && kindOf(function_.values[x].type.element) == Kind::real && !isScores(first) &&
            !isScores(second)) {
            replace(addition, sumOfProducts,
                    {{"a", {argument(*first, "x")}},
                     {"b", {argument(*first, "y")}},
                     {"c", {argument(*second, "x")}},
                     {"d", {argument(*second, "y")}}});
            return;
        }
        if (shapeOf(x) != shapeOf(y) || std::ranges::count(shapeOf(x), ValueType::unknown) > 0) return;
        const Operation* const layerOfX = layerBefore(x);
        const Operation* const layer = layerOfX ? layerOfX : layerBefore(y);
        if (!layer) return;
        auto arguments = layer->arguments;
        arguments.push_back({"addend", {layerOfX ? y : x}});
        replace(addition, layer->type, std::move(arguments));
    }

    Function& function_;
    std::vector<Operation>& operations_;
    std::vector<std::size_t> producers_;    ///< the operation that makes each value
    std::vector<std::size_t> readerCounts_; ///< how many operations and outputs use each value
};

} // namespace

void fuseOperations(Function& function) { Fusion(function).run(); }

} // namespace platform::network
