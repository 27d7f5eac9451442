#pragma once

#include "Platform/Models/MLMultiArray.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <map>
#include <string>
#include <vector>

/// A compiled network for tests of loading. It is as strict about its inputs as any other, and always returns
/// the same values.
struct ConstantNetwork {
    struct Port {
        std::string name;
        platform::MLMultiArray::Shape shape;
        bool isInteger = false;        ///< 32-bit integers
        std::vector<int> values = {1}; ///< returned: one per element, or one for all
    };
    std::vector<Port> inputs, outputs;

    /// Returns its files, as published on a hub.
    std::map<std::string, std::string> contents(const std::string& folder) const {
        std::string parameters, body, results;
        const auto declare = [](const Port& port) {
            return fmt::format("tensor<{}, {}> {}", port.isInteger ? "int32" : "fp32", port.shape, port.name);
        };
        for (const Port& input : inputs) parameters += (parameters.empty() ? "" : ", ") + declare(input);
        for (const Port& output : outputs) {
            const std::string shape =
                                  fmt::format("tensor<int32, [{}]>({})", output.shape.size(), output.shape),
                              type = output.isInteger ? "int32" : "fp32";
            body += declare(output);
            body += output.values.size() == 1
                        ? fmt::format(" = fill(shape = {}, value = {}({}));\n", shape, type, output.values[0])
                        : fmt::format(" = reshape(shape = {}, x = tensor<{}, [{}]>({}));\n", shape, type,
                                      output.values.size(), output.values);
            results += (results.empty() ? "" : ", ") + output.name;
        }
        return {{folder + "/coremldata.bin", "x"},
                {folder + "/model.mil", "program(1.3)\n{\nfunc main<ios17>(" + parameters + ") {\n" + body +
                                            "} -> (" + results + ");\n}\n"}};
    }
};
