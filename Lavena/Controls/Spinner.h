#pragma once

#include <QBasicTimer>
#include <QWidget>

class QPainter;

namespace lavena {

/// Shows that something will take an unknown time. As large as a symbol; turns only while it is visible.
class Spinner : public QWidget {
public:
    explicit Spinner(QWidget* parent = nullptr);

    QSize sizeHint() const override;
    /// Draws the current state, for lists that paint their own rows and repaint this every `interval` ms.
    static void draw(QPainter& painter, const QRectF& box);
    static constexpr int interval = 80;

protected:
    void paintEvent(QPaintEvent* event) override;
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;
    void timerEvent(QTimerEvent* event) override;

private:
    QBasicTimer timer_;
};

} // namespace lavena
