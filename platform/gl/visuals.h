// The server's visuals as OpenGL sees them, and the choice among them.
#pragma once

#include <vector>

#include "abi/glx_visual_config.h"
#include "platform/gl/displays.h"

std::vector<GlxVisualConfig> readVisuals(_XDisplay*, const ServerExtension& glx, int screen);

// One attribute by its GLX name. False when there is none of that name.
bool configAttribute(const __GLXFBConfigRec&, int name, int* value);

// The configurations that satisfy a list of {name, value} pairs, ended by None, in the order that GLX prescribes.
std::vector<const __GLXFBConfigRec*> chooseConfigs(const std::vector<__GLXFBConfigRec>&, const int* wanted);
