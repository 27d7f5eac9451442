#include "Auralex/Text/BeamSearchTokenSampler.h"

#include "Auralex/Models/WhisperError.h"

#include <gtest/gtest.h>

#include <limits>
#include <utility>

using namespace auralex;

TEST(BeamSearchTokenSamplerTest, RejectsInvalidParameters) {
    constexpr int endToken = 1;
    EXPECT_EQ(BeamSearchTokenSampler(5, endToken, 1.5f).maxCandidates, 7) << "5 * 1.5, rounded down";
    constexpr float infinity = std::numeric_limits<float>::infinity();
    // Rounded down, each of these products is less than one candidate, or not a number.
    const std::pair<int, float> wrong[] = {{0, 1}, {1, 0.9f}, {-2, 1}, {0, infinity}};
    for (const auto& [beamSize, patience] : wrong)
        EXPECT_THROW(BeamSearchTokenSampler(beamSize, endToken, patience), WhisperError) << beamSize;
}
