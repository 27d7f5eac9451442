#pragma once

#include <array>
#include <string_view>

namespace auralex {

/// The sizes of Whisper models. Those with "En" only know English.
enum class ModelVariant {
    tiny,
    tinyEn,
    base,
    baseEn,
    small,
    smallEn,
    medium,
    mediumEn,
    large,
    largev2,
    largev3
};

inline constexpr std::array allModelVariants = {
    ModelVariant::tiny,  ModelVariant::tinyEn,  ModelVariant::base,   ModelVariant::baseEn,
    ModelVariant::small, ModelVariant::smallEn, ModelVariant::medium, ModelVariant::mediumEn,
    ModelVariant::large, ModelVariant::largev2, ModelVariant::largev3};

std::string_view description(ModelVariant variant); ///< such as "tiny.en"
bool isMultilingual(ModelVariant variant);

} // namespace auralex
