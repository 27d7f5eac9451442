#include "Platform/Models/Program/Program.h"

#include "Platform/Models/Program/Metadata.h"
#include "Platform/Models/Program/ProgramText.h"
#include "Platform/Models/Program/WeightFiles.h"

namespace platform::network {

ValueIndex Function::addConstant(Constant constant) {
    Value value;
    value.type = {constant.element, constant.shape};
    value.constant = std::make_shared<const Constant>(std::move(constant));
    values.push_back(std::move(value));
    return values.size() - 1;
}

Program readProgram(std::string_view text, std::string_view metadata, const std::filesystem::path& folder) {
    WeightFiles weights(folder);
    Program program;
    program.functions = parseProgram(text, weights);
    addMetadata(program, metadata);
    return program;
}

} // namespace platform::network
