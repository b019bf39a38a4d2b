#pragma once
// A user's id with the platform's own online service. This platform has none, so an id only says whether it
// was ever filled in, and no two are the same.

class BinStream;

class OnlineID {
public:
    bool IsValid() const { return mValid; }
    void SetValid(bool valid) { mValid = valid; }
    bool operator==(const OnlineID&) const { return false; }

    friend BinStream& operator<<(BinStream& stream, const OnlineID& id);
    friend BinStream& operator>>(BinStream& stream, OnlineID& id);

private:
    bool mValid = false;
};
