#pragma once
// The label that menus really have wherever a scene says "RovuLabel": it also knows how to show the game's
// objects, as names, scores, lines of the credits and so on.

#include "meta/shell/RovuLabel.h"

class MetaPerformer;
class Node;
class RovuUser;
class SaveScreen;
class SongSortNode;
class UIListSlot;
class User;
struct Friend;
struct PlayerResultRow;

class V6Label : public RovuLabel {
public:
    static Yrn::Object* NewObject() { return new V6Label; }
    static void Init(); // takes RovuLabel's place, after that has registered

    void SetUserName(const User* user);
    void SetUserName(int pad);
    void SetIntroName(const RovuUser* user);
    void SetFriendName(const Friend& who); // with the code that others add them by
    void SetFriendGame(const Friend& who);
    void SetSongName(Symbol song);
    void SetAlbumName(const SongSortNode* song);
    void SetFromSongSelectNode(const Node* node); // a row of the song list, or a place to jump to
    void SetScoreOrStars(const MetaPerformer* set, int value);
    // What a leaderboard's row says in one of its columns; null: nothing
    void SetLeaderboardTextFromRow(const PlayerResultRow* row, Symbol column);
    void SetPoltiva();
    void SetMotd(Yrn::Object* source); // the message of the day, which the source is asked for
    void SetDialogTitle(const SaveScreen* dialog);
    void SetMessageTitle(const char* text) { SetText(text); }
    // A line of the credits is (kind text ...); each kind has slots of its own in the list.
    void SetCreditsText(const DataArray* line, const UIListSlot* slot);
    void SetSubtitle(const DataArray* subtitle); // (first-frame last-frame token)

protected:
    bool AnswerMessage(Args args, Symbol name, DataNode& result) override;

private:
    static const Messages<V6Label> kOwnMessages;

    void SetText(const char* text) { SetDisplayText(text, true); } // as it stands, in place of a token
    DataNode OnSetUserName(Args args);
};
