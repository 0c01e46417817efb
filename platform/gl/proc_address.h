#pragma once

using GlFunction = void (*)();

// Null when there is no function of that name.
GlFunction findGlFunction(const char* name);
