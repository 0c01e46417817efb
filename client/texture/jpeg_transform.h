// The JPEG library exports this routine, but does not declare it in its headers.
#pragma once

extern "C" void jpeg_fdct_islow(short* block);  // 8 by 8 values, transformed in place
