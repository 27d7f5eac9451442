#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace lavena::cli {

/// The words behind the command. Options are taken out as they are read; flags and the rest stay.
class Arguments {
public:
    explicit Arguments(std::vector<std::string> words);

    /// The word behind the first one of that name. When nothing follows, both stay and there is no value.
    std::optional<std::string> option(std::string_view name);
    bool has(std::string_view flag) const;
    std::optional<std::string> first() const;
    std::optional<std::string> firstWithoutDashes() const; ///< that doesn't begin with "--"
    const std::vector<std::string>& words() const { return words_; }

private:
    std::vector<std::string> words_;
};

} // namespace lavena::cli
