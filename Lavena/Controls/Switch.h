#pragma once

#include <QAbstractButton>

#include <functional>

namespace lavena {

/// An on/off switch. Only a change by the user calls the function; `setChecked` doesn't.
class Switch : public QAbstractButton {
public:
    explicit Switch(std::function<void(bool)> onChange = {});

    QSize sizeHint() const override;
    static constexpr int focusMargin = 3; ///< margin for the mark of the keyboard focus

protected:
    void paintEvent(QPaintEvent* event) override;
    void enterEvent(QEnterEvent* event) override;
    void leaveEvent(QEvent* event) override;
};

} // namespace lavena
