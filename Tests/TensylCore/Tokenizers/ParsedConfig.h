#pragma once

#include "Platform/Json/Json.h"
#include "TensylCore/Tokenizers/Config.h"

namespace tensyl {

/// A configuration as it comes out of a model's file.
inline Config parsed(std::string_view json) {
    return Config::convertToBinaryDistinctKeys(platform::Json::parse(json));
}

} // namespace tensyl
