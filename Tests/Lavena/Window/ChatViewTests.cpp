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
        meeting = storeMeeting("Plan", {"We begin on Friday."});
    }
    void openChat() {
        open();
        app->setSelection(SidebarItem{meeting});
        updateWindow();
    }
    /// Returns the chat as a screen reader reads it.
    std::vector<std::string> rows() const {
        auto* items = find<ChatItems>();
        std::vector<std::string> rows;
        for (std::size_t i = 0; i < items->count(); ++i)
            rows.push_back(items->screenReaderText(i).toStdString());
        return rows;
    }
    TextField& field() const { return *find<TextField>(); }
    void type(const std::string& text) { field().setPlainText(QString::fromStdString(text)); }
    bool canSend() const { return button(L::send()) && button(L::send())->isEnabled(); }
    QAbstractButton* quickAction() const { return button(L::quickAction("openQuestions")); }

    test::HttpServer server;
    std::int64_t meeting = 0;
};

TEST_F(ChatViewTests, QuestionStaysInItsFieldUntilThereIsAnAPIKey) {
    openChat();
    EXPECT_THAT(rows(), ElementsAre(L::chatEmpty()));
    EXPECT_FALSE(canSend());
    type(" \n");
    EXPECT_FALSE(canSend());
    type("When <b>?");
    press(&field(), Qt::Key_Return);
    updateWindow();
    EXPECT_THAT(rows(), ElementsAre(L::notice() + L::missingKey()));
    EXPECT_EQ(field().text(), "When <b>?");
    EXPECT_TRUE(canSend());
}

TEST_F(ChatViewTests, ShowsAnAnswerWhileItArrivesAndCanStopIt) {
    openChat();
    app->setAPIKey("key");
    updateWindow();
    const std::string answer = test::answerEvents({"On **Fri", "day**."});
    server.on("/v1/messages", {.body = answer, .stallAfter = answer.find("day**")});
    type("When?");
    button(L::send())->setFocus();
    button(L::send())->click();
    EXPECT_EQ(field().text(), "");
    EXPECT_EQ(window->focusWidget(), &field());
    updateWindowWithoutWaiting();
    const auto* thinking =
        find<QLabel>([](QLabel& label) { return label.text().toStdString() == L::thinking(); });
    ASSERT_TRUE(thinking); // shown until the answer begins
    EXPECT_GE(thinking->height(), thinking->heightForWidth(thinking->width()));
    waitFor([this] {
        loop.advance(0.08); // until the next piece of the answer is shown
        return !app->currentChat()->items.back().text.empty();
    });
    updateWindowWithoutWaiting();
    EXPECT_EQ(rows().back(), "Claude: On **Fri");
    EXPECT_FALSE(quickAction()->isEnabled());
    EXPECT_FALSE(button(L::send()));
    type("And then?");
    press(&field(), Qt::Key_Return);
    EXPECT_EQ(field().text(), "And then?") << "it can only be sent after the answer";

    // The user stops the answer and goes on in another window. When they return, they can type at once.
    button(L::stopAnswer())->setFocus();
    button(L::stopAnswer())->click();
    QWidget otherWindow;
    otherWindow.show();
    otherWindow.activateWindow();
    QApplication::processEvents();
    updateWindow();
    EXPECT_EQ(rows().back(), L::notice() + L::answerStopped());
    window->activateWindow();
    QApplication::processEvents();
    EXPECT_EQ(QApplication::focusWidget(), &field());
}

TEST_F(ChatViewTests, QuickActionAsksWithoutReplacingWhatIsBeingTyped) {
    server.on("/v1/messages", {.body = test::answerEvents({"On **Friday**.\\n- `x`"})});
    openChat();
    app->setAPIKey("key");
    updateWindow();
    type("And then?");
    quickAction()->setFocus();
    quickAction()->click();
    updateWindow();
    EXPECT_EQ(field().text(), "And then?");
    EXPECT_TRUE(canSend() && quickAction()->isEnabled());
    EXPECT_EQ(window->focusWidget(), &field());
    EXPECT_THAT(rows(),
                ElementsAre(L::you() + std::string(prompt(QuickAction::openQuestions, Language::english)),
                            "Claude: On Friday.", "•\tx", "" /* the button to copy it */));
    button(L::copyAnswer())->click();
    EXPECT_EQ(QApplication::clipboard()->text().toStdString(), "On **Friday**.\n- `x`");
    EXPECT_TRUE(button(L::copied()));
}

/// A new call replaces the meeting on screen even while the user is typing.
TEST_F(ChatViewTests, KeepsADraftForEachMeeting) {
    openChat();
    field().setFocus();
    type("When do we");
    record();
    updateWindow();
    EXPECT_EQ(field().text(), "");
    // The rest of the sentence must not end up in the chat about the call.
    EXPECT_NE(window->focusWidget(), &field());
    EXPECT_FALSE(canSend());
    app->setSelection(SidebarItem{meeting});
    updateWindow();
    EXPECT_EQ(field().text(), "When do we");
    EXPECT_TRUE(canSend());
}

TEST_F(ChatViewTests, IsDisabledWithoutAMeeting) {
    open();
    app->setSelection(SidebarItem{meeting});
    app->deleteMeeting(meeting);
    updateWindow();
    app->setSelection(SidebarItem{12345}); // doesn't exist
    updateWindow();
    EXPECT_THAT(rows(), IsEmpty());
    EXPECT_FALSE(field().isEnabled() || quickAction()->isEnabled() || canSend());
    EXPECT_TRUE(shows(L::noMeeting()));
}

/// With large letters, the chat may get less room than it wants.
TEST_F(ChatViewTests, HidesQuickActionsThatDoNotFit) {
    openChat();
    QWidget parent; // if the chat were a window, Qt wouldn't let it get too small
    ChatView chat(*app);
    chat.setParent(&parent);
    parent.show();
    chat.show();
    auto* quickAction = chat.findChildren<QPushButton*>().front();
    const auto showsQuickActionsAt = [&](int width, int height) {
        chat.resize(width, height);
        updateWindow();
        return quickAction->isVisible();
    };
    const int wanted = chat.minimumSizeHint().width(), narrow = wanted * 2 / 3, wide = 2 * wanted;
    int height = 100;
    while (!showsQuickActionsAt(wide, height)) height += 4;
    EXPECT_FALSE(showsQuickActionsAt(narrow, height)) << "one below the other, they need more height";
    EXPECT_TRUE(showsQuickActionsAt(wide, height)) << "they come back";
    while (!showsQuickActionsAt(narrow, height)) height += 4;
    EXPECT_GE(quickAction->height(), quickAction->sizeHint().height());
}

} // namespace
