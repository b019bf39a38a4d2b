#include "middleware/duplication/DDLDeclarations.h"

#include "middleware/duplication/DuplicatedObject.h"

#include <algorithm>

namespace Nimbrel {

namespace {

struct Declared {
    uint32_t mUsers = 0;
    std::vector<const DOFace*> mClasses;
    std::vector<DOHandle> mWellKnown;
    std::vector<std::pair<String, uint16_t>> mMethods;
    uint32_t mFirstUserClassID = 0;
};
Declared gDeclared;

std::vector<DDLDeclarations*>& Sets() {
    static std::vector<DDLDeclarations*> sets;
    return sets;
}

// Methods of one name share a number.
uint16_t AssignMethodID(const char* name) {
    const auto known = std::ranges::find(gDeclared.mMethods, name, &std::pair<String, uint16_t>::first);
    if (known != gDeclared.mMethods.end()) return known->second;
    gDeclared.mMethods.emplace_back(name, uint16_t(gDeclared.mMethods.size() + 1));
    return gDeclared.mMethods.back().second;
}

void AssignMethodIDs(const DOFace* face) {
    if (!face) return;
    AssignMethodIDs(face->mParent);
    for (const MethodFace& method : face->mMethods) *method.mID = AssignMethodID(method.mName);
}

} // namespace

// ---- DDLDeclarations

// The list is made before any set, and outlives them all.
DDLDeclarations::DDLDeclarations(bool isCore, uint32_t size, std::vector<Class> classes)
    : mIsCore(isCore), mSize(size), mClasses(std::move(classes)) {
    Sets();
}

DDLDeclarations::~DDLDeclarations() { std::erase(Sets(), this); }

void DDLDeclarations::Register() {
    if (gDeclared.mUsers > 0) return; // they are loaded
    std::erase(Sets(), this);
    Sets().push_back(this);
}

void DDLDeclarations::LoadAll() {
    if (gDeclared.mUsers++ > 0) return;
    constexpr uint32_t kFirstClassID = 2;
    gDeclared.mClasses.resize(kFirstClassID);
    for (auto set = Sets().rbegin(); set != Sets().rend(); ++set) (*set)->Load();
}

void DDLDeclarations::UnloadAll() {
    if (--gDeclared.mUsers == 0) gDeclared = {};
}

void DDLDeclarations::Load() {
    const auto first = uint32_t(gDeclared.mClasses.size());
    gDeclared.mClasses.resize(first + mSize);
    for (const auto& [offset, face, wellKnown] : mClasses) {
        face->mClassID = first + offset;
        gDeclared.mClasses[face->mClassID] = face;
        AssignMethodIDs(face);
        if (!wellKnown) continue;
        *wellKnown = DOHandle::Of(face->mClassID, uint32_t(gDeclared.mWellKnown.size() + 1));
        gDeclared.mWellKnown.push_back(*wellKnown);
    }
    if (mIsCore) gDeclared.mFirstUserClassID = uint32_t(gDeclared.mClasses.size());
}

bool DDLDeclarations::MayExist(DOHandle object) {
    const DOFace* face = DOFace::Find(object.GetDOClassID());
    return face && face->mCreate && object.GetDOID() &&
           std::ranges::none_of(gDeclared.mWellKnown, [object](DOHandle wellKnown) {
               return wellKnown.GetDOClassID() == object.GetDOClassID() && wellKnown != object;
           });
}

uint32_t DDLDeclarations::GetFirstUserClassID() { return gDeclared.mFirstUserClassID; }
const std::vector<const DOFace*>& DDLDeclarations::GetClasses() { return gDeclared.mClasses; }

// ---- WKHandle

bool WKHandle::IsAWKHandle(DOHandle object) {
    return std::ranges::find(gDeclared.mWellKnown, object) != gDeclared.mWellKnown.end();
}

bool WKHandle::AtLeastOneCreated() {
    return std::ranges::any_of(gDeclared.mWellKnown,
                               [](DOHandle object) { return DuplicatedObject::Find(object); });
}

bool WKHandle::AllInDOS() {
    return std::ranges::all_of(gDeclared.mWellKnown, [](DOHandle handle) {
        const DuplicatedObject* object = DuplicatedObject::Find(handle);
        return object && object->IsInStore();
    });
}

// ---- DOFace

const DOFace* DOFace::Find(uint32_t classID) {
    return classID < gDeclared.mClasses.size() ? gDeclared.mClasses[classID] : nullptr;
}

bool DOFace::IsAKindOf(uint32_t classID) const {
    constexpr uint32_t kAnyObject = 1;
    return classID == mClassID || classID == kAnyObject || (mParent && mParent->IsAKindOf(classID));
}

const MethodFace* DOFace::FindMethod(uint16_t id) const {
    const auto method =
        std::ranges::find_if(mMethods, [id](const MethodFace& line) { return *line.mID == id; });
    if (method != mMethods.end()) return &*method;
    return mParent ? mParent->FindMethod(id) : nullptr;
}

const DataSetFace* DOFace::FindDataSet(uint8_t number) const {
    const std::size_t inherited = CountDataSets() - mDataSets.size();
    if (number > inherited) return number <= CountDataSets() ? &mDataSets[number - inherited - 1] : nullptr;
    return mParent ? mParent->FindDataSet(number) : nullptr;
}

void DOFace::PutDataSets(const DuplicatedObject& object, const Station& station, Message& message) const {
    for (const DataSetFace& dataset : mDataSets) {
        const bool isThere = dataset.mIsFor(object, station);
        message << isThere;
        if (isThere) dataset.mPut(object, message);
    }
    if (mParent) mParent->PutDataSets(object, station, message);
}

bool DOFace::GetDataSets(DuplicatedObject* object, Message& message) const {
    for (const DataSetFace& dataset : mDataSets) {
        const bool isThere = message.Extract<uint8_t>() != 0;
        if (message.HasFailed() || (isThere && !dataset.mGet(object, message))) return false;
    }
    return !mParent || mParent->GetDataSets(object, message);
}

// ---- Fields in traces

String FormatField(const String& text) { return text; }
String FormatField(DOHandle object) { return Format("%x", object.mValue); }
String FormatField(int64_t number) { return Format("%lld", static_cast<long long>(number)); }

} // namespace Nimbrel
