// LIBGL_FPS: the driver tells once a second how many frames were shown.
#pragma once

void armFrameRate();
void countFrame();
