#include "Platform/Models/Kernels/HalfPrecision.h"

#include "Platform/Models/Kernels/Elementwise.h"

namespace platform::network {

void addHalfPrecision(KernelTable& table) {
    table[halfPrecisionCast] = [](Call& call) {
        const Operand x = realInput(call, "x");
        Kernel kernel;
        kernel.results = {{Kind::half, x.type.shape}};
        kernel.run = [=](const Run& run) {
            parallelFor(x.type.count(), Cost{1}, [&](std::int64_t first, std::int64_t last) {
                convert(run.in<float>(x) + first, run.out<Float16>() + first,
                        static_cast<std::size_t>(last - first));
            });
        };
        return kernel;
    };
}

} // namespace platform::network
