#include "display/screen/options.h"

extern "C" {
XOption MolenOptions[molenOptionCount + 1] = {
#define ROW(token, name, type, value, effect) {OPTION_##token, name, X_OPTION_##type},
    MOLEN_OPTIONS(ROW)
#undef ROW
        {-1, nullptr, X_OPTION_NONE},
};
}
