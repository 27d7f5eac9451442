#include "Lavena/Window/ChatView.h"

#include "Lavena/Controls/TextField.h"
#include "Lavena/Texts/L.h"
#include "Lavena/Window/ChatItems.h"
#include "LavenaCore/Assistant/QuickAction.h"
#include "Tests/Lavena/Model/ScriptedAnswer.h"
#include "Tests/Lavena/Window/ScriptedWindow.h"
#include "Tests/Support/HttpServer.h"

#include <QClipboard>
#include <QLabel>
#include <QPushButton>

using namespace lavena;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class ChatViewTests : public ScriptedWindow {
protected:
    ChatViewTests() {
        services.claude.config.endpoint = server.url("/v1/messages");
        services.claude.maxRetries = 0;
        meeting = store("Plan", {"We begin on Friday."});
    }
    std::vector<std::string> rows() const {
        auto* items = find<ChatItems>();
        std::vector<std::string> rows;
        for (std::size_t i = 0; i < items->count(); ++i) rows.push_back(items->spoken(i).toStdString());
        return rows;
    }
    TextField& field() const { return *find<TextField>(); }
    void type(const std::string& text) { field().setPlainText(QString::fromStdString(text)); }
    bool canSend() const { return button(L::send()) && button(L::send())->isEnabled(); }
    bool canAct() const { return button(L::quickAction("openQuestions"))->isEnabled(); }

    test::HttpServer server;
    std::int64_t meeting = 0;
};

TEST_F(ChatViewTests, SendsAQuestionAndShowsTheAnswer) {
    open();
    model->setSelection(SidebarItem{meeting});
    pump();
    EXPECT_THAT(rows(), ElementsAre(L::chatEmpty()));
    EXPECT_FALSE(canSend());
    type(" \n");
    EXPECT_FALSE(canSend());

    // Without a key the question stays in the field, to be sent once there is one.
    type("When <b>?");
    press(&field(), Qt::Key_Return);
    pump();
    EXPECT_THAT(rows(), ElementsAre(L::notice() + L::missingKey()));
    EXPECT_EQ(field().text(), "When <b>?");
    EXPECT_TRUE(canSend());

    model->setAPIKey("key");
    pump();
    const std::string answer = test::answerEvents({"On **Fri", "day**.\\n- `x`"});
    server.on("/v1/messages", {.body = answer, .stallAfter = answer.find("day**")});
    button(L::send())->setFocus();
    button(L::send())->click();
    EXPECT_EQ(field().text(), "");
    EXPECT_EQ(window->focusWidget(), &field());
    loop.runDue();
    QApplication::processEvents();
    const auto* thinking =
        find<QLabel>([](QLabel& label) { return label.text().toStdString() == L::thinking(); });
    ASSERT_TRUE(thinking);
    EXPECT_GE(thinking->height(), thinking->heightForWidth(thinking->width()));
    waitFor([this] {
        loop.advance(0.08);
        return !model->currentChat()->items.back().text.empty();
    });
    loop.runDue();
    QApplication::processEvents();
    EXPECT_EQ(rows().back(), "Claude: On **Fri"); // a partial answer isn't an error
    EXPECT_FALSE(canAct());
    EXPECT_FALSE(button(L::send()));
    type("And then?");
    press(&field(), Qt::Key_Return);
    EXPECT_EQ(field().text(), "And then?");
    button(L::stopAnswer())->setFocus();
    button(L::stopAnswer())->click();
    QWidget other; // the user goes on in another window
    other.show();
    other.activateWindow();
    QApplication::processEvents();
    pump();
    EXPECT_EQ(rows().back(), L::notice() + L::answerStopped());
    window->activateWindow();
    QApplication::processEvents();
    EXPECT_EQ(QApplication::focusWidget(), &field());

    // The buttons' questions don't replace what is being typed.
    server.on("/v1/messages", {.body = answer});
    button(L::quickAction("openQuestions"))->setFocus();
    button(L::quickAction("openQuestions"))->click();
    pump();
    EXPECT_EQ(field().text(), "And then?");
    EXPECT_TRUE(canSend() && canAct());
    EXPECT_EQ(window->focusWidget(), &field());
    const auto all = rows();
    EXPECT_THAT(std::vector(all.end() - 4, all.end()),
                ElementsAre(L::you() + std::string(prompt(QuickAction::openQuestions, Language::english)),
                            "Claude: On Friday.", "•\tx", "" /* the button to copy it */));
    button(L::copyAnswer())->click();
    EXPECT_EQ(QApplication::clipboard()->text().toStdString(), "On **Friday**.\n- `x`");
    EXPECT_TRUE(button(L::copied()));
}

/// A new call replaces the meeting on screen even while the user is typing.
TEST_F(ChatViewTests, KeepsADraftForEachMeeting) {
    open();
    model->setSelection(SidebarItem{meeting});
    pump();
    field().setFocus();
    type("When do we");
    record();
    pump();
    EXPECT_EQ(field().text(), "");
    EXPECT_NE(window->focusWidget(), &field()); // the rest of it would become a question about the call
    EXPECT_FALSE(canSend());
    model->setSelection(SidebarItem{meeting});
    pump();
    EXPECT_EQ(field().text(), "When do we");
    EXPECT_TRUE(canSend());
}

TEST_F(ChatViewTests, IsDisabledWithoutAMeeting) {
    open();
    model->setSelection(SidebarItem{meeting});
    model->deleteMeeting(meeting);
    pump();
    model->setSelection(SidebarItem{12345}); // doesn't exist
    pump();
    EXPECT_THAT(rows(), IsEmpty());
    EXPECT_FALSE(field().isEnabled() || canAct() || canSend());
    EXPECT_TRUE(find<QLabel>([](QLabel& label) { return label.text().toStdString() == L::noMeeting(); }));
}

/// A large font may leave no room for them.
TEST_F(ChatViewTests, HidesQuickActionsThatDoNotFit) {
    open();
    model->setSelection(SidebarItem{meeting});
    pump();
    QWidget beside; // a top-level window couldn't be made too small
    ChatView chat(*model);
    chat.setParent(&beside);
    beside.show();
    chat.show();
    auto* action = chat.findChildren<QPushButton*>().front();
    const auto areThere = [&](int width, int height) {
        chat.resize(width, height);
        pump();
        return action->isVisible();
    };
    const int least = chat.minimumSizeHint().width(), narrow = least * 2 / 3, wide = 2 * least;
    int height = 100;
    while (!areThere(wide, height)) height += 4;
    EXPECT_FALSE(areThere(narrow, height)); // stacked, they need more height
    EXPECT_TRUE(areThere(wide, height));
    while (!areThere(narrow, height)) height += 4;
    EXPECT_GE(action->height(), action->sizeHint().height());
}

} // namespace
