#include "Platform/Models/MLFeatureProvider.h"

namespace platform {

std::optional<MLMultiArray> MLFeatureProvider::multiArray(const std::string& name) const {
    const auto value = featureValue(name);
    const MLMultiArray* array = value ? value->multiArrayValue() : nullptr;
    return array ? std::optional(*array) : std::nullopt;
}

std::set<std::string> MLDictionaryFeatureProvider::featureNames() const {
    std::set<std::string> names;
    for (const auto& [name, value] : features_) names.insert(name);
    return names;
}

std::optional<MLFeatureValue> MLDictionaryFeatureProvider::featureValue(const std::string& name) const {
    const auto found = features_.find(name);
    return found == features_.end() ? std::nullopt : std::optional(found->second);
}

} // namespace platform
