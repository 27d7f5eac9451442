#pragma once

#include "Platform/Models/MLMultiArray.h"

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <variant>

namespace platform {

enum class MLFeatureType { multiArray, int64, string };

/// The value of one input or output of a model, nearly always an array.
class MLFeatureValue {
public:
    MLFeatureValue(MLMultiArray array) : value_(std::move(array)) {}
    explicit MLFeatureValue(std::int64_t number) : value_(number) {}
    explicit MLFeatureValue(std::string text) : value_(std::move(text)) {}

    MLFeatureType type() const { return static_cast<MLFeatureType>(value_.index()); }
    /// These return null if the value is of another type.
    const MLMultiArray* multiArrayValue() const { return std::get_if<MLMultiArray>(&value_); }
    const std::int64_t* int64Value() const { return std::get_if<std::int64_t>(&value_); }
    const std::string* stringValue() const { return std::get_if<std::string>(&value_); }

private:
    std::variant<MLMultiArray, std::int64_t, std::string> value_; ///< in the order of `MLFeatureType`
};

/// The inputs or outputs of a prediction, by name. Predictions ask only for names that their model declares.
class MLFeatureProvider {
public:
    virtual ~MLFeatureProvider() = default;
    virtual std::set<std::string> featureNames() const = 0;
    /// Empty if there is no value of that name.
    virtual std::optional<MLFeatureValue> featureValue(const std::string& name) const = 0;

    /// Returns the array of that name; empty if the name is absent or its value isn't an array.
    std::optional<MLMultiArray> multiArray(const std::string& name) const;
};

class MLDictionaryFeatureProvider : public MLFeatureProvider {
public:
    MLDictionaryFeatureProvider() = default;
    explicit MLDictionaryFeatureProvider(std::map<std::string, MLFeatureValue> features)
        : features_(std::move(features)) {}

    std::set<std::string> featureNames() const override;
    std::optional<MLFeatureValue> featureValue(const std::string& name) const override;

private:
    std::map<std::string, MLFeatureValue> features_;
};

} // namespace platform
