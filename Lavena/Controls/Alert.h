#pragma once

#include <string>

class QWidget;

namespace lavena {

/// A question that must be answered before anything else.
struct Alert {
    std::string title, message;
    std::string accept;       ///< the first button
    bool isDangerous = false; ///< accepting loses something: then Return cancels
    std::string suppression;  ///< a check box, if there is a text

    struct Answer {
        bool isAccepted = false, isSuppressed = false; ///< the latter only when accepted
        explicit operator bool() const { return isAccepted; }
    };
    /// Waits for the answer while the loop goes on. Comes to the front of all programs. While another
    /// question is open, that one does, and this counts as refused.
    Answer ask(QWidget* parent = nullptr) const;
};

} // namespace lavena
