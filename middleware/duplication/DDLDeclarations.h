#pragma once

// The classes of duplicated objects, in sets that a program declares before its stations meet. All stations
// must declare the same ones in the same order: the numbers of classes and methods travel in every message.

#include "middleware/duplication/DOFace.h"

namespace Nimbrel {

class DDLDeclarations {
public:
    struct Class {
        uint32_t mOffset; // from the set's first number
        const DOFace* mFace;
        DOHandle* mWellKnown = nullptr; // set to the handle of the one object that there is of this class
    };

    // Takes `size` numbers, whether there are classes for them or not.
    DDLDeclarations(bool isCore, uint32_t size, std::vector<Class> classes);
    ~DDLDeclarations();
    DDLDeclarations(const DDLDeclarations&) = delete;
    DDLDeclarations& operator=(const DDLDeclarations&) = delete;

    void Register(); // the latest is loaded first; before each facade, which adds the middleware's own

    // Each facade loads them, and unloads them at its end; the first and the last do it.
    static void LoadAll();
    static void UnloadAll();

    // Whether there can be such an object. One that there is one of has its own handle.
    static bool MayExist(DOHandle object);

    static uint32_t GetFirstUserClassID();                 // those below are the middleware's
    static const std::vector<const DOFace*>& GetClasses(); // by number; null where there is none

private:
    void Load();

    const bool mIsCore;
    const uint32_t mSize;
    const std::vector<Class> mClasses;
};

// The handles of objects of which a session has just one.
class WKHandle {
public:
    static bool IsAWKHandle(DOHandle object);
    static bool AtLeastOneCreated(); // this station is in a session, or on its way
    static bool AllInDOS();          // it has them all
};

} // namespace Nimbrel
