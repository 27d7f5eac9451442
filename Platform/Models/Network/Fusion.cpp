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
#include <utility>

namespace platform::network {
namespace {

constexpr std::size_t noOperation = std::numeric_limits<std::size_t>::max();
constexpr ValueIndex noValue = std::numeric_limits<ValueIndex>::max();

/// Fuses each group of operations into its last one, which keeps its place and its result. The other
/// operations stay in the list. They are dropped when the function is planned, because nobody reads their
/// results any more.
class Fusion {
public:
    explicit Fusion(Function& function) : function_(function), operations_(function.body.operations) {
        producer_.assign(function.values.size(), noOperation);
        readers_.assign(function.values.size(), 0);
        for (const ValueIndex output : function.body.results) ++readers_[output];
        for (std::size_t i = 0; i < operations_.size(); ++i) {
            for (const ValueIndex result : operations_[i].results) producer_[result] = i;
            for (const ValueIndex read : valuesReadBy(operations_[i])) ++readers_[read];
        }
    }

    void run() {
        for (std::size_t i = 0; i < operations_.size(); ++i) {
            Operation& operation = operations_[i];
            if (operation.results.size() != 1) continue;
            if (operation.type == "matmul")
                fuseAttention(operation);
            else if (operation.type == "rsqrt")
                fuseLayerNorm(i);
            else if (operation.type == "gelu" || operation.type == "relu" || operation.type == "silu")
                fuseActivation(operation);
            else if (operation.type == "conv")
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

    /// Returns the operation that computes a value. Returns null if it isn't of that type.
    Operation* producer(ValueIndex value, std::string_view type) const {
        if (value == noValue || producer_[value] == noOperation) return nullptr;
        Operation& operation = operations_[producer_[value]];
        return operation.type == type && operation.results.size() == 1 ? &operation : nullptr;
    }
    /// Does the same, but also returns null if the value has other readers.
    Operation* unsharedProducer(ValueIndex value, std::string_view type) const {
        Operation* const operation = producer(value, type);
        return operation && readers_[value] == 1 ? operation : nullptr;
    }

    const Constant* constant(ValueIndex value) const {
        return value == noValue ? nullptr : function_.values[value].constant.get();
    }
    std::optional<std::vector<double>> numbers(ValueIndex value) const {
        const Constant* const known = constant(value);
        if (!known || known->element == ElementType::string) return std::nullopt;
        const Tensor tensor = expand(*known);
        std::vector<double> numbers;
        for (std::int64_t i = 0; i < tensor.type.count(); ++i)
            numbers.push_back(tensor.type.kind == Kind::real ? static_cast<double>(tensor.reals()[i])
                                                             : tensor.integers()[i]);
        return numbers;
    }
    std::optional<double> number(ValueIndex value) const {
        const Constant* const known = constant(value);
        if (!known || TensorType{Kind::real, known->shape}.count() != 1) return std::nullopt;
        const auto all = numbers(value);
        return all ? std::optional((*all)[0]) : std::nullopt;
    }
    bool flag(const Operation& operation, std::string_view name) const {
        return number(argument(operation, name)).value_or(0) != 0;
    }

    const Shape& shapeOf(ValueIndex value) const {
        static const Shape none;
        return value == noValue ? none : function_.values[value].type.shape;
    }

    /// Splits a product into the value that is multiplied and a constant number. Empty if neither factor is
    /// constant.
    std::optional<std::pair<ValueIndex, double>> splitConstantFactor(const Operation& operation) const {
        const ValueIndex x = argument(operation, "x"), y = argument(operation, "y");
        if (const auto factor = number(y)) return std::pair(x, *factor);
        if (const auto factor = number(x)) return std::pair(y, *factor);
        return std::nullopt;
    }

    /// Adds a constant to the function and returns its index.
    ValueIndex literal(ElementType element, Shape shape, std::shared_ptr<const ConstantData> data,
                       std::size_t bytes) {
        auto constant = std::make_shared<Constant>();
        constant->element = element;
        constant->shape = std::move(shape);
        constant->data = std::move(data);
        constant->byteCount = bytes;
        function_.values.push_back({"", {element, constant->shape, false}, std::move(constant)});
        producer_.push_back(noOperation);
        readers_.push_back(1);
        return function_.values.size() - 1;
    }
    template<typename T>
    ValueIndex literal(ElementType element, T value) {
        const auto kept = std::make_shared<T>(value);
        return literal(element, {},
                       std::make_shared<const ConstantData>(std::shared_ptr<const std::byte>(
                           kept, reinterpret_cast<const std::byte*>(kept.get()))),
                       sizeof(T));
    }
    ValueIndex literal(std::string text) {
        const ValueIndex value = literal(ElementType::string, {}, nullptr, 0);
        auto constant = std::make_shared<Constant>(*function_.values[value].constant);
        constant->texts = {std::move(text)};
        function_.values[value].constant = std::move(constant);
        return value;
    }

    /// Updates the numbers of readers when an operation stops reading its arguments. An argument may lose its
    /// last reader. The operation that computes it is then dropped, so it stops reading as well.
    void stopReading(const Operation& operation) {
        for (const ValueIndex read : valuesReadBy(operation)) {
            if (--readers_[read] > 0 || producer_[read] == noOperation) continue;
            const Operation& producer = operations_[producer_[read]];
            if (std::all_of(producer.results.begin(), producer.results.end(),
                            [&](ValueIndex result) { return readers_[result] == 0; }))
                stopReading(producer);
        }
    }
    void startReading(const Operation& operation) {
        for (const ValueIndex read : valuesReadBy(operation)) ++readers_[read];
    }
    void replace(Operation& operation, std::string type, std::vector<Operation::Argument> arguments) {
        // Leave a group alone if one of its operations lacks an argument: planning reports that.
        for (const auto& argument : arguments)
            if (std::ranges::count(argument.values, noValue) > 0) return;
        const Operation before = operation;
        operation.type = std::move(type);
        operation.arguments = std::move(arguments);
        startReading(operation);
        stopReading(before);
    }

    static bool broadcastsTo(const Shape& shape, const Shape& whole) {
        return shape.size() <= whole.size() &&
               std::equal(shape.rbegin(), shape.rend(), whole.rbegin(),
                          [](auto size, auto wanted) { return size == 1 || size == wanted; });
    }

    /// Fuses an attention. It begins with a product of query and key, which gives the scores. The scores may
    /// be multiplied by a constant, and a mask may be added. A softmax turns them into weights. Finally,
    /// `last` multiplies the weights by the values.
    void fuseAttention(Operation& last) {
        const ValueIndex x = argument(last, "x"), y = argument(last, "y");
        const bool transposesX = flag(last, "transpose_x"), transposesY = flag(last, "transpose_y");
        // `last` is either weights · value or, with a transposed result, value · weightsᵀ. The weights come
        // from the softmax.
        const bool isTransposed = transposesY && unsharedProducer(y, "softmax");
        if (!isTransposed && (transposesX || !unsharedProducer(x, "softmax"))) return;
        const Operation& softmax = *producer(isTransposed ? y : x, "softmax");
        const ValueIndex value = isTransposed ? x : y;
        ValueIndex scores = argument(softmax, "x");
        if (scores == noValue) return;
        const auto axis = number(argument(softmax, "axis"));
        // The softmax must be taken over the last dimension.
        if (axis && *axis != -1 && *axis + 1 != static_cast<double>(shapeOf(scores).size())) return;

        ValueIndex mask = noValue;
        double scale = 1;
        if (const Operation* const sum = unsharedProducer(scores, "add")) {
            const ValueIndex a = argument(*sum, "x"), b = argument(*sum, "y");
            if (a == noValue || b == noValue) return;
            const bool aIsScores = unsharedProducer(a, "matmul") || unsharedProducer(a, "mul");
            mask = aIsScores ? b : a;
            scores = aIsScores ? a : b;
        }
        if (const Operation* const product = unsharedProducer(scores, "mul")) {
            const auto parts = splitConstantFactor(*product);
            if (!parts) return;
            scores = parts->first;
            scale = parts->second;
        }
        const Operation* const first = unsharedProducer(scores, "matmul");
        if (!first || (mask != noValue && !broadcastsTo(shapeOf(mask), shapeOf(scores)))) return;
        const ValueIndex query = argument(*first, "x"), key = argument(*first, "y");
        if (query == noValue || key == noValue || shapeOf(query).size() < 2 || shapeOf(key).size() < 2 ||
            shapeOf(value).size() < 2)
            return;

        std::vector<Operation::Argument> arguments{{"query", {query}}, {"key", {key}}, {"value", {value}}};
        if (mask != noValue) arguments.push_back({"attn_mask", {mask}});
        const auto setting = [&](const char* name, bool isSet) {
            arguments.push_back({name, {literal(ElementType::boolean, std::uint8_t{isSet})}});
        };
        setting("query_is_transposed", flag(*first, "transpose_x"));
        setting("key_is_transposed", !flag(*first, "transpose_y"));
        setting("value_is_transposed", isTransposed ? !transposesX : transposesY);
        setting("result_is_transposed", isTransposed);
        arguments.push_back({"scale", {literal(ElementType::fp32, static_cast<float>(scale))}});
        // With a single query, the attention can also insert a decoder's newest key and value, see `Cache`.
        const bool isOneQuery = isTransposed && flag(*first, "transpose_x") && shapeOf(query).back() == 1;
        const Cache keys = isOneQuery ? cacheOf(key) : Cache{},
                    values = isOneQuery ? cacheOf(value) : Cache{};
        // Each `sum` computes a · b + c · d, which is cache · elsewhere + column · here.
        const bool newestTokenIsSeparate = keys.sum && values.sum &&
                                           argument(*keys.sum, "b") == argument(*values.sum, "b") &&
                                           argument(*keys.sum, "d") == argument(*values.sum, "d");
        if (newestTokenIsSeparate) {
            arguments.push_back({"elsewhere", {argument(*keys.sum, "b")}});
            arguments.push_back({"here", {argument(*keys.sum, "d")}});
            arguments.push_back({"newest_key", {argument(*keys.sum, "c")}});
            arguments.push_back({"newest_value", {argument(*values.sum, "c")}});
        }
        replace(last, fusedAttention, std::move(arguments));
        if (!newestTokenIsSeparate) return;
        // The caches are now reshaped without the new column, which the attention inserts.
        for (const Cache& cache : {keys, values}) {
            auto reshaped = cache.reshape->arguments;
            for (auto& each : reshaped)
                if (each.name == "x") each.values = {argument(*cache.sum, "a")};
            replace(*cache.reshape, "reshape", std::move(reshaped));
        }
    }

    /// The operations that update a cache. A text decoder caches the keys and values of all earlier tokens.
    /// For each new token, it inserts a column (cache · elsewhere + column · here) and reshapes the cache
    /// into one matrix per head. The attention can insert the column itself, so that the cache needn't be
    /// copied.
    struct Cache {
        Operation* reshape = nullptr;
        const Operation* sum = nullptr; ///< null if there is no such cache
    };
    Cache cacheOf(ValueIndex matrices) const {
        Operation* const reshape = unsharedProducer(matrices, "reshape");
        const Operation* const sum =
            reshape ? unsharedProducer(argument(*reshape, "x"), sumOfProducts) : nullptr;
        const Shape whole = sum ? shapeOf(argument(*sum, "a")) : Shape();
        if (whole.empty() || std::ranges::count(whole, ValueType::unknown) > 0) return {};
        // `elsewhere` and `here` must have one number for each column, and the new column one for each row.
        Shape row(whole.size(), 1), column = whole;
        row.back() = whole.back();
        column.back() = 1;
        const bool fits = shapeOf(argument(*sum, "b")) == row && shapeOf(argument(*sum, "c")) == column &&
                          shapeOf(argument(*sum, "d")) == row && shapeOf(matrices).back() == whole.back();
        return fits ? Cache{reshape, sum} : Cache{};
    }

    /// Fuses a layer norm that is written out as centered · rsqrt(mean(centered²) + epsilon), where centered
    /// is x - mean(x). A constant factor and a constant addend are included if they follow. `place` is the
    /// index of the `rsqrt` operation.
    void fuseLayerNorm(std::size_t place) {
        const Operation& root = operations_[place];
        const Operation* const variance = unsharedProducer(argument(root, "x"), "reduce_mean");
        if (!variance || !flag(*variance, "keep_dims")) return;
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
        if (!mean || argument(*mean, "x") != x || !flag(*mean, "keep_dims")) return;
        const auto axes = numbers(argument(*mean, "axes"));
        if (!axes || axes->size() != 1 || axes != numbers(argument(*variance, "axes"))) return;

        // Returns the only operation that reads a value. Returns null if there are others or it isn't of that
        // type.
        const auto next = [&](ValueIndex value, std::string_view type) -> Operation* {
            if (readers_[value] != 1) return nullptr;
            for (std::size_t i = place + 1; i < operations_.size(); ++i) {
                const auto reads = valuesReadBy(operations_[i]);
                if (std::find(reads.begin(), reads.end(), value) == reads.end()) continue;
                return operations_[i].type == type && operations_[i].results.size() == 1 ? &operations_[i]
                                                                                         : nullptr;
            }
            return nullptr;
        };
        // Returns the other operand of an operation that reads `value`.
        const auto other = [&](const Operation& operation, ValueIndex value) {
            const ValueIndex a = argument(operation, "x"), b = argument(operation, "y");
            return a == value ? b : a;
        };
        Operation* last = next(root.results[0], "mul");
        if (!last || other(*last, root.results[0]) != centered) return;

        const Shape shape = shapeOf(x);
        const auto rank = static_cast<std::int64_t>(shape.size());
        const auto axis = static_cast<std::int64_t>((*axes)[0]) + ((*axes)[0] < 0 ? rank : 0);
        if (axis < 0 || axis >= rank) return;
        // Returns a constant with one number for each element along the axis, reshaped to one dimension.
        const auto along = [&](ValueIndex value) {
            const Constant* const known = constant(value);
            if (!known || kindOf(known->element) != Kind::real) return noValue;
            Shape wanted(known->shape.size(), 1);
            const std::int64_t at = axis - (rank - static_cast<std::int64_t>(wanted.size()));
            if (at < 0 || at >= static_cast<std::int64_t>(wanted.size())) return noValue;
            wanted[static_cast<std::size_t>(at)] = shape[static_cast<std::size_t>(axis)];
            if (known->shape != wanted) return noValue;
            return literal(known->element, {shape[static_cast<std::size_t>(axis)]}, known->data,
                           known->byteCount);
        };
        std::vector<Operation::Argument> arguments{{"x", {x}}, {"axes", {argument(*mean, "axes")}}};
        if (const ValueIndex epsilon = argument(root, "epsilon"); epsilon != noValue)
            arguments.push_back({"epsilon", {epsilon}});
        else
            arguments.push_back({"epsilon", {literal(ElementType::fp32, 1e-12f)}});
        // A constant factor may follow, and then a constant addend.
        if (Operation* const scaling = next(last->results[0], "mul")) {
            if (const ValueIndex gamma = along(other(*scaling, last->results[0])); gamma != noValue) {
                arguments.push_back({"gamma", {gamma}});
                last = scaling;
            }
        }
        if (Operation* const shifting = next(last->results[0], "add")) {
            if (const ValueIndex beta = along(other(*shifting, last->results[0])); beta != noValue) {
                arguments.push_back({"beta", {beta}});
                last = shifting;
            }
        }
        replace(*last, "layer_norm", std::move(arguments));
    }

    /// Returns the convolution or linear layer that makes a value, if another operation can still be fused
    /// into it.
    Operation* product(ValueIndex value) const {
        for (const char* const type : {"conv", "linear", fusedFeedForward})
            if (Operation* const operation = unsharedProducer(value, type))
                return argument(*operation, "addend") == noValue ? operation : nullptr;
        return nullptr;
    }

    /// Whether a convolution is a plain matrix product with weights in 8 bits. It must have at least 64
    /// columns, which fill a tile of `IntegerFunctions`.
    bool isEightBitProduct(const Operation& conv) const {
        const Constant* const weight = constant(argument(conv, "weight"));
        Shape shape = shapeOf(argument(conv, "x"));
        if (!weight || !weight->eightBits || weight->eightBits->isSparse() || shape.size() < 3 ||
            std::ranges::count(shape, ValueType::unknown) > 0 || shape[0] != 1 ||
            weight->eightBits->depth() != shape[1])
            return false;
        const auto strides = numbers(argument(conv, "strides"));
        const auto columns = TensorType{Kind::real, shape}.count() / shape[1];
        shape[1] = weight->eightBits->rows();
        return columns >= 64 && strides && std::ranges::count(*strides, 1) == std::ssize(*strides) &&
               weight->shape[1] == weight->eightBits->depth() && shapeOf(conv.results[0]) == shape;
    }

    /// Fuses two convolutions that are 8-bit products, with an activation in between.
    void fuseFeedForward(Operation& last) {
        const Operation* const first = unsharedProducer(argument(last, "x"), "conv");
        if (!first || argument(*first, "activation") == noValue || argument(*first, "addend") != noValue ||
            !isEightBitProduct(*first) || !isEightBitProduct(last))
            return;
        std::vector<Operation::Argument> arguments{{"x", {argument(*first, "x")}}};
        for (const char* const name : {"weight", "bias", "activation"}) {
            if (const ValueIndex value = argument(*first, name); value != noValue)
                arguments.push_back({std::string("first_") + name, {value}});
            if (const ValueIndex value = argument(last, name); value != noValue)
                arguments.push_back({name, {value}});
        }
        replace(last, fusedFeedForward, std::move(arguments));
    }

    /// Fuses an activation, such as `gelu`, into the matrix product before it.
    void fuseActivation(Operation& last) {
        const Operation* const before = product(argument(last, "x"));
        if (!before || argument(*before, "activation") != noValue) return;
        if (const Constant* const mode = constant(argument(last, "mode"));
            mode && mode->texts != std::vector<std::string>{"EXACT"})
            return;
        auto arguments = before->arguments;
        arguments.push_back({"activation", {literal(last.type)}});
        replace(last, before->type, std::move(arguments));
    }

    /// Fuses an addition. If both operands are element-wise products, the result is a `sumOfProducts`. If one
    /// is a matrix product, the other becomes its argument "addend".
    void fuseSum(Operation& last) {
        const ValueIndex x = argument(last, "x"), y = argument(last, "y");
        if (x == noValue || y == noValue || x == y) return;
        const Operation *const first = unsharedProducer(x, "mul"), *const second = unsharedProducer(y, "mul");
        // Leave the scaled scores of an attention alone: they are fused with its softmax.
        const auto isScores = [&](const Operation* product) {
            return producer(argument(*product, "x"), "matmul") || producer(argument(*product, "y"), "matmul");
        };
        if (first && second && kindOf(function_.values[x].type.element) == Kind::real && !isScores(first) &&
            !isScores(second)) {
            replace(last, sumOfProducts,
                    {{"a", {argument(*first, "x")}},
                     {"b", {argument(*first, "y")}},
                     {"c", {argument(*second, "x")}},
                     {"d", {argument(*second, "y")}}});
            return;
        }
        if (shapeOf(x) != shapeOf(y)) return;
        const auto& shape = shapeOf(x);
        if (std::find(shape.begin(), shape.end(), ValueType::unknown) != shape.end()) return;
        const bool xIsProduct = product(x) != nullptr;
        const Operation* const before = xIsProduct ? product(x) : product(y);
        if (!before) return;
        auto arguments = before->arguments;
        arguments.push_back({"addend", {xIsProduct ? y : x}});
        replace(last, before->type, std::move(arguments));
    }

    Function& function_;
    std::vector<Operation>& operations_;
    std::vector<std::size_t> producer_; ///< the operation that makes each value
    std::vector<std::size_t> readers_;  ///< how many operations read each value, plus its uses as an output
};

} // namespace

void fuseOperations(Function& function) { Fusion(function).run(); }

} // namespace platform::network
