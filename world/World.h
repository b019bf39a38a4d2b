#pragma once
// The world's start: registers the classes that venues are made of.

void WorldInit();
