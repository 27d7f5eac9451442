#pragma once

#include "Platform/Models/Float16.h"
#include "Platform/Models/Program/Program.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// A kernel computes one operation of a neural network, such as a matrix product.
///
/// The elements of its arguments and results take four bytes each. Floating-point numbers (fp16, fp32, fp64,
/// bf16) are stored as `float`, integers and booleans as `std::int32_t`; a boolean is 0 or 1. Elements are in
/// row-major order without gaps. `Kind::half` is the exception: its elements take two bytes, and only matrix
/// products, attentions and views receive them.
///
/// Each operation has a `Prepare` function in the kernel table. It checks the arguments, determines the types
/// of the results and returns a `Kernel`. It is usually called once for each set of input shapes. The
/// function `Kernel::run` then does nothing but compute, and should not allocate. Many threads call it at
/// once, each with its own memory. If all arguments are constant, it is called only once, right after
/// `Prepare`. (Operations that read or write the state, which a model keeps between predictions, have no
/// kernel.)
///
/// A value is called known if its elements can be read while an operation is prepared, like those of a
/// constant. If a `Prepare` asks its `Call` for elements that aren't known, such as a shape that the model
/// computes, the `Call` throws an exception that isn't a `std::exception`. Don't catch it: the operation is
/// then prepared again in every prediction, when everything is known.
namespace platform::network {

enum class Kind { real, integer, half };
constexpr Kind booleanKind = Kind::integer; ///< booleans are stored as integers

/// The four bytes of an element whose type doesn't matter, because it is only moved.
using AnyElement = std::int32_t;

struct TensorType {
    Kind kind = Kind::real;
    Shape shape;
    /// Returns the number of elements. Throws an `MLModelError` if it is impossibly large, or if a dimension
    /// is negative.
    std::int64_t count() const;
    std::int64_t elementBytes() const { return kind == Kind::half ? 2 : 4; }
    std::int64_t bytes() const { return count() * elementBytes(); }
    bool operator==(const TensorType&) const = default;
};

/// A tensor in memory. Copies share the elements.
struct Tensor {
    TensorType type;
    std::shared_ptr<void> memory;

    Tensor() = default;
    explicit Tensor(TensorType type); ///< allocates memory without initialising it
    float* reals() const { return static_cast<float*>(memory.get()); }
    std::int32_t* integers() const { return static_cast<std::int32_t*>(memory.get()); }
    AnyElement* elements() const { return static_cast<AnyElement*>(memory.get()); }
};

/// An argument whose elements a kernel reads while it runs, see `Run::in`.
struct Operand {
    std::size_t slot = 0; ///< index in `Run::inputs`
    TensorType type;
};

/// The memory that a running kernel works on.
struct Run {
    const void* const* inputs;
    void* const* results;
    void* scratchMemory; ///< aligned to 64 bytes

    template<typename T>
    const T* in(const Operand& operand) const {
        return static_cast<const T*>(inputs[operand.slot]);
    }
    template<typename T>
    T* out(std::size_t result = 0) const {
        return static_cast<T*>(results[result]);
    }
    template<typename T>
    T* scratch() const {
        return static_cast<T*>(scratchMemory);
    }
};

/// A prepared operation. `results` has only the types and shapes of its results. Their elements come from one
/// of four other members: `run`, `views`, `computedResults` or `pieces`.
struct Kernel {
    /// A result that is a part of an input, from element `offset` on. Nothing is copied. Reshaping and some
    /// splits work like this.
    struct View {
        Operand input;
        std::int64_t offset = 0;
    };

    std::vector<TensorType> results;
    std::function<void(const Run&)> run; ///< computes the elements of all results
    std::size_t scratchBytes = 0;        ///< the working memory that `run` needs
    /// Whether the first result may overwrite an input of the same type. This is possible if element i of the
    /// input isn't read after element i of the result is written, as in element-wise operations.
    bool mayOverwriteInput = false;

