// The script language against Lua 5.4, on what the game's scripts do: count and decide, answer messages with
// arguments, build texts. Each pair does the same work and must come to the same result.
#include "core/DataFile.h"
#include "core/DataFunc.h"
#include "core/DataUtl.h"

#include <benchmark/benchmark.h>
#include <lua.hpp>
#include <string>

namespace {

DataArray* Parse(const char* text) {
    static const bool ready = (DataInitFuncs(), true);
    return ready ? DataReadString(text, ScriptTrust::kDisc) : nullptr;
}

void RunScript(benchmark::State& state, const char* text, const std::string& expected) {
    DataArrayPtr script(Parse(text));
    DataArrayPtr arguments(DataNode(20), DataNode(3));
    DataNode result;
    for (auto _ : state) result = script->ExecuteScript(0, nullptr, arguments, 0);
    std::string got = result.Type() == kDataInt ? std::to_string(result.Int()) : result.Str();
    if (got != expected) state.SkipWithError(("wrong result: " + got).c_str());
}

// The chunk answers a function, which is then called from C with the same arguments.
void RunLua(benchmark::State& state, const char* text, const std::string& expected) {
    lua_State* lua = luaL_newstate();
    luaL_openlibs(lua);
    if (luaL_dostring(lua, text)) state.SkipWithError(lua_tostring(lua, -1));
    for (auto _ : state) {
        lua_settop(lua, 1);
        lua_pushvalue(lua, 1);
        lua_pushinteger(lua, 20);
        lua_pushinteger(lua, 3);
        lua_call(lua, 2, 1);
    }
    if (lua_tostring(lua, -1) != expected) state.SkipWithError("wrong result");
    lua_close(lua);
}

// Sums the multiples of three below a thousand.
void CountingScript(benchmark::State& state) {
    RunScript(state, R"({set $sum 0} {set $i 0}
        {while {< $i 1000} {if {== {mod $i 3} 0} {+= $sum $i}} {++ $i}} $sum)",
              "166833");
}
void CountingLua(benchmark::State& state) {
    RunLua(state, R"(return function()
        local sum, i = 0, 0
        while i < 1000 do if i % 3 == 0 then sum = sum + i end i = i + 1 end
        return sum end)",
           "166833");
}
void CountingLuaGlobals(benchmark::State& state) {
    RunLua(state, R"(return function()
        sum = 0 i = 0
        while i < 1000 do if i % 3 == 0 then sum = sum + i end i = i + 1 end
        return sum end)",
           "166833");
}
BENCHMARK(CountingScript);
BENCHMARK(CountingLua);
BENCHMARK(CountingLuaGlobals);

void HandlerScript(benchmark::State& state) {
    RunScript(state, "($a $b) {if_else {> $a 10} {* $a $b} $b}", "60");
}
void HandlerLua(benchmark::State& state) {
    RunLua(state, "return function(a, b) if a > 10 then return a * b else return b end end", "60");
}
BENCHMARK(HandlerScript);
BENCHMARK(HandlerLua);

void TextScript(benchmark::State& state) {
    RunScript(state, R"(($a $b) {sprint "player_" $a "_track_" $b ".mesh"})", "player_20_track_3.mesh");
}
void TextLua(benchmark::State& state) {
    RunLua(state, R"(return function(a, b) return "player_" .. a .. "_track_" .. b .. ".mesh" end)",
           "player_20_track_3.mesh");
}
BENCHMARK(TextScript);
BENCHMARK(TextLua);

} // namespace
