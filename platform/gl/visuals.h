// Framebuffer configurations: made from the server's visuals, queried, and chosen by attributes.
#pragma once

#include <vector>

#include "abi/glx_visual_config.h"
#include "platform/gl/displays.h"

std::vector<GlxVisualConfig> readVisuals(_XDisplay*, const ServerExtension& glx, int screen);

// An attribute by its GLX name. False: no such attribute.
bool configAttribute(const __GLXFBConfigRec&, int name, int* value);

// The configurations that match a list of {name, value} pairs, ended by None. The best one by GLX's rules comes first.
std::vector<const __GLXFBConfigRec*> chooseConfigs(const std::vector<__GLXFBConfigRec>&, const int* wanted);
