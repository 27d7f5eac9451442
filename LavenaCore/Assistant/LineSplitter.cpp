#include "LavenaCore/Assistant/LineSplitter.h"

#include "Platform/Text/Utf8.h"

namespace lavena {

void LineSplitter::append(std::string_view bytes) {
    for (std::size_t end; (end = bytes.find_first_of(breakCharacters_)) != bytes.npos;
         bytes.remove_prefix(end + 1)) {
        partialLine_ += bytes.substr(0, end);
        onLine_(platform::utf8::repaired(std::exchange(partialLine_, "")));
    }
    if (partialLine_.size() + bytes.size() > maxLineBytes) {
        partialLine_.clear();
        throw LineTooLong();
    }
    partialLine_ += bytes;
}

void LineSplitter::flush() {
    if (!partialLine_.empty()) onLine_(platform::utf8::repaired(std::exchange(partialLine_, "")));
}

} // namespace lavena
