#pragma once

#include <cstddef>
#include <pthread.h>

namespace test {

/// Makes the system refuse every new thread while this object lives, by asking for too large a stack.
class RefusedThreads {
public:
    RefusedThreads() {
        pthread_getattr_default_np(&before_);
        pthread_attr_t attributes = before_;
        pthread_attr_setstacksize(&attributes, std::size_t{1} << 47);
        pthread_setattr_default_np(&attributes);
    }
    RefusedThreads(const RefusedThreads&) = delete;
    ~RefusedThreads() { pthread_setattr_default_np(&before_); }

private:
    pthread_attr_t before_;
};

} // namespace test
