#include "LavenaCore/Storage/Database.h"

#include "LavenaCore/Storage/TranscriptStore.h"
#include "LavenaCore/Transcripts/TextFolding.h"
#include "Platform/Net/Url.h"
#include "Platform/System/Date.h"
#include "Platform/System/Files.h"
#include "Platform/Tasks/Cancellation.h"
#include "Platform/Text/Utf8.h"

#include <cerrno>
#include <sqlite3.h>

namespace lavena {

namespace {

constexpr int busyMilliseconds = 2000; // how long to wait for other programs that use the file

/// Implements the SQL function lavena_fold(text), which removes case and accents, see TextFolding.
void fold(sqlite3_context* context, int count, sqlite3_value** values) {
    const auto* text = count == 1 ? reinterpret_cast<const char*>(sqlite3_value_text(values[0])) : nullptr;
    if (!text) return sqlite3_result_null(context);
    try {
        const std::string folded = TextFolding::fold(text);
        sqlite3_result_text64(context, folded.data(), folded.size(), SQLITE_TRANSIENT, SQLITE_UTF8);
    } catch (...) {
        // Exceptions mustn't pass through SQLite. Too little memory is the only possible cause.
        sqlite3_result_error_nomem(context);
    }
}

} // namespace

void Database::Close::operator()(sqlite3* handle) const { sqlite3_close(handle); }
void Statement::Finalize::operator()(sqlite3_stmt* statement) const { sqlite3_finalize(statement); }

Database::Database(const platform::Path& path, bool readOnly) : path_(path) {
    if (!readOnly && path.has_parent_path()) platform::files::createFolder(path.parent_path());
    const bool isNew = !platform::files::exists(path);
    if (!readOnly) open(path, SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE);
    // SQLite also opens a file to which it can't write.
    if (readOnly || isReadOnly()) {
        openForReading();
    } else if (isNew) {
        // Meetings are private, but SQLite creates files that others can read. A failure is ignored, because
        // some disks have no permissions.
        std::error_code ignored;
        std::filesystem::permissions(
            path, std::filesystem::perms::owner_read | std::filesystem::perms::owner_write, ignored);
    }
}

void Database::open(const std::string& name, int flags) {
    sqlite3* handle = nullptr;
    const int result = sqlite3_open_v2(name.c_str(), &handle, flags | SQLITE_OPEN_FULLMUTEX, nullptr);
    handle_.reset(handle);
    if (result != SQLITE_OK)
        throw StoreError(StoreError::Case::open, handle ? sqlite3_errmsg(handle) : "unknown");
    sqlite3_busy_timeout(handle, busyMilliseconds);
    sqlite3_create_function_v2(handle, "lavena_fold", 1, SQLITE_UTF8 | SQLITE_DETERMINISTIC, nullptr, fold,
                               nullptr, nullptr, nullptr);
}

/// Opens the database for reading. Even then, SQLite creates files beside it for the first query. If it
/// can't, the database is opened as immutable, which needs no such files. That isn't done if there is a
/// journal ("-wal"), because the latest transcripts are in the journal and would be missing.
void Database::openForReading() {
    open(path_, SQLITE_OPEN_READONLY);
    const char* anyQuery = "SELECT 1 FROM sqlite_master LIMIT 1";
    isImmutable_ = sqlite3_exec(handle_.get(), anyQuery, nullptr, nullptr, nullptr) == SQLITE_CANTOPEN &&
                   !platform::files::exists(path_.string() + "-wal");
    if (isImmutable_)
        open(platform::Url::ofFile(std::filesystem::absolute(path_).string()) + "?immutable=1",
             SQLITE_OPEN_READONLY | SQLITE_OPEN_URI);
}

bool Database::isReadOnly() const { return sqlite3_db_readonly(handle_.get(), "main") == 1; }

void Database::reopenIfImmutable() {
    if (isImmutable_) openForReading(); // or SQLite wouldn't notice other programs' changes
}

void Database::execute(const char* sql) {
    if (sqlite3_exec(handle_.get(), sql, nullptr, nullptr, nullptr) != SQLITE_OK) fail();
}

void Database::executeWithRetry(const char* sql) {
    const double deadline = platform::clocks::steadySeconds() + busyMilliseconds / 1000.0;
    while (true) {
        try {
            return execute(sql);
        } catch (const StoreError&) {
            const bool isBusy = sqlite3_errcode(handle_.get()) == SQLITE_BUSY;
            // End the transaction that the script may have begun.
            sqlite3_exec(handle_.get(), "ROLLBACK", nullptr, nullptr, nullptr);
            if (!isBusy || platform::clocks::steadySeconds() >= deadline) throw;
        }
        platform::sleepSeconds(0.01);
    }
}

void Database::run(const char* beginStatement, const std::function<void()>& body) {
    execute(beginStatement);
    try {
        body();
        execute("COMMIT");
    } catch (...) {
        // This fails if SQLite has already rolled back on its own, which doesn't matter. The caller gets the
        // original exception.
        sqlite3_exec(handle_.get(), "ROLLBACK", nullptr, nullptr, nullptr);
        throw;
    }
}

std::int64_t Database::lastInsertedId() const { return sqlite3_last_insert_rowid(handle_.get()); }

void Database::fail() const {
    const int error = sqlite3_errcode(handle_.get());
    // SQLite reports a full disk as such only if a write fails with ENOSPC. Failures of other operations, and
    // an exceeded quota, are reported as I/O errors.
    const int reason = error == SQLITE_IOERR ? sqlite3_system_errno(handle_.get()) : 0;
    const bool isFull = error == SQLITE_FULL || reason == ENOSPC || reason == EDQUOT;
    throw StoreError(isFull ? StoreError::Case::full : StoreError::Case::sqlite,
                     sqlite3_errmsg(handle_.get()));
}

Statement::Statement(Database& database, const std::string& sql, const std::vector<Argument>& arguments)
    : database_(database) {
    sqlite3_stmt* statement = nullptr;
    // The length of -1 means that the text ends with a null character.
    if (sqlite3_prepare_v2(database.handle_.get(), sql.c_str(), -1, &statement, nullptr) != SQLITE_OK)
        database.fail();
    statement_.reset(statement);
    int parameter = 0;
    for (const Argument& argument : arguments) {
        ++parameter;
        if (auto* integer = std::get_if<std::int64_t>(&argument))
            sqlite3_bind_int64(statement, parameter, *integer);
        else if (auto* real = std::get_if<double>(&argument))
            sqlite3_bind_double(statement, parameter, *real);
        else if (auto* text = std::get_if<std::string_view>(&argument))
            // A null pointer would be stored as NULL, not as an empty text.
            sqlite3_bind_text64(statement, parameter, text->data() ? text->data() : "", text->size(),
                                SQLITE_TRANSIENT, SQLITE_UTF8);
    }
}

bool Statement::step() {
    const int result = sqlite3_step(statement_.get());
    if (result != SQLITE_ROW && result != SQLITE_DONE) database_.fail();
    return result == SQLITE_ROW;
}

bool Statement::isNull(int column) const {
    return sqlite3_column_type(statement_.get(), column) == SQLITE_NULL;
}

std::int64_t Statement::integer(int column) const { return sqlite3_column_int64(statement_.get(), column); }

double Statement::real(int column) const { return sqlite3_column_double(statement_.get(), column); }

std::string Statement::text(int column) const {
    const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(statement_.get(), column));
    if (!text) return {};
    return platform::utf8::repaired(
        {text, static_cast<std::size_t>(sqlite3_column_bytes(statement_.get(), column))});
}

} // namespace lavena
