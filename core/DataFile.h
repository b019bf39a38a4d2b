#pragma once
// Script files: reading their text and their compiled form, and writing both. Every read says how far its
// bytes are trusted (ScriptTrust.h); what is broken or not allowed gives no array and a notice that names the
// file.

#include "core/DataArray.h"
#include "core/ScriptTrust.h"

class BinStream;

// The game's own script files are read in their compiled form, gen/name.dtb beside name.dta. Null when there
// is none. While a batch is open, a file read twice is read once and shared.
DataArray* DataReadFile(const char* path);
void BeginDataRead();
void FinishDataRead();
const char* CachedDataFile(const char* path, bool& binary);
// Downloads and internal storage (dlc/ and nand/) are outside.
ScriptTrust DataTrustOf(const char* path);

// Script text. The array's file is the stream's name.
DataArray* DataReadStream(BinStream* stream, ScriptTrust trust);
DataArray* DataReadString(const char* text, ScriptTrust trust);

// Writes the nodes from first on as text, a line each; a null path writes to the debug output.
void DataWriteFile(const char* path, const DataArray* array, int first);

// An optional array in the binary form: a byte that tells whether there is one, then its record. Reading
// answers null for none; a broken or forbidden record also fails the stream. `>>` trusts nothing.
BinStream& operator<<(BinStream& stream, const DataArray* array);
BinStream& operator>>(BinStream& stream, DataArray*& array);
DataArray* DataReadRecord(BinStream& stream, ScriptTrust trust, Symbol file = Symbol());

// Compiling script text: the source keeps its directives and macros as nodes, for whoever loads the file.
DataArray* DataReadSource(BinStream* stream);
void DataWriteCompiled(BinStream& stream, const DataArray* source);
DataArray* DataReadCompiled(BinStream& stream, ScriptTrust trust, Symbol file);

// Merging by tag. DataMergeTags adds the tagged arrays that dest lacks; DataReplaceTags gives src's arrays
// the content of dest's and shares them, so that whoever holds an array of src sees the new content.
void DataMergeTags(DataArray* dest, DataArray* src);
void DataReplaceTags(DataArray* dest, DataArray* src);

// For the readers: the notice about what ended a read.
void DataReportFault(Symbol file, int line, const char* fault);
