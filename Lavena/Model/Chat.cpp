#include "Lavena/Model/AppModelImpl.h"
#include "Lavena/Texts/L.h"
#include "LavenaCore/Assistant/CLIChat.h"
#include "LavenaCore/Assistant/LavenaPrompt.h"
#include "Platform/System/Random.h"
#include "Platform/Text/WhiteSpace.h"

#include <algorithm>

namespace lavena {

namespace {

using TextReceiver = ClaudeClient::TextReceiver;

std::string trimmed(std::string_view text) {
    return std::string(platform::text::trimmed(text, platform::text::Space::blanksAndBreaks));
}

/// An engine's answer.
struct Reply {
    std::string text;
    JSONValue::Array content; ///< the answer as sent back with later questions; empty if refused
    std::optional<std::string> usage;
};
/// Answers a question. May pass the text to `onText` as it arrives, and returns all of it at the end.
using Engine = std::function<Reply(const JSONValue::Array& messages, const TextReceiver& onText)>;

/// Returns an engine that asks Claude over the internet, with the user's API key.
Engine messagesAPI(Keychain keychain, ClaudeClient client) {
    return [keychain, client](const JSONValue::Array& messages, const TextReceiver& onText) {
        const std::string key = keychain.apiKey().value_or("");
        const StreamAccumulator answer = client.send(LavenaPrompt::systemPL, messages, key, onText);
        const std::string usage = L::usage(answer.inputTokens() + answer.cacheWriteTokens(),
                                           answer.cacheReadTokens(), answer.outputTokens());
        if (answer.isRefusal()) return Reply{.text = L::refusal(), .content = {}, .usage = usage};
        return Reply{.text = answer.text(), .content = answer.echoContent(), .usage = usage};
    };
}

/// Returns an engine that asks an AI program on this computer. `find` returns the program's path.
Engine localProgram(ChatEngine engine, std::function<platform::Path()> find,
                    std::optional<std::string> model) {
    return [=](const JSONValue::Array& messages, const TextReceiver& onText) {
        std::string text = CLIChat::answer(engine, find(), model, LavenaPrompt::systemPL, messages, onText);
        JSONValue::Array content{JSONValue::object({{"type", "text"}, {"text", text}})};
        return Reply{.text = std::move(text), .content = std::move(content), .usage = {}};
    };
}

/// Text that an engine has sent, but that the chat doesn't show yet. A task adds it, the main loop takes it.
struct PendingText {
    std::mutex mutex;
    std::string text;

