#pragma once

#include <cstddef>
#include <pthread.h>

namespace test {

/// While this lives the system refuses every new thread: there is no room for a stack of the size asked for.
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
