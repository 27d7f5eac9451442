#pragma once

#include <string_view>

/// A group of measurements, run by `lavena-benchmarks NAME`. Define one at file scope:
///
///     const BenchmarkGroup group("models", [] { report("encoder.base.share", 0.63); });
///
/// A machine is never alone and no two are alike, so report ratios of two things measured in the same run.
class BenchmarkGroup {
public:
    BenchmarkGroup(std::string_view name, void (*run)());
};

/// Prints one line: name and value.
void report(std::string_view name, double value);
