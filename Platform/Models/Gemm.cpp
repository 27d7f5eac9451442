#include "Platform/Models/Gemm.h"

#include <algorithm>
#include <dnnl.hpp>

namespace platform::network {

void multiply(std::int64_t rows, std::int64_t columns, std::int64_t depth, const Matrix& a, const Matrix& b,
              float* result, std::int64_t resultStep, bool adds) {
    if (rows == 0 || columns == 0) return;
    if (depth == 0) {
        if (!adds)
            for (std::int64_t row = 0; row < rows; ++row)
                std::fill_n(result + row * resultStep, columns, 0.0f);
        return;
    }
    dnnl_sgemm(a.isTransposed ? 'T' : 'N', b.isTransposed ? 'T' : 'N', rows, columns, depth, 1.0f, a.elements,
               a.rowStep, b.elements, b.rowStep, adds ? 1.0f : 0.0f, result, resultStep);
}

} // namespace platform::network
