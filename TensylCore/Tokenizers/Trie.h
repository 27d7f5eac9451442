#pragma once

#include <cstdint>
#include <span>
#include <unordered_map>
#include <vector>

namespace tensyl {

/// A prefix tree. Stores sequences of numbers, each with a value, and finds the prefixes of other sequences.
class Trie {
public:
    /// Adds a sequence, or changes its value. The elements and the value must not be negative.
    void insert(std::span<const int> sequence, int value) {
        int node = root;
        for (int element : sequence) {
            auto [child, added] =
                children_.try_emplace(edge(node, element), static_cast<int>(values_.size()));
            if (added) values_.push_back(none);
            node = child->second;
        }
        values_[node] = value;
    }

    struct Prefix {
        std::size_t length;
        int value;
        bool operator==(const Prefix&) const = default;
    };
    /// Returns all stored sequences with which `sequence` begins, shortest first, but never the empty one.
    std::vector<Prefix> prefixesOf(std::span<const int> sequence) const {
        std::vector<Prefix> prefixes;
        int node = root;
        for (std::size_t length = 1; length <= sequence.size(); ++length) {
            const auto child = children_.find(edge(node, sequence[length - 1]));
            if (child == children_.end()) break;
            node = child->second;
            if (const int value = values_[node]; value != none) prefixes.push_back({length, value});
        }
        return prefixes;
    }

private:
    static constexpr int root = 0, none = -1;
    static std::uint64_t edge(int node, int element) {
        return static_cast<std::uint64_t>(static_cast<unsigned>(node)) << 32 | static_cast<unsigned>(element);
    }

    std::unordered_map<std::uint64_t, int> children_; ///< the next node for a node and an element
    std::vector<int> values_ = {none}; ///< value of each node; `none` if no sequence ends there
};

} // namespace tensyl
