#pragma once

#include <memory>

namespace test {

/// An invisible X11 display with 1600 x 1000 pixels, without a window manager. It lives as long as this
/// object; meanwhile this process and its children use it as the user's own.
class VirtualDisplay {
public:
    VirtualDisplay();
    ~VirtualDisplay();
    VirtualDisplay(const VirtualDisplay&) = delete;

private:
    struct State;
    std::unique_ptr<State> state_;
};

} // namespace test
