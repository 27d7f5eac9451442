#include "Lavena/Model/AppState.h"

namespace lavena {

std::string_view rawValue(SetupPane pane) {
    switch (pane) {
    case SetupPane::general:
        return "general";
    case SetupPane::recording:
        return "recording";
    case SetupPane::assistant:
        return "assistant";
    case SetupPane::files:
        return "files";
    }
    return "";
}

} // namespace lavena
