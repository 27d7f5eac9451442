#pragma once

#include <string>

class QWidget;

namespace lavena {

/// A question that must be answered before anything else.
struct Alert {
    std::string title, message;
    std::string accept;       ///< text of the button that accepts
    bool isDangerous = false; ///< accepting loses something, so Return cancels
    std::string suppression;  ///< text of a check box; none if empty

    struct Answer {
        bool isAccepted = false, isSuppressed = false; ///< the latter only when accepted
        explicit operator bool() const { return isAccepted; }
    };
    /// Waits for the answer while the event loop runs. Brings the question to the front. If another one is
    /// already open, brings that to the front instead, and this one counts as refused.
    Answer ask(QWidget* parent = nullptr) const;
};

} // namespace lavena
