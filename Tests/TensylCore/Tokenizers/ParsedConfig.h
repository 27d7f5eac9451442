#pragma once

#include "Platform/Json/Json.h"
#include "TensylCore/Tokenizers/Config.h"

namespace tensyl {

/// Returns a configuration as if this JSON had been read from a model's file.
inline Config parsed(std::string_view json) {
    return Config::convertToBinaryDistinctKeys(platform::Json::parse(json));
}

} // namespace tensyl
