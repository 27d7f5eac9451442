#pragma once

#include "Platform/Models/Kernels/Gemm.h"
#include "Platform/Models/Kernels/Kernels.h"

#include <memory>
#include <string_view>

namespace platform::network {

/// Returns the elements of an operand, from index `first` on, as a matrix in single or half precision.
inline Matrix matrixOf(const Run& run, const Operand& operand, std::int64_t first, std::int64_t rowStep,
                       bool isTransposed) {
    if (operand.type.kind == Kind::half)
        return {.rowStep = rowStep,
                .isTransposed = isTransposed,
                .halfPrecision = run.in<Float16>(operand) + first};
    return {.elements = run.in<float>(operand) + first, .rowStep = rowStep, .isTransposed = isTransposed};
}

/// The weights of a product. Usually they are constant, and often in half precision or in 8 bits. They are
/// read as they are stored.
class Weights {
public:
    Weights(Call& call, std::string_view argument)
        : halfPrecision_(call.halfPrecision(argument)),
          eightBits_(call.eightBits(argument)),
          type_(call.typeOf(argument)) {
        if (type_.kind == Kind::integer) call.refuse("its weights must be floating-point numbers");
        if (!halfPrecision_ && !eightBits_) operand_ = call.input(argument);
    }

    bool areInEightBits() const { return eightBits_ != nullptr; }

    const Shape& shape() const { return type_.shape; }

    /// Returns the elements from `first` on as a matrix.
    Matrix matrix(const Run& run, std::int64_t first, std::int64_t rowStep, bool isTransposed = false) const {
        if (!eightBits_ && !halfPrecision_) return matrixOf(run, operand_, first, rowStep, isTransposed);
        const Matrix all{.rowStep = rowStep,
                         .isTransposed = isTransposed,
                         .halfPrecision = halfPrecision_.get(),
                         .eightBits = eightBits_.get()};
        return all.shifted(first);
    }

private:
    // Constant weights set only one of these pointers, or none if they are in single precision.
    std::shared_ptr<const Float16> halfPrecision_;
    std::shared_ptr<const EightBitMatrix> eightBits_;
    TensorType type_;
    Operand operand_; ///< only set if both pointers are null
};

} // namespace platform::network
