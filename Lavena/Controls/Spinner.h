#pragma once

#include <QBasicTimer>
#include <QWidget>

class QPainter;

namespace lavena {

/// A turning symbol. It shows that something is under way, and that nobody knows how long it will take. It
/// turns only while it is visible.
class Spinner : public QWidget {
public:
    explicit Spinner(QWidget* parent = nullptr);

    QSize sizeHint() const override;
    /// Draws the spinner as it looks at this moment. Lists that paint their own rows use this, and must
    /// repaint it every `interval` milliseconds.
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
