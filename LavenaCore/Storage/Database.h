#pragma once

#include "Platform/System/Path.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

struct sqlite3;
struct sqlite3_stmt;

/// The SQLite layer beneath TranscriptStore; no other library includes this header. Everything in it throws
/// StoreError with SQLite's message.
namespace lavena {

/// An open connection. The caller holds `mutex` while using it.
class Database {
public:
    Database(const platform::Path& path, bool readOnly);

    std::mutex mutex;

    bool isReadOnly() const; ///< true also if the file isn't writable
    /// To be called before each use. Reopens the file if SQLite can't notice other programs' changes to it.
    void refresh();

    void execute(const char* sql);
    /// Runs a script that may safely run twice, and retries while the database is busy: SQLite fails at once,
    /// instead of waiting, while another program sets the journal mode of a new file.
    void executeWithRetry(const char* sql);
    std::int64_t lastInsertedId() const;

    /// Commits everything that `body` writes, or nothing.
    void transaction(const std::function<void()>& body) { run("BEGIN IMMEDIATE", body); }
    /// Gives `body` a consistent view of the database, whatever other programs write meanwhile.
    void snapshot(const std::function<void()>& body) { run("BEGIN", body); }

private:
    friend class Statement;
    void open(const std::string& name, int flags);
    void openForReading();
    void run(const char* begin, const std::function<void()>& body);
    [[noreturn]] void fail() const;

    struct Close {
        void operator()(sqlite3* handle) const;
    };
    const platform::Path path_;
    std::unique_ptr<sqlite3, Close> handle_;
    bool isImmutable_ = false;
};

using Argument = std::variant<std::int64_t, double, std::string_view>;

/// One statement with its arguments; finalised by its destructor.
class Statement {
public:
    Statement(Database& database, const std::string& sql, const std::vector<Argument>& arguments = {});

    /// Moves to the next row. Returns false after the last one.
    bool step();
    void run() {
        while (step()) {
        }
    }

    bool isNull(int column) const;
    std::int64_t integer(int column) const;
    double real(int column) const;
    std::string text(int column) const; ///< invalid UTF-8 is repaired

private:
    struct Finalize {
        void operator()(sqlite3_stmt* statement) const;
    };
    Database& database_;
    std::unique_ptr<sqlite3_stmt, Finalize> statement_;
};

} // namespace lavena
