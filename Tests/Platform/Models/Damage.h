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
        for (std::size_t count = 1 + below(3); count > 0 && !content.empty(); --count) {
            const std::size_t at = below(content.size());
            switch (below(8)) {
            case 0:
                content[at] = static_cast<char>(below(256));
                break;
            case 1:
                content[at] = static_cast<char>(content[at] ^ 1 << below(8));
                break;
            case 2:
                content.erase(at, 1 + below(16));
                break;
            case 3:
                content.insert(at, content, below(content.size()), 1 + below(64));
                break;
            default:
                changeNumber(content, at);
                break;
            }
        }
        return content;
    }

    std::size_t below(std::size_t end) { return random_() % end; }

private:
    void changeNumber(std::string& content, std::size_t at) {
        static constexpr const char* numbers[] = {
            "0", "1", "2", "3", "-1", "-3", "7", "?", "4294967296", "1e39", "nan", "9223372036854775807"};
        const std::size_t first = content.find_first_of("0123456789", at);
        if (first == std::string::npos) return;
        const std::size_t last = std::min(content.find_first_not_of("0123456789", first), content.size());
        content.replace(first, last - first, numbers[below(std::size(numbers))]);
    }

    std::mt19937 random_;
};

/// Returns whether the body ran without an error. Whatever is done to a model's files, loading and running it
/// may only fail with an `MLModelError`; the sanitizers check the rest.
template<typename Body>
bool runsOrIsRefused(const Body& body) {
    try {
        body();
        return true;
    } catch (const platform::MLModelError&) {
        return false;
    } catch (const std::exception& error) {
        ADD_FAILURE() << "another error than those of the model runtime: " << error.what();
        return false;
    }
}
