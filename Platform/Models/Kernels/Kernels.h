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

/// How operations are computed.
///
/// Every element in memory takes four bytes, in row-major order without gaps: numbers with fractions (fp16,
/// fp32, fp64, bf16) are `float`, integers and booleans `std::int32_t` (a boolean is 0 or 1). So an operation
/// that only moves elements needn't know what they are. `Kind::half` is the exception: fractions in two
/// bytes, which `Weights` and attentions read and views pass on; no other operation is ever given them.
///
/// An operation has a `Prepare` function in the kernel table. It is called once for each set of input shapes,
/// checks what it is given, works out the type of the results and returns a `Kernel` whose `run` does nothing
/// but compute. `run` is called by many threads at once, each with memory of its own, and must not allocate.
/// An operation whose arguments are all constant is run once, at that time.
///
/// When something that a `Prepare` asks for (an axis, a shape, a whole tensor) is only known during a
/// prediction, the question itself puts it off (by an exception that isn't a `std::exception`; let it pass):
/// the operation is then prepared again in every prediction, when all is known.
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

/// Elements with their type; copies share them.
struct Tensor {
    TensorType type;
    std::shared_ptr<void> memory;

    Tensor() = default;
    explicit Tensor(TensorType type); ///< new memory, not cleared
    float* reals() const { return static_cast<float*>(memory.get()); }
    std::int32_t* integers() const { return static_cast<std::int32_t*>(memory.get()); }
};

/// An argument whose elements a kernel reads while it runs.
struct Operand {
    std::size_t slot = 0;
    TensorType type;
};

/// What a running kernel works on.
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

/// A prepared operation: `run`, or `views`, or `known`.
struct Kernel {
    /// Result i is the elements of an input from `offset` on, as they lie: nothing is copied (reshape, many a
    /// split).
    struct View {
        Operand input;
        std::int64_t offset = 0;
    };

    std::vector<TensorType> results;
    std::function<void(const Run&)> run;
    std::size_t scratchBytes = 0;
    /// Whether result 0 may lie where an input of the same type lies, because element i is written after it
    /// was last read. True of element-wise operations.
    bool mayOverwriteInput = false;

    std::vector<View> views;   ///< one a result
    std::vector<Tensor> known; ///< one a result, computed while preparing; `results` is then filled from them

    /// Instead of `known` for a single result of fractions: gives elements from `first` on, to any thread.
    /// Weights that come packed needn't ever be unpacked as a whole.
    using Pieces = std::function<void(std::int64_t first, std::int64_t count, float* to)>;
    Pieces pieces;
};

/// A block of `cond` or `while_loop`, planned like a function for parameters of certain types.
class PlannedBlock {
public:
    virtual ~PlannedBlock() = default;

    /// What it gives; nothing when only a run tells.
    std::optional<std::vector<TensorType>> results;
    std::size_t scratchBytes = 0;

    /// Runs the block any number of times, each time on the same memory.
    class Runner {
    public:
        virtual ~Runner() = default;
        virtual void run() = 0;
        virtual Tensor result(std::size_t index) const = 0; ///< until the next run
    };
    /// `run` is that of the operation, `parameters` are the elements that the block begins with.
    virtual std::unique_ptr<Runner> runner(const Run& run, void* scratch,
                                           const std::vector<void*>& parameters) const = 0;
};

/// One operation in the program, as a `Prepare` function sees it. Whatever is missing or of the wrong kind
/// throws `MLModelError`; so should a `Prepare` for shapes that don't fit, with `refuse`.
class Call {
public:
    virtual ~Call() = default;

    /// That of `MLModelConfiguration`.
    virtual std::int64_t eightBitWidth() const = 0;

    virtual const Operation& operation() const = 0;
    /// The types that the program declares for the results; dimensions may be `ValueType::unknown`.
    virtual ValueType declared(std::size_t result = 0) const = 0;

    virtual bool has(std::string_view argument) const = 0;
    /// Arguments that are read while running.
    virtual Operand input(std::string_view argument) = 0;
    virtual std::vector<Operand> inputs(std::string_view argument) = 0; ///< a tuple
    /// Type alone, without reading the elements.
    virtual TensorType typeOf(std::string_view argument) const = 0;
    /// Whether the questions below would be answered now. A kernel that can as well read an argument while
    /// running (where a slice begins, say) should do that when it isn't known, so that it need not be put
    /// off.
    virtual bool isKnown(std::string_view argument) const = 0;

    /// Arguments that are needed now.
    virtual Tensor value(std::string_view argument) = 0;
    virtual std::vector<Tensor> values(std::string_view argument) = 0; ///< a tuple
    /// A constant as it is stored, without any conversion; null for everything else.
    virtual std::shared_ptr<const Constant> constant(std::string_view argument) const = 0;

    /// What `make` works out from an argument alone, such as packed weights. The weights of a model are
    /// worked out once, however often the operation is prepared; `form` tells apart what different callers
    /// make of them.
    virtual std::shared_ptr<const void>
    derived(std::string_view argument, const std::string& form,
            const std::function<std::shared_ptr<const void>(const Tensor&)>& make) = 0;

    /// A block of the operation. What it reads from around joins the arguments that are read while running.
    /// With `replacesParameters` each run leaves its results where its parameters were, if they are of the
    /// same types.
    virtual std::shared_ptr<const PlannedBlock> block(const std::string& argument,
                                                      const std::vector<TensorType>& parameters,
                                                      bool replacesParameters = false) = 0;
    /// The results of a block for parameters that are known now.
    virtual std::vector<Tensor> runBlock(const std::string& argument,
                                         const std::vector<Tensor>& parameters) = 0;

    /// Weights in half precision or in 8 bits, so that a kernel can read them where they lie; null for
    /// everything else.
    std::shared_ptr<const Float16> halfPrecision(std::string_view argument) const;
    std::shared_ptr<const EightBitMatrix> eightBits(std::string_view argument) const;

    std::string text(std::string_view argument);
    std::int64_t integer(std::string_view argument);
    std::vector<std::int64_t> integers(std::string_view argument); ///< a single number gives one
    float real(std::string_view argument);
    bool boolean(std::string_view argument);
    std::int64_t integer(std::string_view argument, std::int64_t otherwise);
    std::vector<std::int64_t> integers(std::string_view argument, std::vector<std::int64_t> otherwise);
    float real(std::string_view argument, float otherwise);
    bool boolean(std::string_view argument, bool otherwise);
    std::string text(std::string_view argument, std::string otherwise);

    /// The argument "axis" (or another), counted from the front, checked against `rank`.
    std::size_t axis(std::size_t rank, std::string_view argument = "axis");

    /// Throws `MLModelError` (damaged) that names the operation.
    [[noreturn]] void refuse(const std::string& why) const;
};

/// All elements of a constant that is worked out in pieces.
Tensor assembled(const Shape& shape, const Kernel::Pieces& pieces);

using Prepare = Kernel (*)(Call&);
using KernelTable = std::map<std::string, Prepare, std::less<>>;

/// All operations of this runtime, by name.
const KernelTable& kernels();

/// The groups that make up the table, each in the source file of its name.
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
void addSumOfProducts(KernelTable&);  // SumOfProducts.cpp: what fusing makes of sums
void addFeedForward(KernelTable&);    // FeedForward.cpp
void addHalfPrecision(KernelTable&);  // HalfPrecision.cpp
void addResizing(KernelTable&);       // Resizing.cpp: planes of another size
void addRandomNumbers(KernelTable&);  // RandomNumbers.cpp

} // namespace platform::network
