// The window-system services that the screen code hands to a context.
#pragma once

struct ContextImports {};
