#pragma once

#include <string>

class QWidget;

namespace lavena {

/// A question in a dialog, which the user must answer before they can do anything else.
struct Alert {
    std::string title, message;
    std::string accept;       ///< text of the button that accepts
    bool isDangerous = false; ///< whether accepting loses something; Return then cancels
    std::string suppression;  ///< text of the "Don't show again" check box; none if empty

    struct Answer {
        bool isAccepted = false, isSuppressed = false; ///< `isSuppressed` is true only if accepted
        explicit operator bool() const { return isAccepted; }
    };
    /// Shows the question and returns the user's answer. The event loop runs meanwhile.
    ///
    /// Only one question is shown at a time. If another one is already open, brings that to the front and
    /// returns at once, as if the user had refused.
    Answer ask(QWidget* parent = nullptr) const;
};

} // namespace lavena
