#pragma once

#include "Platform/Models/MLModel.h"

#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <string>
#include <utility>

/// A network that answers as the test wants, and is as strict about its inputs as the real one: names, sizes
/// (-1 for any) and types.
namespace scripted {

using Array = platform::MLMultiArray;
constexpr auto int32 = platform::MLMultiArrayDataType::int32;
constexpr auto float32 = platform::MLMultiArrayDataType::float32;
constexpr auto float16 = platform::MLMultiArrayDataType::float16;

struct Port {
    Array::Shape shape;
    platform::MLMultiArrayDataType type = float32;
};
using Ports = std::map<std::string, Port>;
using Given = std::map<std::string, Array>;
using Answer = std::map<std::string, platform::MLFeatureValue>;

inline platform::MLModelDescription description(const Ports& inputs, const Ports& outputs = {},
                                                const Ports& states = {}) {
    const auto described = [](const Ports& ports) {
        std::map<std::string, platform::MLFeatureDescription> features;
        for (const auto& [name, port] : ports)
            features[name].multiArrayConstraint = platform::MLMultiArrayConstraint{port.shape, port.type};
        return features;
    };
    return {.inputDescriptionsByName = described(inputs),
            .outputDescriptionsByName = described(outputs),
            .stateDescriptionsByName = described(states)};
}

inline platform::MLModel::Features features(Answer values) {
    return std::make_shared<platform::MLDictionaryFeatureProvider>(std::move(values));
}

inline platform::MLModel model(const Ports& inputs, const std::function<Answer(const Given&)>& answer,
                               const Ports& outputs = {}) {
    return {description(inputs, outputs),
            [=](const platform::MLFeatureProvider& input, const auto*, const auto&) {
                EXPECT_EQ(input.featureNames().size(), inputs.size());
                Given given;
                for (const auto& [name, port] : inputs) {
                    const auto array = input.multiArray(name);
                    if (!array) throw std::runtime_error("no input " + name);
                    Array::Shape shape = array->shape();
                    for (std::size_t i = 0; i < shape.size() && i < port.shape.size(); ++i)
                        if (port.shape[i] < 0) shape[i] = port.shape[i]; // any size fits
                    EXPECT_EQ(shape, port.shape) << name;
                    EXPECT_EQ(array->dataType(), port.type) << name;
                    given.emplace(name, *array);
                }
                return features(answer(given));
            }};
}

/// Returns scores of shape [1, frames, width], in which the given class wins each frame.
inline Array scores(const std::vector<int>& best, std::int64_t width) {
    const Array array({1, std::ssize(best), width}, float32);
    for (std::size_t i = 0; i < best.size(); ++i) array.data<float>()[std::int64_t(i) * width + best[i]] = 1;
    return array;
}

} // namespace scripted
