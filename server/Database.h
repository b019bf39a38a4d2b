#pragma once
// What must outlast the server, in one SQLite file. Every value is bound to a "?" of its statement and never
// becomes a part of the text.
//
//     struct Row { uint32_t mID; String mName; };
//     for (const Row& row : database.Select<Row>("SELECT id, name FROM account WHERE key = ?", key)) ...
//
// All statements since the last EndTransaction stand or fall together. Once one has failed, the others do
// nothing until then.

#include "middleware/duplication/Marshal.h"

#include <map>
#include <vector>

struct sqlite3;
struct sqlite3_stmt;

namespace LobbyServer {

class Database {
public:
    // ":memory:" for one that is gone in the end. A new file belongs to its owner alone.
    explicit Database(const char* path);
    ~Database();
    Database(const Database&) = delete;
    Database& operator=(const Database&) = delete;

    // False: it cannot be made, somebody else uses it, it is another kind of file, or a damaged one.
    bool IsOpen() const { return mIsOpen; }
    bool IsDamaged() const { return mIsDamaged; }

    // The text must be a literal: the statement is kept by its address.
    template <class... P> void Execute(const char* statement, const P&... parameters) {
        if (!Begin(statement)) return;
        (Bind(parameters), ...);
        while (Step()) {
        }
    }

    // A row is a record with a field for each column.
    template <class Row, class... P> std::vector<Row> Select(const char* statement, const P&... parameters) {
        std::vector<Row> rows;
        if (!Begin(statement)) return rows;
        (Bind(parameters), ...);
        while (Step()) {
            std::apply([&](auto&... fields) { (Read(fields), ...); },
                       Nimbrel::TieFields(rows.emplace_back()));
        }
        return rows;
    }

    bool HasFailed() const { return mHasFailed; }

    // Puts everything on the disk, or takes it all back. False when it was to be kept and could not.
    bool EndTransaction(bool keep);

private:
    void Examine();
    bool Begin(const char* statement);
    bool Step();
    void Check(int result);
    void Run(const char* statement); // outside of transactions

    void Bind(int64_t number);
    void Bind(const Nimbrel::String& text);
    void Bind(const Nimbrel::qBuffer& bytes);
    void Read(int64_t& number);
    void Read(Nimbrel::String& text);
    void Read(Nimbrel::qBuffer& bytes);
    template <std::integral T> void Read(T& number) {
        int64_t read;
        Read(read);
        number = T(read);
    }

    sqlite3* mDatabase = nullptr;
    std::map<const char*, sqlite3_stmt*> mStatements;
    sqlite3_stmt* mCurrent = nullptr;
    int mNextParameter = 0, mNextColumn = 0;
    bool mIsOpen = false;
    bool mIsDamaged = false;
    bool mIsInTransaction = false;
    bool mHasFailed = false;
};

} // namespace LobbyServer
