#pragma once

#include "Platform/System/Error.h"
#include "Platform/System/Path.h"

#include <string>

namespace vantor {

/// A recogniser's models can't be downloaded or loaded.
class AsrModelsError : public platform::Error {
public:
    enum class Case { modelNotFound, downloadFailed, loadingFailed, modelCompilationFailed };

    static AsrModelsError modelNotFound(const std::string& name, const platform::Path& location);
    static AsrModelsError downloadFailed(const std::string& message);
    static AsrModelsError loadingFailed(const std::string& message);
    static AsrModelsError modelCompilationFailed(const std::string& message);

    Case kind;

private:
    AsrModelsError(Case kind, const std::string& text) : Error(text), kind(kind) {}
};

} // namespace vantor
