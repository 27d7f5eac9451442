#pragma once

#include <unicode/stringpiece.h>
#include <unicode/utypes.h>

#include <cstdint>
#include <new>
#include <stdexcept>
#include <string>
#include <string_view>

/// Helpers for calling the Unicode library ICU. Internal to this folder.
namespace platform::text::unicode {

/// Returns the length in 32 bits, as ICU expects it.
inline std::int32_t length(std::string_view text) {
    if (text.size() > INT32_MAX) throw std::length_error("text of more than 2 GB");
    return static_cast<std::int32_t>(text.size());
}

inline ::icu::StringPiece piece(std::string_view text) { return {text.data(), length(text)}; }

/// Throws if a call has failed. Use this for calls that can only fail for lack of memory or of ICU's data.
inline void check(UErrorCode status) {
    if (status == U_MEMORY_ALLOCATION_ERROR) throw std::bad_alloc();
    if (U_FAILURE(status)) throw std::runtime_error(u_errorName(status));
}

/// Returns the text, or an equivalent one in `storage` that ICU can normalise in reasonable time. ICU sorts
/// the marks after a letter by insertion, which would take hours for some megabytes of them.
std::string_view withMarksInOrder(std::string_view text, std::string& storage);

} // namespace platform::text::unicode
