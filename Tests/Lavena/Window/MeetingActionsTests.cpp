#include "Lavena/Window/MeetingActions.h"

#include "Lavena/Texts/L.h"
#include "Tests/Lavena/Window/ScriptedWindow.h"

#include <QLineEdit>
#include <QMenu>
#include <QPushButton>

using namespace lavena;
using testing::ElementsAre;

namespace {

using MeetingActionsTests = ScriptedWindow;

TEST_F(MeetingActionsTests, RenamesAMeeting) {
    store("Plan", {});
    open();
    const struct {
        const char* typed;
        bool canBeSaved, isSaved;
        const char* title;
    } cases[] = {
        {" \n ", false, false, "Plan"},
        {"Budget", true, false, "Plan"},
        {"  R&D ", true, true, "R&D"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.typed);
        EXPECT_TRUE(answering(
            [&](QDialog& dialog) {
                dialog.findChild<QLineEdit*>()->setText(each.typed);
                for (auto* button : dialog.findChildren<QPushButton*>())
                    if (button->text().toStdString() == L::save()) {
                        EXPECT_EQ(button->isEnabled(), each.canBeSaved);
                    }
                each.isSaved ? dialog.accept() : dialog.reject();
            },
            [this] { MeetingActions::rename(*model, Meeting(state().meetings.front()), window.get()); }));
        pump();
        EXPECT_THAT(titles(), ElementsAre(each.title));
    }
}

TEST_F(MeetingActionsTests, CannotDeleteAMeetingBeingRecorded) {
    const auto other = store("Plan", {});
    open();
    record();
    const auto canDelete = [this](std::int64_t id) {
        QMenu menu;
        MeetingActions::addTo(menu, *model, *std::ranges::find(state().meetings, id, &Meeting::id),
                              window.get());
        EXPECT_EQ(menu.actions().back()->text().toStdString(), L::askToDelete());
        return menu.actions().back()->isEnabled();
    };
    EXPECT_FALSE(canDelete(state().recording.meeting));
    EXPECT_TRUE(canDelete(other));
}

} // namespace
