#pragma once

#include <QCheckBox>
#include <QComboBox>
#include <QLineEdit>
#include <QTimeEdit>

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

/// Fields of the setup. Only changes by the user call their functions, and the mouse wheel scrolls the pane,
/// never a value.
namespace lavena {

/// A menu with one of many values chosen.
class Choice : public QComboBox {
public:
    Choice(const std::vector<std::string>& values, const std::function<std::string(const std::string&)>& name,
           std::function<void(const std::string&)> onChoice);

    void choose(std::string_view value); ///< selects nothing if it is unknown
    QSize minimumSizeHint() const override;

protected:
    void wheelEvent(QWheelEvent* event) override;
};

/// A time of day.
class TimeField : public QTimeEdit {
public:
    TimeField(std::string_view name, std::function<void(int minutes)> onChange);

    void setMinutes(std::int64_t minutes); ///< after midnight

protected:
    void wheelEvent(QWheelEvent* event) override;
};

/// A check box on one line, however long its name is.
class LineCheckBox : public QCheckBox {
public:
    LineCheckBox(std::string_view name, std::function<void(bool)> onChange);

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override;

protected:
    void resizeEvent(QResizeEvent* event) override;

private:
    const QString name_;
};

/// A path on one line, shortened in the middle. A click shows all of it, selected for copying.
class PathField : public QLineEdit {
public:
    explicit PathField(std::string_view name);

    void setPath(std::string_view path);

protected:
    void focusInEvent(QFocusEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

private:
    void shorten();

    QString path_;
};

} // namespace lavena