    /// Adds text, and returns whether it is the first since the last take().
    bool add(std::string_view piece) {
        const std::lock_guard lock(mutex);
        const bool isFirst = text.empty() && !piece.empty();
        text += piece;
        return isFirst;
    }
    std::string take() {
        const std::lock_guard lock(mutex);
        return std::exchange(text, {});
    }
};

} // namespace

const ChatState* AppModel::currentChat() const {
    if (!state().meeting) return nullptr;
    const auto chat = state().chats.find(state().meeting->id);
    return chat != state().chats.end() ? &chat->second : nullptr;
}

bool AppModel::canAsk(std::string_view text) const {
    const ChatState* chat = currentChat();
    return state().meeting && !(chat && chat->isAsking) && !trimmed(text).empty();
}

bool AppModel::ask(std::string_view typed) {
    const std::string question = trimmed(typed);
    if (!canAsk(question)) return false;
    Impl& impl = *impl_;
    const LavenaSettings& settings = state().settings;
    const Meeting meeting = *state().meeting;
    ChatState& chat = impl.state.chats.try_emplace(meeting.id, /*meetingId=*/meeting.id).first->second;
    const auto refuse = [&](std::string reason) {
        chat.items.push_back({platform::uuid(), ChatItem::Role::notice, std::move(reason)});
        impl.reportChange(chat);
        return false;
    };

    Engine engine;
    const ChatEngine chosen = settings.engine();
    if (const auto program = executable(chosen)) {
        if (state().cliPaths && !state().cliPaths->contains(std::string(rawValue(chosen))))
            return refuse(L::engineMissing(*program));
        engine = localProgram(chosen, impl.programFinder(chosen), impl.programModel(chosen));
    } else {
        // If the keyring hasn't been read yet, there may be a key. The task below then looks for it.
        if (impl.isKeyringRead && !state().hasAPIKey) return refuse(L::missingKey());
        ClaudeClient client = impl.services.claude;
        client.config.effort = settings.claudeEffort;
        engine = messagesAPI(impl.keychain, client);
    }

    const std::string answerId = platform::uuid();
    chat.items.push_back({platform::uuid(), ChatItem::Role::user, question});
    chat.items.push_back({.id = answerId, .role = ChatItem::Role::assistant, .text = "", .isFinal = false});
    chat.isAsking = true;
    impl.reportChange(chat);
    impl.pendingAnswers[meeting.id] = impl.background.run(
        [=, store = impl.store, session = chat.session, now = steadyNow(),
         onText = impl.answerReceiver(meeting.id, answerId)]() mutable {
            std::vector<Segment> segments;
            std::optional<Meeting> reloaded;
            try {
                segments = store->segments(meeting.id, session.lastSentSegmentId());
                reloaded = store->meeting(meeting.id);
            } catch (const StoreError&) {
                // Ask without new utterances. The answer may be in those sent with earlier questions.
            }
            const Meeting& latest = reloaded ? *reloaded : meeting;
            const double length = latest.endedAt.value_or(now) - latest.startedAt;
            // Speakers are labelled in Polish, whatever the language of the interface, because the prompt for
            // the engines explains the Polish labels.
            session.formatter = {Language::polish, store->speakers(meeting.id)};
            const auto messages = session.beginTurn(question, segments, length);
            session.formatter.speakers = {}; // the times of their words take a lot of memory
            Reply reply = engine(messages, onText);
            session.commit(std::move(reply.content));
            return Impl::Answer{std::move(session), std::move(reply.text), std::move(reply.usage)};
        },
        [&impl, id = meeting.id, answerId](const std::shared_future<Impl::Answer>& answer) {
            impl.handleAnswer(id, answerId, answer);
        });
    return true;
}

/// Returns a function to which the task passes the answer's text, piece by piece. It collects the pieces and
/// updates the chat every 0.08 seconds, because each update formats the whole answer again.
ClaudeClient::TextReceiver AppModel::Impl::answerReceiver(std::int64_t meetingId,
                                                          const std::string& answerId) {
    return [=, this, mailbox = background.mailbox,
            text = std::make_shared<PendingText>()](std::string_view piece) {
        if (!text->add(piece)) return; // the next update is already due, and will show this piece, too
        mailbox->after(0.08, [=, this] {
            ChatItem* answer = answerItem(meetingId, answerId);
            if (!answer || answer->isFinal) return;
            answer->text += text->take();
            reportChange(state.chats.at(meetingId));
        });
    };
}

/// Returns null if the meeting or the answer no longer exists.
ChatItem* AppModel::Impl::answerItem(std::int64_t meetingId, const std::string& answerId) {
    const auto chat = state.chats.find(meetingId);
    if (chat == state.chats.end()) return nullptr;
    const auto item = std::ranges::find(chat->second.items, answerId, &ChatItem::id);
    return item != chat->second.items.end() ? &*item : nullptr;
}

void AppModel::Impl::handleAnswer(std::int64_t meetingId, const std::string& answerId,
                                  const std::shared_future<Answer>& result) {
    ChatItem* item = answerItem(meetingId, answerId);
    if (!item) return;
    ChatState& chat = state.chats.at(meetingId);
    const auto replaceByNotice = [item](std::string reason) {
        // The notice gets a new id, so that text that arrives late isn't added to it.
        *item = {platform::uuid(), ChatItem::Role::notice, std::move(reason)};
    };
    const platform::Cancellation cancellation = pendingAnswers.extract(meetingId).mapped();
    try {
        if (cancellation.isCancelled()) throw platform::CancellationError();
        const Answer& answer = result.get();
        chat.session = answer.session;
        chat.usage = answer.usage;
        item->text = answer.text;
        item->isFinal = true;
    } catch (const platform::CancellationError&) {
        replaceByNotice(L::answerStopped());
    } catch (const std::exception& failure) {
        replaceByNotice(L::describe(failure));
    }
    chat.isAsking = false;
    reportChange(chat);
}

void AppModel::Impl::reportChange(ChatState& chat) {
    ++chat.version;
    changed(Change::chat);
}

void AppModel::cancelAsk() {
    if (!state().meeting) return;
    const auto answer = impl_->pendingAnswers.find(state().meeting->id);
    if (answer != impl_->pendingAnswers.end()) answer->second.cancel();
}

} // namespace lavena
