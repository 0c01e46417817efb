#pragma once

using GlFunction = void (*)();

// Null: there is no function of that name.
GlFunction findGlFunction(const char* name);
