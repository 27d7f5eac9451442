#include "Platform/Models/ComputeUnits.h"

namespace platform {

std::string_view nameOf(MLComputeUnits units) {
    switch (units) {
    case MLComputeUnits::cpuOnly:
        return "cpuOnly";
    case MLComputeUnits::cpuAndGPU:
        return "cpuAndGPU";
    case MLComputeUnits::all:
        return "all";
    case MLComputeUnits::cpuAndNeuralEngine:
        return "cpuAndNeuralEngine";
    }
    return "unknown";
}

} // namespace platform
