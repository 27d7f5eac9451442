#pragma once

#include <string>

class QWidget;

namespace lavena {

/// A question in a dialog, which the user must answer before they can do anything else.
struct Alert {
    std::string title, message;
    std::string accept;        ///< text of the button that accepts
    bool isDangerous = false;  ///< whether accepting loses something; the Return key then cancels
    std::string dontShowAgain; ///< text of a check box that switches this question off; none if empty

    struct Answer {
        bool isAccepted = false;
        bool dontShowAgain = false; ///< whether the user has accepted and ticked that check box
        explicit operator bool() const { return isAccepted; }
    };
    /// Shows the question and returns the user's answer. The event loop runs meanwhile.
    ///
    /// Only one question is shown at a time. If another one is already open, brings that to the front and
    /// returns at once, as if the user had refused.
    Answer ask(QWidget* parent = nullptr) const;
};

} // namespace lavena
