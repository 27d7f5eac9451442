#include "Platform/Models/Program/Program.h"

#include "Platform/Models/Program/Metadata.h"
#include "Platform/Models/Program/ProgramText.h"
#include "Platform/Models/Program/WeightFiles.h"

namespace platform::network {

Program readProgram(std::string_view text, std::string_view metadata, const std::filesystem::path& folder) {
    WeightFiles weights(folder);
    Program program;
    program.functions = parseProgram(text, weights);
    describe(program, metadata);
    return program;
}

} // namespace platform::network
