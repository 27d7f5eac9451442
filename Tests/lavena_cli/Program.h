#pragma once

#include "Tests/Support/InstalledProgram.h"

namespace test {

const std::string speech = resources() / "speech-mini" / "speech";
const std::string meetings = resources() / "voices-mini" / "meetings";

/// lavena-cli, which prints Polish texts.
class Program : public InstalledProgram {
public:
    Program() : InstalledProgram(LAVENA_CLI) {}
};

} // namespace test
