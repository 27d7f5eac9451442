#include "Platform/Models/Network/LoadedFolder.h"
#include "Tests/Platform/Models/ModelFolder.h"

#include <gtest/gtest.h>

using namespace platform::network;

TEST(LoadedFolder, FunctionsShareWeightsThatTheyUnpackTheSameWay) {
    const auto function = [](const std::string& name, const std::string& table) {
        return "func " + name + R"(<ios18>(tensor<fp32, [3]> x) {
            tensor<fp32, [3]> w = constexpr_lut_to_dense(indices = tensor<uint1, [3]>([0, 1, 1]), lut = tensor<fp32, [1, 2, 1]>()" +
               table + R"())[name = string("w")];
            tensor<fp32, [3]> y = mul(x = x, y = w);
        } -> (y);
)";
    };
    const ModelFolder files(function("one", "[5, 6]") + function("same", "[5, 6]") +
                            function("other", "[5, 7]"));
    LoadedFolder folder(files.path());
    const auto weights = [&](const std::string& name) {
        for (const Value& value : folder.function(name).values)
            if (value.name == "w") return value.constant;
        return std::shared_ptr<const Constant>();
    };
    ASSERT_TRUE(weights("one"));
    EXPECT_EQ(weights("one"), weights("same"));
    EXPECT_NE(weights("one"), weights("other"));
}

TEST(LoadedFolder, KeepsOnlyTheFinalResultOfUnpackingInSteps) {
    const std::string all = "[1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1]";
    const auto function = [&](const std::string& name) {
        return "func " + name + R"(<ios18>(tensor<fp32, [20]> x) {
            tensor<uint1, [20]> mask, tensor<fp32, [20]> some = constexpr_lut_to_sparse(indices_mask = tensor<uint1, [20]>()" +
               all + "), indices_nonzero_data = tensor<uint1, [20]>(" + all +
               R"(), lut = tensor<fp32, [1, 2, 1]>([5, 6]));
            tensor<fp32, [20]> w = constexpr_sparse_to_dense(mask = mask, nonzero_data = some);
            tensor<fp32, [20]> y = mul(x = x, y = w);
        } -> (y);
)";
    };
    const ModelFolder files(function("one") + function("same"));
    LoadedFolder folder(files.path());
    const auto constant = [&](const char* inFunction, const std::string& name) {
        for (const Value& value : folder.function(inFunction).values)
            if (value.name == name) return value.constant;
        return std::shared_ptr<const Constant>();
    };
    ASSERT_TRUE(constant("one", "w"));
    EXPECT_EQ(constant("one", "w"), constant("same", "w"));
    EXPECT_FALSE(constant("one", "some"));
}

// Simplifying functions creates and deletes constants, so a new one may get the address of an old one.
TEST(DerivedConstants, AreNeverMixedUpBetweenConstants) {
    DerivedConstants constants;
    std::vector<Tensor> kept;
    for (int i = 0; i < 50; ++i) {
        const auto number = std::make_shared<const float>(i);
        const Constant constant{ElementType::fp32,
                                {},
                                std::make_shared<const ConstantData>(std::shared_ptr<const std::byte>(
                                    number, reinterpret_cast<const std::byte*>(number.get()))),
                                sizeof(float),
                                nullptr,
                                {}};
        kept.push_back(constants.expanded(constant));
        ASSERT_EQ(kept.back().reals()[0], i);
    }
}
