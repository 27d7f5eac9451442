#include "Platform/Models/MLModelError.h"
#include "Platform/Models/Program/Metadata.h"
#include "Platform/Models/Program/Program.h"
#include "Platform/Models/Program/ProgramText.h"
#include "Platform/Models/Program/WeightFiles.h"
#include "Platform/System/Files.h"

namespace platform::network {

using Reason = MLModelError::Reason;

int bitsOf(ElementType type) {
    switch (type) {
        using enum ElementType;
    case fp64:
    case int64:
    case uint64:
        return 64;
    case fp32:
    case int32:
    case uint32:
        return 32;
    case fp16:
    case bf16:
    case int16:
    case uint16:
        return 16;
    case int8:
    case uint8:
    case boolean:
        return 8;
    case uint6:
        return 6;
    case int4:
    case uint4:
        return 4;
    case uint3:
        return 3;
    case uint2:
        return 2;
    case uint1:
        return 1;
    case string:
        return 0;
    }
    return 0;
}

Program readProgram(const std::filesystem::path& folder) {
    const Path text = folder / "model.mil";
    if (!files::exists(text)) {
        if (files::exists(folder / "model.espresso.net"))
            throw MLModelError(Reason::unsupported, "\"" + folder.string() +
                                                        "\" is a model of the older kind, a list of layers, "
                                                        "which this runtime doesn't read.");
        throw MLModelError(Reason::missing, "There is no compiled model at \"" + folder.string() + "\".");
    }
    try {
        const MemoryMap program(text);
        WeightFiles weights(folder);
        Program result;
        result.functions = parseProgram(program.text(), weights);
        result.descriptions =
            describe(result.functions, files::readIfPresent(folder / "metadata.json").value_or(""));
        return result;
    } catch (const FileError& error) {
        throw MLModelError(Reason::missing, error.what());
    }
}

} // namespace platform::network
