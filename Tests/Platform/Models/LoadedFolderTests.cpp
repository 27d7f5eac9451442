#include "Platform/Models/Network/LoadedFolder.h"
#include "Tests/Platform/Models/ModelFolder.h"

#include <gtest/gtest.h>

#include <regex>

using namespace platform::network;

/// Returns the stored elements of a value, or null if the function doesn't store any.
static std::shared_ptr<const Constant> storedElements(const Function& function, const std::string& name) {
    for (const Value& value : function.values)
        if (value.name == name) return value.constant;
    return nullptr;
}

TEST(LoadedFolder, FunctionsShareWeightsThatTheyUnpackTheSameWay) {
    const std::string text = R"(func NAME<ios18>(tensor<fp32, [3]> x) {
        tensor<fp32, [3]> w = constexpr_lut_to_dense(indices = tensor<uint1, [3]>([0, 1, 1]), lut = tensor<fp32, [1, 2, 1]>(TABLE))[name = string("w")];
        tensor<fp32, [3]> y = mul(x = x, y = w);
    } -> (y);
)";
    const auto function = [&](const char* name, const char* table) {
        const std::string named = std::regex_replace(text, std::regex("NAME"), name);
        return std::regex_replace(named, std::regex("TABLE"), table);
    };
    const ModelFolder files(function("first", "[5, 6]") + function("withSameTable", "[5, 6]") +
                            function("withOtherTable", "[5, 7]"));
    LoadedFolder folder(files.path());
    const auto weights = [&](const char* name) { return storedElements(folder.function(name), "w"); };
    ASSERT_TRUE(weights("first"));
    EXPECT_EQ(weights("first"), weights("withSameTable"));
    EXPECT_NE(weights("first"), weights("withOtherTable"));
}

TEST(LoadedFolder, StoresOnlyTheFinalResultOfUnpackingInSteps) {
    // At 80 bytes, `nonZero` is too large to be compared by its content. The functions share `w` only if the
    // folder notices that both make `nonZero` in the same way.
    const std::string text = R"(func NAME<ios18>(tensor<fp32, [20]> x) {
        tensor<uint1, [20]> mask, tensor<fp32, [20]> nonZero = constexpr_lut_to_sparse(indices_mask = tensor<uint1, [20]>(ONES), indices_nonzero_data = tensor<uint1, [20]>(ONES), lut = tensor<fp32, [1, 2, 1]>([5, 6]));
        tensor<fp32, [20]> w = constexpr_sparse_to_dense(mask = mask, nonzero_data = nonZero);
        tensor<fp32, [20]> y = mul(x = x, y = w);
    } -> (y);
)";
    const std::string withOnes = std::regex_replace(
        text, std::regex("ONES"), "[1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1]");
    const ModelFolder files(std::regex_replace(withOnes, std::regex("NAME"), "first") +
                            std::regex_replace(withOnes, std::regex("NAME"), "second"));
    LoadedFolder folder(files.path());
    ASSERT_TRUE(storedElements(folder.function("first"), "w"));
    EXPECT_EQ(storedElements(folder.function("first"), "w"), storedElements(folder.function("second"), "w"));
    EXPECT_FALSE(storedElements(folder.function("first"), "nonZero"));
}

// Converted constants are cached. A new constant may get the address of one that was deleted.
TEST(DerivedConstants, AreNotMixedUpIfAnAddressIsReused) {
    DerivedConstants constants;
    std::vector<Tensor> converted; // stay in the cache as long as they are used
    for (int i = 0; i < 50; ++i) {
        const auto number = std::make_shared<const float>(i);
        const std::shared_ptr<const std::byte> bytes(number,
                                                     reinterpret_cast<const std::byte*>(number.get()));
        const Constant constant{.data = std::make_shared<const ConstantData>(bytes),
                                .byteCount = sizeof(float)};
        converted.push_back(constants.cachedTensor(constant));
        ASSERT_EQ(converted.back().reals()[0], i);
    }
}