    std::vector<View> views; ///< one per result
    /// The results themselves, if `Prepare` could already compute them. It needn't set `results` then.
    std::vector<Tensor> computedResults;

    /// Computes `count` elements of the only result, from index `first` on, in single precision. Thread-safe.
    /// This is for compressed weights, which need never be unpacked as a whole.
    using ComputePiece = std::function<void(std::int64_t first, std::int64_t count, float* to)>;
    ComputePiece pieces;
};

/// A block, prepared for parameters of certain types. A block is a list of operations that belongs to another
/// operation, such as the body of a `while_loop` or a branch of a `cond`.
class PlannedBlock {
public:
    virtual ~PlannedBlock() = default;

    /// The type and shape of each result. Empty if these depend on what the block computes, so that only a
    /// run tells.
    std::optional<std::vector<TensorType>> results;
    std::size_t scratchBytes = 0;

    /// Runs the block any number of times, always in the same memory.
    class Runner {
    public:
        virtual ~Runner() = default;
        virtual void run() = 0;
        virtual Tensor result(std::size_t index) const = 0; ///< valid until the next run
    };
    /// Returns a runner that works in the memory `scratch`, which needs `scratchBytes`. The argument `run` is
    /// that of the operation that contains the block, because the block may use its inputs, too. `parameters`
    /// points to the elements of each parameter of the block.
    virtual std::unique_ptr<Runner> runner(const Run& run, void* scratch,
                                           const std::vector<void*>& parameters) const = 0;
};

/// An operation of a model and its arguments, as a `Prepare` function sees them. An argument that is missing
/// or of the wrong kind throws an `MLModelError`. If shapes don't fit, a `Prepare` should call `refuse`.
class Call {
public:
    virtual ~Call() = default;

    /// Returns the setting `MLModelConfiguration::minQuantizedMatrixWidth`.
    virtual std::int64_t minQuantizedMatrixWidth() const = 0;

    virtual const Operation& operation() const = 0;
    /// The type that the model declares for a result; dimensions may be `ValueType::unknown`.
    virtual ValueType declared(std::size_t result = 0) const = 0;

    virtual bool has(std::string_view argument) const = 0;
    /// Returns an argument whose elements the kernel reads when it runs.
    virtual Operand input(std::string_view argument) = 0;
    virtual std::vector<Operand> inputs(std::string_view argument) = 0; ///< for a tuple
    /// The type of an argument. Its elements needn't be known yet.
    virtual TensorType typeOf(std::string_view argument) const = 0;
    /// Returns whether the elements of an argument are known, so that `value` can return them. If not, the
    /// kernel should read them in its `run` where possible, for example the index at which a slice starts.
    /// Calling `value` instead would cause the operation to be prepared again in every prediction.
    virtual bool isKnown(std::string_view argument) const = 0;

    /// Returns the elements of an argument while the operation is being prepared. If they aren't known yet,
    /// the operation is prepared again in every prediction. So call this only if `isKnown`, or if the kernel
    /// can't do without the elements.
    virtual Tensor value(std::string_view argument) = 0;
    virtual std::vector<Tensor> values(std::string_view argument) = 0; ///< for a tuple
    /// An argument as it is stored, without any conversion; null if it isn't a constant.
    virtual std::shared_ptr<const Constant> constant(std::string_view argument) const = 0;

    /// Returns what `make` derives from an argument alone, such as packed weights. For the weights of a
    /// model, `make` isn't called again while its result is in use, however often the operation is prepared.
    /// `derivedName` distinguishes what different callers derive from the same weights.
    virtual std::shared_ptr<const void>
    derived(std::string_view argument, const std::string& derivedName,
            const std::function<std::shared_ptr<const void>(const Tensor&)>& make) = 0;

