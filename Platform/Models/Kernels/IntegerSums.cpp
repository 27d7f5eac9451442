#include "Platform/Models/Kernels/IntegerSums.h"

#include "Platform/Models/Kernels/Parallel.h"

#include <cmath>
#include <dnnl.h>

namespace platform::network {

#define HAS_SUMS_OF_PRODUCTS 1
#pragma GCC push_options
#pragma GCC target("avx512f,avx512bw,avx512vnni")
#define VECTOR_BYTES 64
#define VECTORS_AT_ONCE 4
#define ENCODING ""
namespace wide {
#include "Platform/Models/Kernels/IntegerSumsBody.h"
}
#undef VECTOR_BYTES
#undef VECTORS_AT_ONCE
#undef ENCODING
#pragma GCC pop_options

#pragma GCC push_options
#pragma GCC target("avx2")
#define VECTOR_BYTES 32
#define VECTORS_AT_ONCE 2
#define ENCODING "%{vex%} "
namespace narrow {
#include "Platform/Models/Kernels/IntegerSumsBody.h"
}
#undef HAS_SUMS_OF_PRODUCTS
#define HAS_SUMS_OF_PRODUCTS 0
namespace older {
#include "Platform/Models/Kernels/IntegerSumsBody.h"
}
#pragma GCC pop_options

namespace {

const IntegerFunctions* findFunctions() {
    // What the processor has and the system allows, limited by ONEDNN_MAX_CPU_ISA.
    const auto has = [available = dnnl_get_effective_cpu_isa()](dnnl_cpu_isa_t wanted) {
        return (available & wanted) == wanted;
    };
    if (has(dnnl_cpu_isa_avx512_core_vnni)) return &wide::functions;
    if (has(dnnl_cpu_isa_avx2_vnni)) return &narrow::functions;
    if (has(dnnl_cpu_isa_avx2)) return &older::functions;
    return nullptr;
}

bool areFunctionsEnabled = true;

} // namespace

LAVENA_VECTORIZED float greatestMagnitude(const float* x, std::int64_t count) {
    float greatest = 0;
#pragma omp simd reduction(max : greatest)
    for (std::int64_t i = 0; i < count; ++i) {
        const float size = std::fabs(x[i]);
        greatest = greatest < size ? size : greatest;
    }
    return greatest;
}

LAVENA_VECTORIZED float sumOf(const float* x, std::int64_t count) {
    float sum = 0;
#pragma omp simd reduction(+ : sum)
    for (std::int64_t i = 0; i < count; ++i) sum += x[i];
    return sum;
}

const IntegerFunctions* integerFunctions() {
    static const IntegerFunctions* const found = findFunctions();
    return areFunctionsEnabled ? found : nullptr;
}

void enableIntegerFunctions(bool areEnabled) { areFunctionsEnabled = areEnabled; }

} // namespace platform::network
