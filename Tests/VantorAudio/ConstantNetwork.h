#pragma once

#include "Platform/Models/MLMultiArray.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <map>
#include <string>
#include <vector>

/// A compiled network for tests of loading: it is as strict as any about what it is given, and always answers
/// the same.
struct ConstantNetwork {
    struct Port {
        std::string name;
        platform::MLMultiArray::Shape shape;
        bool isWhole = false; ///< 32-bit integers
        int value = 1;        ///< of each element that it gives
    };
    std::vector<Port> inputs, outputs;

    /// Its files, as a hub publishes them.
    std::map<std::string, std::string> contents(const std::string& folder) const {
        std::string parameters, body, results;
        const auto declare = [](const Port& port) {
            return fmt::format("tensor<{}, {}> {}", port.isWhole ? "int32" : "fp32", port.shape, port.name);
        };
        for (const Port& input : inputs) parameters += (parameters.empty() ? "" : ", ") + declare(input);
        for (const Port& output : outputs) {
            body += fmt::format("{} = fill(shape = tensor<int32, [{}]>({}), value = {}({}));\n",
                                declare(output), output.shape.size(), output.shape,
                                output.isWhole ? "int32" : "fp32", output.value);
            results += (results.empty() ? "" : ", ") + output.name;
        }
        return {{folder + "/coremldata.bin", "x"},
                {folder + "/model.mil", "program(1.3)\n{\nfunc main<ios17>(" + parameters + ") {\n" + body +
                                            "} -> (" + results + ");\n}\n"}};
    }
};
