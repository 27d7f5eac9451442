#pragma once

#include "Lavena/Model/AppModel.h"

#include <QWidget>

#include <utility>

namespace lavena {

/// A widget that shows a part of the model. It observes the model for as long as it exists.
///
/// A derived class usually calls its own `changed` at the end of its constructor, so that it shows the
/// current state at once.
template<class Widget = QWidget>
class View : public Widget, protected AppObserver {
public:
    template<class... Arguments>
    explicit View(AppModel& model, Arguments&&... arguments)
        : Widget(std::forward<Arguments>(arguments)...), model_(model) {
        model.addObserver(*this);
    }
    ~View() override { model_.removeObserver(*this); }

protected:
    const AppState& state() const { return model_.state(); }

    AppModel& model_;
};

} // namespace lavena
