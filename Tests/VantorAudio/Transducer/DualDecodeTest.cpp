#include "VantorAudio/Transducer/DualDecode.h"

#include <gtest/gtest.h>

using vantor::DualDecodeProbe;

TEST(DualDecode, ChoosesTheBestPlan) {
    const auto reading = [](int count, float confidence) {
        return DualDecodeProbe::Statistics{count, float(count) * confidence};
    };
    const struct {
        DualDecodeProbe probe;
        char chosen;
    } cases[] = {
        {{}, 'A'},
        {{reading(40, 0.8f), reading(30, 0.85f), reading(40, 0.8f), 40}, 'B'},
        {{reading(40, 0.8f), reading(30, 0.8005f), reading(40, 0.8f), 40}, 'A'},
        {{reading(40, 0.8f), reading(40, 0.8f), reading(50, 0.78f), 32}, 'C'},
        {{reading(40, 0.8f), reading(40, 0.8f), reading(50, 0.76f), 32}, 'A'},
        {{reading(40, 0.8f), reading(40, 0.8f), reading(50, 0.8f), 29}, 'A'},
        // Exactly at a limit.
        {{reading(20, 0.75f), reading(20, 0.75f), reading(23, 0.75f), 15}, 'C'},
        {{reading(10, 0.75f), reading(6, 0.8f), reading(10, 0.75f), 10}, 'B'},
        {{reading(10, 0.75f), reading(9, 0.8f), reading(10, 0.75f), 10}, 'B'},
        {{reading(10, 0.75f), {}, {}, 0}, 'A'},
    };
    for (const auto& c : cases) EXPECT_EQ(c.probe.chosen(), c.chosen) << c.probe.description();
    EXPECT_EQ(DualDecodeProbe().description(),
              "[dual-decode probe] A=(n=0, conf=-inf) B=(n=0, conf=-inf) C=(n=0, conf=-inf) B/A=1.0 C/A=1.0 "
              "C-agree=1.0 -> A");
    EXPECT_EQ(DualDecodeProbe::countCommonTokens({{1, 10}, {2, 20}, {3, 30}}, {{1, 22}, {2, 33}, {4, 30}}, 2),
              1);
}
