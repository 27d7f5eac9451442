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
        return {nullptr, rowStep, isTransposed, run.in<Float16>(operand) + first};
    return {run.in<float>(operand) + first, rowStep, isTransposed};
}

/// The weights of a product. Usually they are constant, and often in half precision or in 8 bits. They are
/// read as they are stored.
class Weights {
public:
    Weights(Call& call, std::string_view argument)
        : half_(call.halfPrecision(argument)),
          eightBits_(call.eightBits(argument)),
          type_(call.typeOf(argument)) {
        if (type_.kind == Kind::integer) call.refuse("its weights must be fractions");
        if (!half_ && !eightBits_) operand_ = call.input(argument);
    }

    bool areInEightBits() const { return eightBits_ != nullptr; }

    const Shape& shape() const { return type_.shape; }

    /// The elements from `first` on as a matrix.
    Matrix matrix(const Run& run, std::int64_t first, std::int64_t rowStep, bool isTransposed) const {
        if (eightBits_) return {nullptr, rowStep, isTransposed, nullptr, eightBits_.get(), first};
        if (half_) return {nullptr, rowStep, isTransposed, half_.get() + first};
        return matrixOf(run, operand_, first, rowStep, isTransposed);
    }

private:
    std::shared_ptr<const Float16> half_;
    std::shared_ptr<const EightBitMatrix> eightBits_;
    TensorType type_;
    Operand operand_;
};

} // namespace platform::network
