#include "Platform/Models/Network/Reuse.h"

#include <gtest/gtest.h>

#include <set>

using namespace platform;

TEST(Reuse, FingerprintsDetectAnyChangeInALargeArray) {
    constexpr std::int64_t count = 300001, chunk = 16384; // elements that are hashed together
    const MLMultiArray array({count}, MLMultiArrayDataType::float32);
    const std::uint64_t ofZeros = network::fingerprint(array);
    std::set<std::uint64_t> fingerprints{ofZeros};
    for (const std::int64_t place : {std::int64_t{0}, chunk - 1, chunk, count / 2, count - 1}) {
        array.set(place, 1);
        fingerprints.insert(network::fingerprint(array));
        array.set(place, 0);
    }
    EXPECT_EQ(fingerprints.size(), 1u + 5u) << "all differ";
    EXPECT_EQ(network::fingerprint(array), ofZeros);
}

TEST(Reuse, TheFingerprintOfAnImmutableArrayIsComputedOnce) {
    const MLMultiArray array({1000}, MLMultiArrayDataType::float16), immutable = array.asImmutable();
    const std::uint64_t before = network::fingerprint(immutable);
    EXPECT_EQ(network::fingerprint(array), before);
    array.set(999, 1); // breaks the promise, to show that `immutable` isn't read again
    EXPECT_EQ(network::fingerprint(immutable), before);
    EXPECT_NE(network::fingerprint(array), before);
    EXPECT_NE(network::fingerprint(array.asImmutable()), before);
}
