#include "server/Database.h"

#include <sqlite3.h>

#include <fcntl.h>
#include <unistd.h>

#include <cstdio>
#include <cstring>

namespace LobbyServer {

using Nimbrel::qBuffer;
using Nimbrel::String;

// The names of accounts are equal whatever their case; ids of accounts and messages are never given again.
static constexpr const char* kTables = R"(
    CREATE TABLE IF NOT EXISTS account (
        id INTEGER PRIMARY KEY AUTOINCREMENT, name TEXT NOT NULL UNIQUE COLLATE NOCASE,
        key BLOB NOT NULL, token BLOB NOT NULL UNIQUE, hardcore INTEGER NOT NULL DEFAULT 0);
    INSERT INTO sqlite_sequence (name, seq)
        SELECT 'account', 999 WHERE NOT EXISTS (SELECT * FROM sqlite_sequence WHERE name = 'account');
    CREATE TABLE IF NOT EXISTS friend (
        owner INTEGER NOT NULL, other INTEGER NOT NULL, PRIMARY KEY (owner, other)) WITHOUT ROWID;
    CREATE TABLE IF NOT EXISTS message (
        id INTEGER PRIMARY KEY AUTOINCREMENT, recipient INTEGER NOT NULL, sender INTEGER NOT NULL,
        body TEXT NOT NULL, time INTEGER NOT NULL, UNIQUE (recipient, sender));
    CREATE TABLE IF NOT EXISTS score (
        arrival INTEGER PRIMARY KEY AUTOINCREMENT, song TEXT NOT NULL, type INTEGER NOT NULL,
        account INTEGER NOT NULL, score INTEGER NOT NULL, difficulty INTEGER NOT NULL,
        players INTEGER NOT NULL, UNIQUE (song, type, account));
)";

Database::Database(const char* path) {
    if (std::strcmp(path, ":memory:") != 0) {
        const int file = open(path, O_CREAT | O_RDWR | O_CLOEXEC, 0600);
        if (file >= 0) close(file);
    }
    Check(sqlite3_open_v2(path, &mDatabase, SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE, nullptr));
    Run("PRAGMA locking_mode = EXCLUSIVE");
    Run("PRAGMA journal_mode = WAL");
    Run("PRAGMA synchronous = FULL"); // what is committed survives a power cut as well
    Examine();
    Run(kTables);
    mIsOpen = !mHasFailed;
}

// Of a damaged file, some rows can be read and others not; whoever went on with it would lose more.
void Database::Examine() {
    struct Finding {
        String mText;
    };
    for (const auto& [text] : Select<Finding>("PRAGMA integrity_check(1)")) {
        if (text == "ok") continue;
        std::fprintf(stderr, "Database: %s\n", text.c_str());
        mIsDamaged = mHasFailed = true;
    }
    const bool isSound = EndTransaction(true);
    mHasFailed = !isSound; // for good
}

Database::~Database() {
    if (mIsInTransaction) EndTransaction(false);
    for (const auto& [text, statement] : mStatements) sqlite3_finalize(statement);
    sqlite3_close(mDatabase);
}

void Database::Check(int result) {
    if (result == SQLITE_OK || result == SQLITE_ROW || result == SQLITE_DONE) return;
    if (!mHasFailed) std::fprintf(stderr, "Database: %s\n", sqlite3_errmsg(mDatabase));
    mIsDamaged |= result == SQLITE_CORRUPT;
    mHasFailed = true;
}

void Database::Run(const char* statement) {
    if (!mHasFailed) Check(sqlite3_exec(mDatabase, statement, nullptr, nullptr, nullptr));
}

// ---- Transactions

bool Database::EndTransaction(bool keep) {
    if (mIsInTransaction) {
        if (keep) Run("COMMIT");
        if (!sqlite3_get_autocommit(mDatabase))
            sqlite3_exec(mDatabase, "ROLLBACK", nullptr, nullptr, nullptr);
        mIsInTransaction = false;
    }
    return !std::exchange(mHasFailed, false) || !keep;
}

// ---- Statements

bool Database::Begin(const char* text) {
    if (!mIsInTransaction) {
        Run("BEGIN");
        mIsInTransaction = true;
    }
    sqlite3_stmt*& statement = mStatements[text];
    if (!mHasFailed && !statement) Check(sqlite3_prepare_v2(mDatabase, text, -1, &statement, nullptr));
    mCurrent = statement;
    mNextParameter = 1; // SQLite counts them from there
    return !mHasFailed;
}

// True when there is a row to read.
bool Database::Step() {
    const int result = mHasFailed ? SQLITE_ERROR : sqlite3_step(mCurrent);
    Check(result);
    mNextColumn = 0;
    if (result == SQLITE_ROW) return true;
    sqlite3_reset(mCurrent);
    return false;
}

void Database::Bind(int64_t number) { Check(sqlite3_bind_int64(mCurrent, mNextParameter++, number)); }
void Database::Bind(const String& text) {
    Check(sqlite3_bind_text(mCurrent, mNextParameter++, text.data(), int(text.size()), SQLITE_TRANSIENT));
}
void Database::Bind(const qBuffer& bytes) {
    Check(sqlite3_bind_blob(mCurrent, mNextParameter++, bytes.data(), int(bytes.size()), SQLITE_TRANSIENT));
}

void Database::Read(int64_t& number) { number = sqlite3_column_int64(mCurrent, mNextColumn++); }
void Database::Read(String& text) {
    const auto* bytes = reinterpret_cast<const char*>(sqlite3_column_text(mCurrent, mNextColumn));
    text.assign(bytes ? bytes : "", sqlite3_column_bytes(mCurrent, mNextColumn++));
}
void Database::Read(qBuffer& bytes) {
    const auto* blob = static_cast<const uint8_t*>(sqlite3_column_blob(mCurrent, mNextColumn));
    bytes.assign(blob, blob + sqlite3_column_bytes(mCurrent, mNextColumn++));
}

} // namespace LobbyServer
