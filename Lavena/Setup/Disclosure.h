#pragma once

#include <QWidget>

#include <string_view>

class QVBoxLayout;

namespace lavena {

/// A title that shows and hides the content below it. Closed at first.
class Disclosure : public QWidget {
public:
    explicit Disclosure(std::string_view title);

    void add(QWidget* widget);

private:
    QWidget* content_;
    QVBoxLayout* rows_;
};

} // namespace lavena
