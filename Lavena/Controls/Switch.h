#pragma once

#include <QAbstractButton>

#include <functional>

namespace lavena {

/// On or off. `setChecked` tells nobody; only the user's own change calls the function.
class Switch : public QAbstractButton {
public:
    explicit Switch(std::function<void(bool)> onChange = {});

    QSize sizeHint() const override;
    static constexpr int ring = 3; ///< room around it, for the mark of the keyboard's focus

protected:
    void paintEvent(QPaintEvent* event) override;
    void enterEvent(QEnterEvent* event) override;
    void leaveEvent(QEvent* event) override;
};

} // namespace lavena
