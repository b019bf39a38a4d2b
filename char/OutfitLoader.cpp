#include "char/OutfitLoader.h"

#include "char/OutfitCoordinator.h"
#include "core/Contains.h"
#include "core/DataUtl.h"
#include "core/Dir.h"

#include <algorithm>

using Category = OutfitLoader::Category;
using Outfit = OutfitLoader::Outfit;

bool OutfitLoader::sDisableAll = false;

const Messages<OutfitLoader> OutfitLoader::kMessages = {
    {"shown_index",
     [](OutfitLoader& self, Args args) {
         const Category* const category = self.FindCategory(args.Sym(0));
         return category ? category->shown : -1;
     }},
    {"shown_name",
     [](OutfitLoader& self, Args args) {
         const Category* const category = self.FindCategory(args.Sym(0));
         return category ? category->OutfitName(category->shown) : Symbol("none");
     }},
    {"current_name",
     [](OutfitLoader& self, Args args) {
         const Category* const category = self.FindCategory(args.Sym(0));
         return category ? category->OutfitName(category->loaded) : Symbol("none");
     }},
    {"select", [](OutfitLoader& self, Args args) { self.Select(args.Sym(0), args.Sym(1), 1); }},
    {"set_prefab", [](OutfitLoader& self, Args args) { self.SetPrefab(args.Array(0)); }},
    {"start_load", [](OutfitLoader& self, Args args) { self.StartLoad(args.Bool(0, true)); }},
    {"clear", &OutfitLoader::Clear},
    {"find_category_index",
     [](OutfitLoader& self, Args args) { return self.FindCategoryIndex(args.Sym(0)); }},
    {"find_outfit_index",
     [](OutfitLoader& self, Args args) { return self.FindOutfitIndex(args.Sym(0), args.Value(1)); }},
    {"reset", &OutfitLoader::Reset},
    {"list_categories",
     [](OutfitLoader& self) {
         const DataArrayPtr names{DataNode(Symbol())};
         for (const Category& category : self.mCategories) names->Append(DataNode(category.Name()));
         return DataNode(names);
     }},
    {"merge_back", [](OutfitLoader&) {}}, // for tools
    {"select_all",
     [](OutfitLoader& self, Args args) {
         for (int i = 0; i < static_cast<int>(self.mCategories.size()); ++i) {
             const int count = static_cast<int>(self.mCategories[i].outfits.size());
             self.Select(i, std::max(-1, std::min(args.Int(0), count - 1)), 1);
         }
     }},
    {"is_loading", [](OutfitLoader&) { return 0; }},
};

const Properties<OutfitLoader> OutfitLoader::kProperties = {
    {"directory", &OutfitLoader::mDirectory},
    {"categories", &OutfitLoader::SyncCategories},
    {"disable_all", [](OutfitLoader&) { return sDisableAll; },
     [](OutfitLoader&, const DataNode& disable) { sDisableAll = disable.Int() != 0; }},
    {"merge_back_obj", &OutfitLoader::mMergeBackObject},
};

OutfitLoader::OutfitLoader() : mCoordinator(this) {}
OutfitLoader::~OutfitLoader() { Clear(); }

// ---- Categories

Symbol Category::OutfitName(int outfit) const {
    return outfit >= 0 && outfit < static_cast<int>(outfits.size()) ? outfits[outfit].Name() : Symbol("none");
}

int Category::GetOutfitIndex(const DataNode& outfit) const {
    if (outfit.Type() == kDataInt) return outfit.LiteralInt();
    const Symbol name = outfit.ForceSym();
    const auto found =
        std::find_if(outfits.begin(), outfits.end(), [=](const Outfit& each) { return each.Name() == name; });
    return found != outfits.end() ? static_cast<int>(found - outfits.begin()) : -1;
}

void Category::Clear(bool makeDirty) {
    objects.DeleteAll();
    dirty = dirty || makeDirty;
}

OutfitLoader* Category::Loader() const {
    return dynamic_cast<OutfitLoader*>(const_cast<ObjPtrList<Yrn::Object>&>(objects).RefOwner());
}

