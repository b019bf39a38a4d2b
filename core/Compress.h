#pragma once
// Deflate without any header, for data whose sizes are stored elsewhere.

// False when the result has no room or the data is damaged. dstLen is the room, then the length produced.
bool CompressMem(const void* src, int srcLen, void* dst, int& dstLen);
bool DecompressMem(const void* src, int srcLen, void* dst, int& dstLen);
