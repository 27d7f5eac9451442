#include "LavenaCore/Assistant/LineSplitter.h"

#include "Platform/Text/Utf8.h"

namespace lavena {

void LineSplitter::append(std::string_view bytes) {
    for (std::size_t end; (end = bytes.find_first_of(breaks_)) != bytes.npos; bytes.remove_prefix(end + 1)) {
        begun_ += bytes.substr(0, end);
        onLine_(platform::utf8::repaired(std::exchange(begun_, "")));
    }
    if (begun_.size() + bytes.size() > longest) {
        begun_.clear();
        throw LineTooLong();
    }
    begun_ += bytes;
}

void LineSplitter::flush() {
    if (!begun_.empty()) onLine_(platform::utf8::repaired(std::exchange(begun_, "")));
}

} // namespace lavena