int OutfitLoader::FindCategoryIndex(Symbol name) const {
    const auto found = std::find_if(mCategories.begin(), mCategories.end(),
                                    [=](const Category& each) { return each.Name() == name; });
    return found != mCategories.end() ? static_cast<int>(found - mCategories.begin()) : -1;
}

Category* OutfitLoader::FindCategory(Symbol name) {
    const int i = FindCategoryIndex(name);
    return i >= 0 ? &mCategories[i] : nullptr;
}

int OutfitLoader::FindOutfitIndex(Symbol name, const DataNode& outfit) {
    const Category* const category = FindCategory(name);
    return category ? category->GetOutfitIndex(outfit) : -1;
}

bool PropSync(Category& category, DataNode& value, DataArray* path, int index, PropOp op) {
    static const Properties<Category> sProperties = {
        {"name", &Category::Name},
        {"path", [](Category& self) { return self.path.c_str(); }},
        {"selected_outfit", [](Category& self) { return self.OutfitName(self.selected); },
         [](Category& self, const DataNode& outfit) {
             self.Loader()->Select(self.Name(), outfit.ForceSym(), 1);
             self.Loader()->StartLoad(true);
         }},
        {"shown_outfit", [](Category& self) { return self.OutfitName(self.shown); }},
        {"desired_outfit", [](Category& self) { return self.OutfitName(self.desired); }},
        {"list_outfits",
         [](Category& self) {
             const DataArrayPtr names;
             for (const Outfit& outfit : self.outfits) names->Append(DataNode(outfit.Name()));
             return DataNode(names);
         }},
    };
    return sProperties.Sync(category, value, path, index, op);
}

// What is being loaded belongs to categories by their places.
bool OutfitLoader::SyncCategories(OutfitLoader& self, DataNode& value, DataArray* path, int index,
                                  PropOp op) {
    if (op == kPropInsert || op == kPropRemove) self.EndLoad();
    return PropSync(self.mCategories, value, path, index, op);
}

// Expressions in the type are evaluated for the figure, which they know as $me.
void OutfitLoader::SetTypeDef(DataArray* def) {
    EndLoad();
    const DataArray* const categories = def ? def->FindArray("category") : nullptr;
    if (categories) {
        DataNode& me = DataVariable("me");
        DataPushVar(&me);
        me = DataNode(Dir());
        mExclusions = def->FindArray("exclusions");
        mCategories.resize(0);
        for (int i = 1; i < categories->Size(); ++i) {
            DataArray* const definition = categories->Array(i);
            if (!definition) continue;
            mCategories.push_back();
            Category& category = mCategories.back();
            category.definition = definition;
            definition->FindData("path", category.path);
            definition->FindData("proxy", category.proxy);
            definition->FindData("merge_subdirs", category.mergeSubDirs);
            const DataArray* const outfits = definition->FindArray("outfits");
            for (int n = 1; outfits && n < outfits->Size(); ++n)
                if (DataArray* const outfit = outfits->Array(n))
                    category.outfits.emplace_back().definition = outfit;
        }
        Reset();
        DataPopVar();
    }
    Yrn::Object::SetTypeDef(def);
}

// ---- Selection

void OutfitLoader::Reset() {
    for (Category& category : mCategories) {
        category.selected = category.shown = category.loaded = category.desired = -1;
        category.busy = false;
        category.dirty = true;
        for (Outfit& outfit : category.outfits) {
            outfit.hideCount = outfit.definition->FindArray("hidden") ? 1 : 0;
            outfit.exclusionCount = 0;
        }
    }
    for (int i = 0; i < static_cast<int>(mCategories.size()); ++i) Select(i, 0, 1);
}

bool OutfitLoader::Select(int i, int outfit, int direction) {
    if (i < 0 || i >= static_cast<int>(mCategories.size())) return true;
    Category& category = mCategories[i];
    category.selected = outfit >= 0 && outfit < static_cast<int>(category.outfits.size()) ? outfit : -1;
    category.desired = -1;
    const bool kept = TryShow(category, category.selected, direction, true);
    if (kept && category.shown >= 0) category.selected = category.shown;
    return kept;
}

