#pragma once

#include <QBasicTimer>
#include <QWidget>

class QPainter;

namespace lavena {

/// Something is under way, nobody knows how long. As large as a symbol; turns only while it is seen.
class Spinner : public QWidget {
public:
    explicit Spinner(QWidget* parent = nullptr);

    QSize sizeHint() const override;
    /// As it stands at this moment, for lists that draw their own. They redraw it every `interval` ms.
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
