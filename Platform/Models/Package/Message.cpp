#include "Platform/Models/Package/Message.h"

#include <cstring>
#include <optional>

namespace platform::network {
namespace {

/// Reads an integer of variable length. Each byte holds seven bits, the lowest first. The top bit is set in
/// all bytes but the last.
std::uint64_t readVarint(std::string_view& bytes) {
    std::uint64_t value = 0;
    for (unsigned shift = 0; shift < 64; shift += 7) {
        if (bytes.empty()) refusePackage("unexpected end of data");
        const auto byte = static_cast<unsigned char>(bytes.front());
        bytes.remove_prefix(1);
        value |= std::uint64_t{byte & 0x7Fu} << shift;
        if (byte < 0x80) return value;
    }
    refusePackage("an integer is too long");
}

std::string_view readBytes(std::string_view& bytes, std::uint64_t count) {
    if (count > bytes.size()) refusePackage("a field is longer than the data that contains it");
    const std::string_view taken = bytes.substr(0, static_cast<std::size_t>(count));
    bytes.remove_prefix(taken.size());
    return taken;
}

struct Field {
    std::uint32_t number = 0;
    std::optional<std::uint64_t> integer;
    std::string_view bytes; ///< empty for an integer
};

/// Calls visit(field) for each field.
template<typename Visit>
void forEachField(std::string_view bytes, const Visit& visit) {
    while (!bytes.empty()) {
        // The lowest three bits tell how the value is stored. The others are the field's number.
        enum Storage { varint = 0, eightBytes = 1, lengthAndBytes = 2, fourBytes = 5 };
        const std::uint64_t head = readVarint(bytes);
        const std::uint64_t number = head >> 3;
        constexpr std::uint64_t maxNumber = (1 << 29) - 1;
        if (number == 0 || number > maxNumber) refusePackage("a field has an invalid number");
        Field field;
        field.number = static_cast<std::uint32_t>(number);
        switch (head & 7) {
        case varint:
            field.integer = readVarint(bytes);
            break;
        case eightBytes:
            field.bytes = readBytes(bytes, 8);
            break;
        case lengthAndBytes:
            field.bytes = readBytes(bytes, readVarint(bytes));
            break;
        case fourBytes:
            field.bytes = readBytes(bytes, 4);
            break;
        default:
            refusePackage("a field has an unknown type");
        }
        visit(field);
    }
}

} // namespace

void refusePackage(const std::string& why, MLModelError::Reason reason) {
    throw MLModelError(reason, "The model file of the package: " + why + ".");
}

bool Message::has(std::uint32_t field) const {
    bool found = false;
    forEachField(bytes_, [&](const Field& each) { found = found || each.number == field; });
    return found;
}

std::int64_t Message::number(std::uint32_t field) const {
    std::uint64_t value = 0;
    forEachField(bytes_, [&](const Field& each) {
        if (each.number == field && each.integer) value = *each.integer;
    });
    return static_cast<std::int64_t>(value);
}

std::string_view Message::text(std::uint32_t field) const {
    std::string_view text;
    forEachField(bytes_, [&](const Field& each) {
        if (each.number == field) text = each.bytes;
    });
    return text;
}

std::vector<std::int64_t> Message::numbers(std::uint32_t field) const {
    std::vector<std::int64_t> all;
    forEachField(bytes_, [&](const Field& each) {
        if (each.number != field) return;
        if (each.integer) all.push_back(static_cast<std::int64_t>(*each.integer));
        // Several integers may be packed into one field.
        for (std::string_view packed = each.bytes; !packed.empty();)
            all.push_back(static_cast<std::int64_t>(readVarint(packed)));
    });
    return all;
}

std::vector<std::string_view> Message::texts(std::uint32_t field) const {
    std::vector<std::string_view> all;
    forEachField(bytes_, [&](const Field& each) {
        if (each.number == field) all.push_back(each.bytes);
    });
    return all;
}

std::vector<Message> Message::messages(std::uint32_t field) const {
    std::vector<Message> all;
    for (const std::string_view bytes : texts(field)) all.emplace_back(bytes);
    return all;
}

template<typename T>
std::vector<T> Message::fixedSizeNumbers(std::uint32_t field) const {
    std::vector<T> all;
    forEachField(bytes_, [&](const Field& each) {
        if (each.number != field) return;
        if (each.bytes.size() % sizeof(T) != 0) refusePackage("a list of numbers is truncated");
        const std::size_t before = all.size();
        all.resize(before + each.bytes.size() / sizeof(T));
        if (!each.bytes.empty()) std::memcpy(all.data() + before, each.bytes.data(), each.bytes.size());
    });
    return all;
}
std::vector<float> Message::floats(std::uint32_t field) const { return fixedSizeNumbers<float>(field); }
std::vector<double> Message::doubles(std::uint32_t field) const { return fixedSizeNumbers<double>(field); }

std::vector<std::uint32_t> Message::fields() const {
    std::vector<std::uint32_t> all;
    forEachField(bytes_, [&](const Field& each) { all.push_back(each.number); });
    return all;
}

} // namespace platform::network
