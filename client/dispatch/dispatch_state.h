// The dispatch tables of one context.
#pragma once

struct DispatchState {};
