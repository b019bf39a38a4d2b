#pragma once
// Tells whether data files are what the program was released with, by a table of SHA-1 digests that start-up
// hands in.

struct FileChecksum {
    const char* mFile;
    unsigned char mDigest[20];
};

// The table must live as long as the program. Without one nothing is checked.
void SetFileChecksumData(const FileChecksum* table, int count);
bool HasFileChecksumData();

// Called when a file is not in the table or differs from it.
void SetChecksumErrorCallback(void (*callback)(const char* file));

class StreamChecksum {
public:
    StreamChecksum();
    ~StreamChecksum();
    StreamChecksum(const StreamChecksum&) = delete;
    StreamChecksum& operator=(const StreamChecksum&) = delete;

    // False, and reported, when the table has no such file.
    bool Begin(const char* file);
    void Update(const unsigned char* data, unsigned size);
    void End();
    // After End: whether the digest is the table's. Reported when it is not.
    bool Validate();

private:
    struct Hash;
    Hash* mHash;
    const FileChecksum* mEntry = nullptr;
    unsigned char mDigest[20] = {};
};