bool OutfitLoader::Select(Symbol category, Symbol outfit, int direction) {
    return Select(FindCategoryIndex(category), FindOutfitIndex(category, DataNode(outfit)), direction);
}

void OutfitLoader::SetPrefab(const DataArray* prefab) {
    for (int i = 1; prefab && i < prefab->Size(); ++i)
        if (const DataArray* const choice = prefab->Array(i))
            Select(choice->ForceSym(0), choice->ForceSym(1), 1);
}

// A choice of the player overrides exclusions, but nothing that is hidden.
bool OutfitLoader::CanShow(const Category& category, int outfit, bool force) const {
    if (outfit < 0) return true;
    const Outfit& each = category.outfits[outfit];
    return each.hideCount <= 0 && (force || each.exclusionCount <= 0);
}

// From the one on, round to where the search began; -1 when none can.
int OutfitLoader::NextToShow(const Category& category, int from, int start, int step, bool force) const {
    const int count = static_cast<int>(category.outfits.size());
    for (int outfit = from; !CanShow(category, outfit, force);) {
        outfit = (outfit + step + count) % count;
        if (outfit == start) return -1;
        if (CanShow(category, outfit, force)) return outfit;
    }
    return from;
}

// Showing an outfit changes what others may show, and that may come back to it.
bool OutfitLoader::TryShow(Category& category, int start, int direction, bool force) {
    if (category.busy) return true;
    category.busy = true;
    bool kept = true;
    for (int outfit = start;; kept = false) {
        outfit = NextToShow(category, outfit, start, direction > 0 ? 1 : -1, force);
        if (outfit == category.shown) break;
        std::vector<Category*> touched;
        ChangeRestrictions(category, -1, touched);
        category.shown = outfit;
        category.dirty = true;
        ChangeRestrictions(category, 1, touched);
        for (Category* const other : touched)
            TryShow(*other, other->desired >= 0 ? other->desired : other->selected, 1, false);
        if (CanShow(category, outfit, force)) break;
    }
    category.busy = false;
    return kept;
}

// ---- What a shown outfit does to others. Specs are (category) for all of its outfits, or (category outfit
// ...).

namespace {

void Touch(std::vector<Category*>& touched, Category* category) {
    if (!Contains(touched, category)) touched.push_back(category);
}

} // namespace

void OutfitLoader::ChangeRestrictions(Category& category, int change, std::vector<Category*>& touched) {
    if (category.shown < 0) return;
    const DataArray& outfit = *category.outfits[category.shown].definition;
    ChangeCounts(outfit.FindArray("hide"), 1, change, &Outfit::hideCount, touched);
    ChangeCounts(outfit.FindArray("unhide"), 1, -change, &Outfit::hideCount, touched);
    ChangeExclusions(category, change, touched);
    ChangeDesires(outfit.FindArray("desire"), change, touched);
}

void OutfitLoader::ChangeCounts(const DataArray* specs, int first, int change, int Outfit::*count,
                                std::vector<Category*>& touched) {
    for (int i = first; specs && i < specs->Size(); ++i) {
        const DataArray* const spec = specs->Array(i);
        Category* const category = spec ? FindCategory(spec->ForceSym(0)) : nullptr;
        if (!category) continue;
        Touch(touched, category);
        if (spec->Size() == 1)
            for (Outfit& outfit : category->outfits) outfit.*count += change;
        for (int n = 1; n < spec->Size(); ++n) {
            const int outfit = category->GetOutfitIndex(spec->Value(n));
            if (outfit >= 0 && outfit < static_cast<int>(category->outfits.size()))
                category->outfits[outfit].*count += change;
        }
    }
}

bool OutfitLoader::IsMatch(const DataArray* set, const Category& category) {
    for (int i = 0; set && category.shown >= 0 && i < set->Size(); ++i) {
        const DataArray* const spec = set->Array(i);
        if (!spec || spec->ForceSym(0) != category.Name()) continue;
        const Symbol shown = category.OutfitName(category.shown);
        bool listed = spec->Size() == 1;
        for (int n = 1; n < spec->Size(); ++n) listed = listed || spec->ForceSym(n) == shown;
        if (listed) return true;
    }
    return false;
}

