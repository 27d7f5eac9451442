#pragma once

#include <QWidget>

#include <functional>
#include <string>
#include <vector>

class QAbstractButton;

namespace lavena {

/// A row of buttons, of which exactly one is chosen, by a click or with the arrow keys. Calls `onChoice` when
/// the user chooses another one, but not when choose() does.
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
