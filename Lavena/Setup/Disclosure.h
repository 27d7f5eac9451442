#pragma once

#include <QWidget>

#include <string_view>

class QVBoxLayout;

namespace lavena {

/// A title with content below it. The content is hidden until the user clicks the title.
class Disclosure : public QWidget {
public:
    explicit Disclosure(std::string_view title);

    void add(QWidget* widget);

private:
    QWidget* content_;
    QVBoxLayout* rows_;
};

} // namespace lavena
