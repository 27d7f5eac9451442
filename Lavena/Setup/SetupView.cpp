#include "Lavena/Setup/SetupView.h"

#include "Lavena/Model/AppModel.h"

namespace lavena {

struct SetupView::Parts {
    AppModel& model;
};

SetupView::SetupView(AppModel& model) : parts_(new Parts{model}) { model.addObserver(*this); }

SetupView::~SetupView() { parts_->model.removeObserver(*this); }

void SetupView::changed(Changes) {}

} // namespace lavena
