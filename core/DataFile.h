#pragma once
// Script files: reading their text and their compiled form, and writing text. Every read says how far its
// bytes are trusted; one table (in DataFile.cpp) holds what each degree of trust allows.

#include "core/DataArray.h"

class BinStream;

enum class ScriptTrust {
    kDisc,         // the game's own scripts: everything, directives and macros included
    kObjectRecord, // arrays inside object files: values that may hold commands, but nothing that acts on
                   // loading
    kOutside,      // downloads, internal storage, network: plain data only
};

// Script files of the disc are read in their compiled form, gen/name.dtb beside name.dta. Null when there is
// none. While a batch is open, a file read twice is read once and shared.
DataArray* DataReadFile(const char* path, bool fail);
void BeginDataRead();
void FinishDataRead();
const char* CachedDataFile(const char* path, bool& binary);

// Script text. The array's file is the stream's name. Null when the text holds what its trust forbids.
DataArray* DataReadStream(BinStream* stream, ScriptTrust trust);
DataArray* DataReadString(const char* text, ScriptTrust trust);

// Writes the nodes from first on as text, a line each; a null path writes to the debug output.
void DataWriteFile(const char* path, const DataArray* array, int first);

// An optional array in binary form: a byte that tells whether there is one, then its record. Reading answers
// null for none and for a record that is broken or holds what its trust forbids; the stream's fail flag tells
// them apart. `>>` trusts nothing.
BinStream& operator<<(BinStream& stream, const DataArray* array);
BinStream& operator>>(BinStream& stream, DataArray*& array);
DataArray* DataReadRecord(BinStream& stream, ScriptTrust trust, Symbol file = Symbol());

// Merging by tag. DataMergeTags adds the tagged arrays that dest lacks; DataReplaceTags gives src's arrays
// the content of dest's and shares them, so that whoever holds an array of src sees the new content.
void DataMergeTags(DataArray* dest, DataArray* src);
void DataReplaceTags(DataArray* dest, DataArray* src);
