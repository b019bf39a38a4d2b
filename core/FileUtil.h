#pragma once
// Paths as text. Data files live in one tree of relative paths with forward slashes, whatever the disc,
// downloads and storage behind it are called on the host. A path that is returned stays valid until its
// thread has asked for sixteen more.

// ---- The roots: of the data files, of the program's own files and of the file system.

const char* FileRoot();
const char* FileExecRoot();
const char* FileSystemRoot();

// ---- Parts of a path

// The folder: ".", when there is none.
const char* FileGetPath(const char* path);
// The file's name with its extension, without it, and the extension alone.
const char* FileGetName(const char* path);
const char* FileGetBase(const char* path);
const char* FileGetExt(const char* path);

// ---- Building paths

// The path, made part of the root's folder unless it is absolute, without "." and inner "..".
const char* FileMakePath(const char* root, const char* path);
// The path as seen from the root's folder.
const char* FileRelativePath(const char* root, const char* path);
// The path with its language folder changed to the current language's. Uses the buffer if there is one, which
// must have room for the path.
const char* FileLocalize(const char* path, char* buffer);
// Forward slashes and small letters, in place.
void FileNormalizePath(char* path);
// Whether a name fits a pattern with "*" and "?", ignoring case.
bool FileMatch(const char* name, const char* pattern);

// ---- Where a path leads

// Whether it belongs to downloaded content, which is trusted less than the disc.
bool FileIsDownloaded(const char* path);
// Whether it lies in the folder or below.
bool FileIsInside(const char* folder, const char* path);
