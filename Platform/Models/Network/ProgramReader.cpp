#include "Platform/Models/Network/ProgramReader.h"

#include "Platform/Models/MLModelError.h"
#include "Platform/Models/Package/Package.h"
#include "Platform/Models/Program/WeightFiles.h"
#include "Platform/System/Files.h"

namespace platform::network {

using Reason = MLModelError::Reason;

Program readProgram(const Path& location) {
    if (const auto model = packagedModel(location)) {
        const CompiledTexts texts = compile(*model);
        return readProgram(texts.program, texts.metadata, model->parent_path());
    }
    const Path text = location / "model.mil";
    if (!files::exists(text)) {
        if (files::exists(location / "model.espresso.net"))
            throw MLModelError(Reason::unsupported, "\"" + location.string() +
                                                        "\" is a model in the older layer format, "
                                                        "which is not supported.");
        throw MLModelError(Reason::missing, "There is no model at \"" + location.string() + "\".");
    }
    try {
        const MemoryMap program(text);
        return readProgram(program.text(), files::readIfPresent(location / "metadata.json").value_or(""),
                           location);
    } catch (const FileError& error) {
        throwUnreadable(error);
    }
}

} // namespace platform::network
