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

/// The SQLite layer beneath TranscriptStore, for this library only. Everything here throws StoreError with
/// SQLite's message. Opening a database also throws platform::FileError.
namespace lavena {

/// A connection to an SQLite database. The caller must hold `mutex` while using it.
class Database {
public:
    Database(const platform::Path& path, bool readOnly);

    std::mutex mutex;

    bool isReadOnly() const; ///< true also if the file isn't writable
    /// Must be called before each use. SQLite doesn't notice other programs' changes to a file that is open
    /// as immutable, so this reopens such a file.
    void reopenIfImmutable();

    void execute(const char* sql);
    /// Executes a script. While the database is busy, repeats it for up to two seconds, so it must be safe to
    /// run the script twice. SQLite itself doesn't wait while another program sets the journal mode of a new
    /// file.
    void executeWithRetry(const char* sql);
    std::int64_t lastInsertedId() const;

    /// Runs `body` in a transaction. If it throws, nothing that it wrote is kept.
    void transaction(const std::function<void()>& body) { run("BEGIN IMMEDIATE", body); }
    /// Runs `body` with a consistent view of the database, whatever other programs write meanwhile.
    void snapshot(const std::function<void()>& body) { run("BEGIN", body); }

private:
    friend class Statement;
    void open(const std::string& name, int flags);
    void openForReading();
    void run(const char* beginStatement, const std::function<void()>& body);
    [[noreturn]] void fail() const;

    struct Close {
        void operator()(sqlite3* handle) const;
    };
    const platform::Path path_;
    std::unique_ptr<sqlite3, Close> handle_;
    bool isImmutable_ = false;
};

/// A value for a "?" in an SQL statement.
using Argument = std::variant<std::int64_t, double, std::string_view>;

/// An SQL statement. The arguments replace its "?" in order. Columns are numbered from 0.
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