    /// Prepares a block of the operation, such as the body of a loop, for parameters of these types.
    /// `argument` is the name of the block. Values from outside the block that it uses become additional
    /// inputs of the kernel. If `resultsOverwriteParameters` is set, each run overwrites the parameters with
    /// the results, as a loop needs it.
    virtual std::shared_ptr<const PlannedBlock> block(const std::string& argument,
                                                      const std::vector<TensorType>& parameters,
                                                      bool resultsOverwriteParameters = false) = 0;
    /// Runs a block immediately and returns its results. All values that it uses must be known.
    virtual std::vector<Tensor> runBlock(const std::string& argument,
                                         const std::vector<Tensor>& parameters) = 0;

    /// These return weights as they are stored, so that a kernel can read them in place. They return null if
    /// the argument isn't stored in half precision or in 8 bits.
    std::shared_ptr<const Float16> halfPrecision(std::string_view argument) const;
    std::shared_ptr<const EightBitMatrix> eightBits(std::string_view argument) const;

    /// As `value` does, these return the elements of an argument, or `fallback` if the argument is missing.
    std::string text(std::string_view argument);
    std::int64_t integer(std::string_view argument);
    std::vector<std::int64_t> integers(std::string_view argument); ///< one element for a scalar
    float real(std::string_view argument);
    bool boolean(std::string_view argument);
    std::int64_t integer(std::string_view argument, std::int64_t fallback);
    std::vector<std::int64_t> integers(std::string_view argument, std::vector<std::int64_t> fallback);
    float real(std::string_view argument, float fallback);
    bool boolean(std::string_view argument, bool fallback);
    std::string text(std::string_view argument, std::string fallback);

    /// Returns the dimension that an argument selects. A negative argument counts from the end: -1 is the
    /// last dimension. Throws an `MLModelError` if a tensor with `rank` dimensions doesn't have it.
    std::size_t axis(std::size_t rank, std::string_view argument = "axis");

    /// Throws an `MLModelError` that names the operation. Its reason is `damaged`.
    [[noreturn]] void refuse(const std::string& why) const;
};

/// Returns a tensor of floating-point numbers. Calls `computePiece` on several threads to fill it.
Tensor assembled(const Shape& shape, const Kernel::ComputePiece& computePiece);

using Prepare = Kernel (*)(Call&);
using KernelTable = std::map<std::string, Prepare, std::less<>>;

/// The `Prepare` functions, by the names of their operations.
const KernelTable& kernels();

/// Each of these adds the operations of one source file to the table.
void addElementwise(KernelTable&);  // Elementwise.cpp: unary, binary, comparisons, logic, select, cast, clip
void addActivations(KernelTable&);  // Activations.cpp: with softmax
void addReductions(KernelTable&);   // Reductions.cpp: with cumsum, topk, argsort
void addDataMovement(KernelTable&); // DataMovement.cpp: shapes, transpose, pad, concat, split, ...
void addSlices(KernelTable&);       // Slices.cpp
void addIndexing(KernelTable&);     // Indexing.cpp: gather, scatter
void addNormalizations(KernelTable&); // Normalizations.cpp
void addPooling(KernelTable&);        // Pooling.cpp
void addRecurrent(KernelTable&);      // Recurrent.cpp: lstm, gru, rnn
void addCompressed(KernelTable&);     // Compressed.cpp: constexpr_..., quantize, dequantize
void addControlFlow(KernelTable&);    // ControlFlow.cpp: cond, while_loop
void addLinearAlgebra(KernelTable&);  // LinearAlgebra.cpp: linear, matmul, einsum
void addConvolutions(KernelTable&);   // Convolutions.cpp: conv, conv_transpose
void addAttention(KernelTable&);      // Attention.cpp: scaled_dot_product_attention
void addSumOfProducts(KernelTable&);  // SumOfProducts.cpp: a · b + c · d, which only fusion creates
void addFeedForward(KernelTable&);    // FeedForward.cpp
void addHalfPrecision(KernelTable&);  // HalfPrecision.cpp
void addResizing(KernelTable&);       // Resizing.cpp: resize, upsample
void addRandomNumbers(KernelTable&);  // RandomNumbers.cpp

} // namespace platform::network
