#pragma once

#include "Platform/Models/MLModelError.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace platform::network {

/// Throws an `MLModelError` that says what is wrong with the model file of a package.
[[noreturn]] void refusePackage(const std::string& why,
                                MLModelError::Reason reason = MLModelError::Reason::damaged);

/// A message in the wire format of Protocol Buffers. Its fields have numbers instead of names: `text(3)`
/// returns the text in field 3. An absent field is 0 or empty. If a field occurs several times, the last one
/// counts. The bytes are read in place and untrusted: malformed ones throw `MLModelError`.
class Message {
public:
    Message() = default;
    explicit Message(std::string_view bytes) : bytes_(bytes) {}

    bool has(std::uint32_t field) const;
    std::int64_t number(std::uint32_t field) const;
    std::string_view text(std::uint32_t field) const;
    Message message(std::uint32_t field) const { return Message(text(field)); }

    // These return all values of a field that may occur several times, in their order.
    std::vector<std::int64_t> numbers(std::uint32_t field) const;
    std::vector<std::string_view> texts(std::uint32_t field) const;
    std::vector<Message> messages(std::uint32_t field) const;
    std::vector<float> floats(std::uint32_t field) const;
    std::vector<double> doubles(std::uint32_t field) const;

    /// The numbers of all fields in order, including repetitions.
    std::vector<std::uint32_t> fields() const;

private:
    /// Returns the floating-point numbers of a field, which take 4 or 8 bytes each. Integers take fewer bytes
    /// the smaller they are.
    template<typename T>
    std::vector<T> fixedSizeNumbers(std::uint32_t field) const;

    std::string_view bytes_;
};

} // namespace platform::network
