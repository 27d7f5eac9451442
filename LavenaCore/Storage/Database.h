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

/// SQLite behind TranscriptStore; no other library reads this. All of it throws StoreError with SQLite's
/// message.
namespace lavena {

/// An open connection. Whoever uses it holds its mutex.
class Database {
public:
    Database(const platform::Path& path, bool readOnly);

    std::mutex mutex;

    bool isReadOnly() const; ///< also where the file can't be written
    /// Before each use. Where SQLite can't notice that others have written, the file is opened anew.
    void refresh();

    void execute(const char* sql);
    /// Tries a script again that may run twice: while another program changes a new file's journal, SQLite
    /// refuses at once instead of waiting.
    void executeWhenFree(const char* sql);
    std::int64_t lastInsertedId() const;

    /// All that `body` writes, or nothing.
    void transaction(const std::function<void()>& body) { run("BEGIN IMMEDIATE", body); }
    /// What `body` reads is of one moment, whatever other programs write meanwhile.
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
    bool isFrozen_ = false; ///< opened as a file that nobody changes
};

using Argument = std::variant<std::int64_t, double, std::string_view>;

/// One statement with its arguments; finalised by its destructor.
class Statement {
public:
    Statement(Database& database, const std::string& sql, const std::vector<Argument>& arguments = {});

    /// Moves to the next row; false behind the last one.
    bool step();
    void run() {
        while (step()) {
        }
    }

    bool isNull(int column) const;
    std::int64_t integer(int column) const;
    double real(int column) const;
    std::string text(int column) const; ///< repaired where it is no UTF-8

private:
    struct Finalize {
        void operator()(sqlite3_stmt* statement) const;
    };
    Database& database_;
    std::unique_ptr<sqlite3_stmt, Finalize> statement_;
};

} // namespace lavena
