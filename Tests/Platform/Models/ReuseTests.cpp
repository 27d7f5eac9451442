#include "Platform/Models/Network/Reuse.h"

#include <gtest/gtest.h>

#include <set>

using namespace platform;

TEST(Reuse, FingerprintsDetectAnyChangeInALargeArray) {
    const MLMultiArray array({300001}, MLMultiArrayDataType::float32);
    const std::uint64_t zeros = network::fingerprint(array);
    std::set<std::uint64_t> all{zeros};
    for (const std::int64_t place : {0, 16383, 16384, 200000, 300000}) {
        array.set(place, 1);
        all.insert(network::fingerprint(array));
        array.set(place, 0);
    }
    EXPECT_EQ(all.size(), 6u);
    EXPECT_EQ(network::fingerprint(array), zeros);
}

TEST(Reuse, AnImmutableArrayIsReadOncePerHandle) {
    const MLMultiArray array({1000}, MLMultiArrayDataType::float16), window = array.asImmutable();
    const std::uint64_t first = network::fingerprint(window);
    EXPECT_EQ(network::fingerprint(array), first);
    array.set(999, 1); // the next window, in the same memory
    EXPECT_EQ(network::fingerprint(window), first);
    EXPECT_NE(network::fingerprint(array), first);
    EXPECT_NE(network::fingerprint(array.asImmutable()), first);
}
