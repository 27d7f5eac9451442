#pragma once

#include <string_view>

/// A group of measurements, run by `lavena-benchmarks NAME`. Define one at file scope:
///
///     const BenchmarkGroup group("models", [] { report("encoder.base.share", 0.63); });
///
/// Other programs disturb measurements and machines differ, so report ratios of two things from one run.
class BenchmarkGroup {
public:
    BenchmarkGroup(std::string_view name, void (*run)());
};

/// Prints a result as a line with its name and value.
void report(std::string_view name, double value);
