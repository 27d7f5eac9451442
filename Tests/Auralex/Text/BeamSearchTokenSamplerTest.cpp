#include "Auralex/Text/BeamSearchTokenSampler.h"

#include "Auralex/Models/WhisperError.h"

#include <gtest/gtest.h>

#include <limits>
#include <utility>

using namespace auralex;

TEST(BeamSearchTokenSamplerTest, RejectsInvalidParameters) {
    EXPECT_EQ(BeamSearchTokenSampler(5, 1, 1.5f).maxCandidates, 7);
    constexpr float infinity = std::numeric_limits<float>::infinity();
    const std::pair<int, float> wrong[] = {{0, 1}, {1, 0.9f}, {-2, 1}, {0, infinity}};
    for (const auto& [beamSize, patience] : wrong)
        EXPECT_THROW(BeamSearchTokenSampler(beamSize, 1, patience), WhisperError) << beamSize;
}
