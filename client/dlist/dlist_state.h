// Display lists.
#pragma once

struct DisplayListState {};
