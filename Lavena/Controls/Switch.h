#pragma once

#include <QAbstractButton>

#include <functional>

namespace lavena {

/// An on/off switch. Calls `onChange` when the user switches it, but not when `setChecked` does.
class Switch : public QAbstractButton {
public:
    explicit Switch(std::function<void(bool)> onChange = {});

    QSize sizeHint() const override;
    static constexpr int focusMargin = 3; ///< space for the frame that shows the keyboard focus

protected:
    void paintEvent(QPaintEvent* event) override;
    void enterEvent(QEnterEvent* event) override;
    void leaveEvent(QEvent* event) override;
};

} // namespace lavena
