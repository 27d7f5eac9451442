#pragma once

#include "Tests/Support/PrivateSoundServer.h"

#include <gtest/gtest.h>
#include <ostream>

namespace test {

inline void PrintTo(PrivateSoundServer::Kind kind, std::ostream* out) {
    *out << (kind == PrivateSoundServer::Kind::pulseAudio ? "PulseAudio" : "PipeWire");
}

} // namespace test

/// Runs a suite on PulseAudio and on PipeWire. Its parameter is the kind of server.
#define ON_BOTH_SOUND_SERVERS(Suite)                                                                         \
    INSTANTIATE_TEST_SUITE_P(, Suite,                                                                        \
                             testing::Values(test::PrivateSoundServer::Kind::pulseAudio,                     \
                                             test::PrivateSoundServer::Kind::pipeWire),                      \
                             testing::PrintToStringParamName())
