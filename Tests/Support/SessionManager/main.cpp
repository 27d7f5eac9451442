#include <X11/ICE/ICElib.h>
#include <X11/ICE/ICEutil.h>
#include <X11/SM/SMlib.h>

#include <cstdio>
#include <cstdlib>
#include <iostream>
#include <poll.h>
#include <string>
#include <unistd.h>
#include <vector>

extern "C" int _IceTransNoListen(const char* protocol); // in no header, but all managers call it

namespace {

SmsConn program = nullptr;

void note(const std::string& line) {
    std::puts(line.c_str());
    std::fflush(stdout);
}

Status acceptProgram(SmsConn connection, SmPointer, unsigned long* mask, SmsCallbacks* calls, char**) {
    program = connection;
    calls->register_client.callback = [](SmsConn, SmPointer, char*) -> Status {
        char* id = SmsGenerateClientID(program);
        const Status isGiven = SmsRegisterClientReply(program, id);
        std::free(id);
        note("is there");
        return isGiven;
    };
    calls->interact_request.callback = [](SmsConn, SmPointer, int) {
        note("asks");
        SmsInteract(program);
    };
    calls->interact_done.callback = [](SmsConn, SmPointer, Bool stays) { note(stays ? "stays" : "agrees"); };
    calls->save_yourself_done.callback = [](SmsConn, SmPointer, Bool) {
        note("is ready");
        SmsSaveComplete(program);
    };
    calls->close_connection.callback = [](SmsConn, SmPointer, int, char**) { note("leaves"); };
    calls->set_properties.callback = [](SmsConn, SmPointer, int count, SmProp** properties) {
        for (int i = 0; i < count; ++i) {
            if (properties[i]->name == std::string(SmRestartStyleHint) &&
                *static_cast<char*>(properties[i]->vals->value) == SmRestartNever)
                note("won't be restored");
            SmFreeProperty(properties[i]);
        }
        std::free(properties);
    };
    calls->delete_properties.callback = [](SmsConn, SmPointer, int count, char** names) {
        SmFreeReasons(count, names); // frees any list of strings
    };
    *mask = SmsRegisterClientProcMask | SmsInteractRequestProcMask | SmsInteractDoneProcMask |
            SmsSaveYourselfDoneProcMask | SmsCloseConnectionProcMask | SmsSetPropertiesProcMask |
            SmsDeletePropertiesProcMask;
    return 1;
}

void execute(const std::string& order) {
    note(order);
    if (order == "end") SmsSaveYourself(program, SmSaveGlobal, True, SmInteractStyleAny, False);
    if (order == "save") SmsSaveYourself(program, SmSaveBoth, False, SmInteractStyleAny, False);
    if (order == "cancel") SmsShutdownCancelled(program);
    if (order == "die") SmsDie(program);
}

} // namespace

/// A session manager for a single program. Follows the orders on its standard input, line by line. To the
/// file named by the first argument it writes its address, then each order and the program's replies. With a
/// second argument it refuses every connection.
int main(int count, char** arguments) {
    const IceHostBasedAuthProc anybody = [](char*) -> Bool { return True; };
    const IceHostBasedAuthProc nobody = [](char*) -> Bool { return False; };
    const auto isWelcome = count == 2 ? anybody : nobody;
    if (!std::freopen(arguments[1], "w", stdout)) return EXIT_FAILURE;
    int sockets = 0;
    IceListenObj* listeners = nullptr;
    char error[256] = "";
    _IceTransNoListen("tcp");
    if (!SmsInitialize("test", "1", acceptProgram, nullptr, isWelcome, sizeof error, error) ||
        !IceListenForConnections(&sockets, &listeners, sizeof error, error)) {
        std::fputs(error, stderr);
        return EXIT_FAILURE;
    }
    IceSetIOErrorHandler([](IceConn) {});
    // In this order: standard input, the listeners, the connections.
    std::vector<pollfd> watched{{STDIN_FILENO, POLLIN, 0}};
    for (int i = 0; i < sockets; ++i) {
        IceSetHostBasedAuthProc(listeners[i], isWelcome);
        watched.push_back({IceGetListenConnectionNumber(listeners[i]), POLLIN, 0});
    }
    char* address = IceComposeNetworkIdList(sockets, listeners);
    note(address);
    std::free(address);

    std::vector<IceConn> connections;
    std::setvbuf(stdin, nullptr, _IONBF, 0); // poll() wouldn't see a line that is already buffered
    for (std::string order;;) {
        poll(watched.data(), watched.size(), -1);
        for (int i = 0; i < sockets; ++i) {
            IceAcceptStatus status;
            if (!watched[std::size_t(i) + 1].revents) continue;
            connections.push_back(IceAcceptConnection(listeners[i], &status));
            watched.push_back({IceConnectionNumber(connections.back()), POLLIN, 0});
        }
        for (std::size_t i = 0; i < connections.size(); ++i) {
            pollfd& connection = watched[std::size_t(sockets) + 1 + i];
            if (connection.revents &&
                IceProcessMessages(connections[i], nullptr, nullptr) != IceProcessMessagesSuccess)
                connection.fd = -1;
        }
        // Standard input comes last, so that the program's earlier replies are noted before the next order.
        if (watched[0].revents) {
            if (!std::getline(std::cin, order)) break;
            execute(order);
        }
    }
    IceFreeListenObjs(sockets, listeners); // also deletes their socket files
}
