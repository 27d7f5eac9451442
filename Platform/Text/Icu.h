#pragma once

#include <unicode/stringpiece.h>
#include <unicode/utypes.h>

#include <cstdint>
#include <new>
#include <stdexcept>
#include <string>
#include <string_view>

/// What the sources of this folder share; no other library reads it.
namespace platform::text::unicode {

/// ICU counts in 32 bits.
inline std::int32_t length(std::string_view text) {
    if (text.size() > INT32_MAX) throw std::length_error("text of more than 2 GB");
    return static_cast<std::int32_t>(text.size());
}

inline ::icu::StringPiece piece(std::string_view text) { return {text.data(), length(text)}; }

/// For calls that fail only without memory or without ICU's data.
inline void check(UErrorCode status) {
    if (status == U_MEMORY_ALLOCATION_ERROR) throw std::bad_alloc();
    if (U_FAILURE(status)) throw std::runtime_error(u_errorName(status));
}

/// The text, or an equivalent one in `storage` that ICU can normalize in reasonable time: it moves every mark
/// past those before it, and some megabytes of them behind one letter would take hours.
std::string_view withMarksInOrder(std::string_view text, std::string& storage);

} // namespace platform::text::unicode
