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

/// The kernels that compute operations.
///
/// Elements take four bytes each and are stored in row-major order without gaps: floating-point numbers
/// (fp16, fp32, fp64, bf16) as `float`, integers and booleans as `std::int32_t` (a boolean is 0 or 1). An
/// operation that only moves elements therefore needn't know their type. `Kind::half` is the exception:
/// floating point in two bytes, which `Weights` and attentions read and views pass on. No other operation
/// ever receives it.
///
/// Each operation has a `Prepare` function in the kernel table. It is called once for each set of input
/// shapes, checks the arguments, determines the types of the results and returns a `Kernel` whose `run` does
/// nothing but compute. Many threads call `run` at once, each with its own memory; it should not allocate. If
/// all arguments are constant, the kernel is run only once, immediately.
///
/// If a `Prepare` asks its `Call` for something that is known only during a prediction (an axis, a shape, a
/// whole tensor), this throws an exception that isn't a `std::exception`. Don't catch it: the operation is
/// then prepared again in every prediction, when everything is known.
namespace platform::network {

enum class Kind { real, integer, half };

struct TensorType {
    Kind kind = Kind::real;
    Shape shape;
    std::int64_t count() const;
    std::int64_t elementBytes() const { return kind == Kind::half ? 2 : 4; }
    std::int64_t bytes() const { return count() * elementBytes(); }
    bool operator==(const TensorType&) const = default;
};

/// Elements and their type. Copies share the elements.
struct Tensor {
    TensorType type;
    std::shared_ptr<void> memory;

    Tensor() = default;
    explicit Tensor(TensorType type); ///< allocates memory, not initialised
    float* reals() const { return static_cast<float*>(memory.get()); }
    std::int32_t* integers() const { return static_cast<std::int32_t*>(memory.get()); }
};

/// An argument whose elements a kernel reads while it runs.
struct Operand {
    std::size_t slot = 0;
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

/// A prepared operation. Either `run`, `views`, `known` or `pieces` is set.
struct Kernel {
    /// A result that is part of an input's memory, from element `offset` on, so that nothing is copied
    /// (reshape, some splits).
    struct View {
        Operand input;
        std::int64_t offset = 0;
    };

    std::vector<TensorType> results;
    std::function<void(const Run&)> run;
    std::size_t scratchBytes = 0;
    /// Whether result 0 may overwrite an input of the same type, because element i of the input isn't read
    /// after element i of the result is written. True for element-wise operations.
    bool mayOverwriteInput = false;

    std::vector<View> views;   ///< one per result
    std::vector<Tensor> known; ///< one per result, computed while preparing; `results` is then set from them

    /// Replaces `known` for a single floating-point result: computes the elements from `first` on.
    /// Thread-safe. With it, compressed weights need never be unpacked as a whole.
    using Pieces = std::function<void(std::int64_t first, std::int64_t count, float* to)>;
    Pieces pieces;
};

/// A block of `cond` or `while_loop`, planned like a function for parameters of certain types.
class PlannedBlock {
public:
    virtual ~PlannedBlock() = default;

    /// The types of the results; empty if they are known only after a run.
    std::optional<std::vector<TensorType>> results;
    std::size_t scratchBytes = 0;

    /// Runs the block any number of times, always in the same memory.
    class Runner {
    public:
        virtual ~Runner() = default;
        virtual void run() = 0;
        virtual Tensor result(std::size_t index) const = 0; ///< valid until the next run
    };
    /// `run` is that of the operation. `parameters` are the elements of the block's own parameters.
    virtual std::unique_ptr<Runner> runner(const Run& run, void* scratch,
                                           const std::vector<void*>& parameters) const = 0;
};

/// An operation of the program, as a `Prepare` function sees it. Arguments that are missing or of the wrong
/// kind throw `MLModelError`. If shapes don't fit, a `Prepare` should call `refuse`.
class Call {
public:
    virtual ~Call() = default;

    /// That of `MLModelConfiguration`.
    virtual std::int64_t minEightBitWidth() const = 0;

    virtual const Operation& operation() const = 0;
    /// The types that the program declares for the results; dimensions may be `ValueType::unknown`.
    virtual ValueType declared(std::size_t result = 0) const = 0;

    virtual bool has(std::string_view argument) const = 0;
    /// Arguments whose elements `run` reads.
    virtual Operand input(std::string_view argument) = 0;
    virtual std::vector<Operand> inputs(std::string_view argument) = 0; ///< a tuple
    /// The type alone, without reading the elements.
    virtual TensorType typeOf(std::string_view argument) const = 0;
    /// Whether the functions below can return the argument now. If not, a kernel that can just as well read
    /// it while running (such as the start of a slice) should do so, and needn't be prepared again in every
    /// prediction.
    virtual bool isKnown(std::string_view argument) const = 0;

    /// Arguments whose elements are needed now.
    virtual Tensor value(std::string_view argument) = 0;
    virtual std::vector<Tensor> values(std::string_view argument) = 0; ///< a tuple
    /// A constant as it is stored, without any conversion; null if the argument isn't one.
    virtual std::shared_ptr<const Constant> constant(std::string_view argument) const = 0;

    /// Returns what `make` derives from an argument alone, such as packed weights. For the weights of a
    /// model, this happens only once, however often the operation is prepared. `form` distinguishes what
    /// different callers derive from them.
    virtual std::shared_ptr<const void>
    derived(std::string_view argument, const std::string& form,
            const std::function<std::shared_ptr<const void>(const Tensor&)>& make) = 0;

    /// Plans a block of the operation. The values that it uses from outside are added to the arguments that
    /// `run` reads. With `replacesParameters`, each run overwrites the parameters with the results, if they
    /// have the same types.
    virtual std::shared_ptr<const PlannedBlock> block(const std::string& argument,
                                                      const std::vector<TensorType>& parameters,
                                                      bool replacesParameters = false) = 0;
    /// Runs a block with parameters that are known now, and returns its results.
    virtual std::vector<Tensor> runBlock(const std::string& argument,
                                         const std::vector<Tensor>& parameters) = 0;

    /// Weights in half precision or in 8 bits, which a kernel can read in place; null for everything else.
    std::shared_ptr<const Float16> halfPrecision(std::string_view argument) const;
    std::shared_ptr<const EightBitMatrix> eightBits(std::string_view argument) const;

    std::string text(std::string_view argument);
    std::int64_t integer(std::string_view argument);
    std::vector<std::int64_t> integers(std::string_view argument); ///< one element for a scalar
    float real(std::string_view argument);
    bool boolean(std::string_view argument);
    std::int64_t integer(std::string_view argument, std::int64_t otherwise);
    std::vector<std::int64_t> integers(std::string_view argument, std::vector<std::int64_t> otherwise);
    float real(std::string_view argument, float otherwise);
    bool boolean(std::string_view argument, bool otherwise);
    std::string text(std::string_view argument, std::string otherwise);

    /// The argument "axis" (or another) as a non-negative index, checked against `rank`.
    std::size_t axis(std::size_t rank, std::string_view argument = "axis");

    /// Throws an `MLModelError` (damaged) that names the operation.
    [[noreturn]] void refuse(const std::string& why) const;
};

/// Computes all elements of a constant from its pieces.
Tensor assembled(const Shape& shape, const Kernel::Pieces& pieces);

using Prepare = Kernel (*)(Call&);
using KernelTable = std::map<std::string, Prepare, std::less<>>;

/// All operations of this runtime, by name.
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