void OutfitLoader::ChangeExclusions(const Category& category, int change, std::vector<Category*>& touched) {
    for (int i = 1; i < mExclusions->Size(); ++i) {
        const DataArray* const pair = mExclusions->Array(i);
        if (!pair) continue;
        if (IsMatch(pair->Array(0), category))
            ChangeCounts(pair->Array(1), 0, change, &Outfit::exclusionCount, touched);
        else if (IsMatch(pair->Array(1), category))
            ChangeCounts(pair->Array(0), 0, change, &Outfit::exclusionCount, touched);
    }
}

void OutfitLoader::ChangeDesires(const DataArray* desires, int change, std::vector<Category*>& touched) {
    for (int i = 1; desires && i < desires->Size(); ++i) {
        const DataArray* const desire = desires->Array(i);
        Category* const category = desire ? FindCategory(desire->ForceSym(0)) : nullptr;
        if (!category) continue;
        Touch(touched, category);
        const int outfit = change > 0 ? category->GetOutfitIndex(desire->Value(1)) : -1;
        category->desired = outfit < static_cast<int>(category->outfits.size()) ? outfit : -1;
    }
}

// ---- Records and copies

void OutfitLoader::SyncRecord(Record& record) {
    const int revision = record.Revision(3);
    Yrn::Object::SyncRecord(record);
    record(mDirectory);
    if (record.Loading()) return LoadCategories(record, revision);
    auto count = static_cast<int16_t>(mCategories.size());
    record(count);
    for (const Category& category : mCategories) {
        auto selected = static_cast<int8_t>(category.selected), shown = static_cast<int8_t>(category.shown);
        auto outfits = static_cast<int16_t>(category.outfits.size());
        record(selected, shown, outfits);
        for (const Outfit& outfit : category.outfits) {
            auto hides = static_cast<int8_t>(outfit.hideCount),
                 exclusions = static_cast<int8_t>(outfit.exclusionCount);
            record(hides, exclusions);
        }
    }
}

// The stored choice stands only while the type has the same outfits, or more.
void OutfitLoader::LoadCategories(Record& record, int revision) {
    int16_t count = 0;
    record(count);
    if (count != static_cast<int>(mCategories.size())) return Reset();
    bool fits = true;
    for (Category& category : mCategories) {
        const int known = static_cast<int>(category.outfits.size());
        int8_t selected = -1, shown = -1;
        int16_t outfits = 0;
        record(selected, shown);
        if (revision == 2) record.Skip<String>();
        record(outfits);
        category.selected = selected;
        category.shown = shown;
        category.dirty = true;
        category.busy = false;
        for (Outfit& outfit : category.outfits) outfit.hideCount = outfit.exclusionCount = 0;
        for (int i = 0; i < outfits && !record.Stream().Fail(); ++i) {
            int8_t hides = 0, exclusions = 0;
            if (revision < 2) record.Skip<char>();
            record(hides, exclusions);
            if (i >= known) continue;
            category.outfits[i].hideCount = hides;
            category.outfits[i].exclusionCount = exclusions;
        }
        fits = fits && outfits <= known && selected < known && selected >= -1 && shown < known && shown >= -1;
    }
    if (fits) return;
    std::vector<int> selected;
    for (const Category& category : mCategories)
        selected.push_back(std::clamp(category.selected, -1, static_cast<int>(category.outfits.size()) - 1));
    Reset();
    for (std::size_t i = 0; i < selected.size(); ++i) Select(static_cast<int>(i), selected[i], 1);
}

// The directory around, which is being read itself, is synchronised when that is done.
void OutfitLoader::PreLoad(BinStream& stream) {
    Record record(stream, Record::kLoad);
    SyncRecord(record);
    if (!stream.Fail()) StartLoadInternal(true, true);
}

void OutfitLoader::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    const auto* other = dynamic_cast<const OutfitLoader*>(from);
    if (!other || other == this) return;
    EndLoad();
    mExclusions = other->mExclusions;
    mDirectory = other->mDirectory;
    mCategories = other->mCategories;
}
