#pragma once

#include <QWidget>

#include <functional>
#include <string>
#include <vector>

class QAbstractButton;

namespace lavena {

/// One of a few, side by side; the arrow keys move between them. `choose` tells nobody; only the user's own
/// choice calls the function.
class SegmentedPicker : public QWidget {
public:
    SegmentedPicker(const std::vector<std::string>& titles, std::function<void(std::size_t)> onChoice);

    void choose(std::size_t index);

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    std::vector<QAbstractButton*> segments_;
};

} // namespace lavena
