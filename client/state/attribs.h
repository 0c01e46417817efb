// What glPushAttrib can save.
#pragma once

struct AttribState {};
