#pragma once
// A function written in script: {func add2 ($x $y) {+ $x $y}} makes one, an object of the main directory that
// every later {add2 1 2} reaches by its name.

#include "core/Object.h"

class DataFuncObj : public Yrn::Object {
public:
    static DataNode New(DataArray* command); // the script function "func"
    ~DataFuncObj() override;

    DataNode Handle(DataArray* message, bool warn) override;

private:
    explicit DataFuncObj(DataArray* definition);

    DataArray* mDefinition; // the whole "func" command
};
