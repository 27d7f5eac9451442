#include "Auralex/Models/ModelVariant.h"

namespace auralex {

std::string_view description(ModelVariant variant) {
    constexpr std::string_view texts[] = {"tiny",   "tiny.en",   "base",  "base.en",  "small",   "small.en",
                                          "medium", "medium.en", "large", "large-v2", "large-v3"};
    return texts[static_cast<int>(variant)];
}

bool isMultilingual(ModelVariant variant) { return !description(variant).ends_with(".en"); }

} // namespace auralex
