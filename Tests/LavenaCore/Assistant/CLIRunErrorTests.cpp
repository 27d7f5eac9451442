#include "LavenaCore/Assistant/CLIRunError.h"

#include <gtest/gtest.h>

using namespace lavena;

namespace {

TEST(CLIRunErrorTests, ExtractsTheReasonFromTheOutput) {
    const std::pair<const char*, const char*> cases[] = {
        {"error: unexpected argument '--x' found\n\n  tip: a similar argument exists: '--y'\n\n"
         "Usage: tool [PROMPT]\n\nFor more information, try '--help'.",
         "error: unexpected argument '--x' found"},
        {"Error: Not logged in. Run `tool login`.\n\nStack backtrace:\n   0: <unknown>\n   1: <unknown>\n"
         "   2: <unknown>",
         "Error: Not logged in. Run `tool login`."},
        // The reason has at most three lines.
        {"Error loading config.toml:\n/home/a/config.toml:1:5: extra `=`\n  |\n1 | x = = 3\n  |     ^",
         "Error loading config.toml:\n/home/a/config.toml:1:5: extra `=`\n  |"},
        {"node:internal/loader:9\n  throw err;\n  ^\n\nTypeError: x is no function\n    at f "
         "(/a/error.js:1)\n\n"
         "Node.js v20",
         "TypeError: x is no function\n    at f (/a/error.js:1)"},
        {"Unknown argument: x\nUsage: tool [options]\n\nOptions:\n  -a  one\n  -b  two\n  -c  three",
         "Unknown argument: x"},
        {"a\n\nb\nc\n\nd", "b\nc\nd"}, // no line names an error, so the last three count
        {"Usage: tool", "Usage: tool"},
        {"", ""},
    };
    for (const auto& [message, reason] : cases) {
        EXPECT_EQ(CLIRunError::failed(1, message).reason(), reason);
    }
}

} // namespace
