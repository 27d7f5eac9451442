#pragma once

#include <QWidget>

#include <functional>
#include <string>
#include <vector>

class QAbstractButton;

namespace lavena {

/// Lets the user choose one of a few options side by side, also with the arrow keys. Only the user's choice
/// calls the function; `choose` doesn't.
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
