// LIBGL_FPS: prints the frame rate once a second.
#pragma once

void armFrameRate();
void countFrame();
