#pragma once

#include "Platform/Models/MLModelError.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <random>
#include <string>

/// Damages files as bad connections and attackers do. The same seed causes the same damage.
class Damage {
public:
    explicit Damage(std::uint32_t seed) : random_(seed) {}

    std::string operator()(std::string content) {
        const std::size_t changes = 1 + randomBelow(3);
        for (std::size_t i = 0; i < changes && !content.empty(); ++i) {
            const std::size_t at = randomBelow(content.size()); // where the damage begins
            switch (randomBelow(8)) {
            case 0: // another byte
                content[at] = static_cast<char>(randomBelow(256));
                break;
            case 1: // a flipped bit
                content[at] = static_cast<char>(content[at] ^ 1 << randomBelow(8));
                break;
            case 2: // a gap
                content.erase(at, 1 + randomBelow(16));
                break;
            case 3: // a piece from elsewhere
                content.insert(at, content, randomBelow(content.size()), 1 + randomBelow(64));
                break;
            default:
                changeNumber(content, at);
                break;
            }
        }
        return content;
    }

private:
    std::size_t randomBelow(std::size_t end) { return random_() % end; }

    /// Replaces the next number after `at`.
    void changeNumber(std::string& content, std::size_t at) {
        static constexpr const char* numbers[] = {
            "0", "1", "2", "3", "-1", "-3", "7", "?", "4294967296", "1e39", "nan", "9223372036854775807"};
        const std::size_t first = content.find_first_of("0123456789", at);
        if (first == std::string::npos) return;
        const std::size_t end = std::min(content.find_first_not_of("0123456789", first), content.size());
        content.replace(first, end - first, numbers[randomBelow(std::size(numbers))]);
    }

    std::mt19937 random_;
};

enum class Outcome { ran, refused };

/// Calls `use`, which loads or runs a damaged model. This may work or throw an `MLModelError`, which means
/// that the model is refused. Any other exception fails the test.
template<typename Use>
Outcome runOrRefuse(const Use& use) {
    try {
        use();
        return Outcome::ran;
    } catch (const platform::MLModelError&) {
        return Outcome::refused;
    } catch (const std::exception& error) {
        ADD_FAILURE() << "another error than those of the model runtime: " << error.what();
        return Outcome::refused;
    }
}
