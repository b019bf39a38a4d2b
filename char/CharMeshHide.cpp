#include "char/CharMeshHide.h"

#include "core/DataFunc.h"
#include "core/Dir.h"

#include <map>

const Messages<CharMeshHide> CharMeshHide::kMessages = {};

const Properties<CharMeshHide> CharMeshHide::kProperties = {
    {"flags", &CharMeshHide::mFlags},
    {"hides", &CharMeshHide::mHides},
};

void CharMeshHide::Init() {
    Yrn::Object::Register<CharMeshHide>();
    DataRegisterFunc("char_mesh_hide", [](DataArray* command) {
        HideAll(dynamic_cast<ObjectDir*>(command->GetObj(1)));
        return DataNode(0);
    });
}

// A part that several pieces list disappears when one of them says so.
void CharMeshHide::HideAll(ObjectDir* dir) {
    int covered = 0;
    for (ObjDirItr<CharMeshHide> piece(dir, true); piece; ++piece) covered |= piece->mFlags;
    std::map<RndDrawable*, int> parts;
    for (ObjDirItr<CharMeshHide> piece(dir, true); piece; ++piece)
        for (const Hide& hide : piece->mHides)
            if (hide.draw) parts[hide.draw] |= hide.flags;
    for (const auto& [draw, flags] : parts) draw->SetShowing(!(flags & covered));
}

bool PropSync(CharMeshHide::Hide& hide, DataNode& value, DataArray* path, int index, PropOp op) {
    static const Properties<CharMeshHide::Hide> sProperties = {
        {"draw", &CharMeshHide::Hide::draw},
        {"flags", &CharMeshHide::Hide::flags},
    };
    return sProperties.Sync(hide, value, path, index, op);
}

void CharMeshHide::SyncFields(Record& record, int) { record(mFlags, mHides); }

BinStream& operator<<(BinStream& stream, const CharMeshHide::Hide& hide) {
    return stream << hide.draw << hide.flags;
}
BinStream& operator>>(BinStream& stream, CharMeshHide::Hide& hide) {
    return stream >> hide.draw >> hide.flags;
}
