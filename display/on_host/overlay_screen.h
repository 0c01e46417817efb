// A screen with overlay planes, and windows in the planes and below.
#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <vector>

#include "display/on_host/kernel_double.h"
#include "display/on_host/loaded_driver.h"

struct OverlayScreen : LoadedDriver {
  explicit OverlayScreen(const std::string& mode = "1024x768")
      : LoadedDriver({.options = {{"PseudoColorVisuals", ""}, {"BufferTiling", "off"}}, .modes = {mode}},
                     integratedBoard()),
        kernel(machine) {
    EXPECT_TRUE(run());
    width = running().width, height = running().height;
    root = add(nullptr, 24, {0, 0, static_cast<std::int16_t>(width), static_cast<std::int16_t>(height)}, 0x101010);
    running().PaintWindowBackground(root, &root->clipList, 0);
  }
  ~OverlayScreen() {
    for (auto window = windows.rbegin(); window != windows.rend(); ++window) {
      running().DestroyWindow(*window);
      for (XRegion* region :
           {&(*window)->clipList, &(*window)->borderClip, &(*window)->winSize, &(*window)->borderSize})
        xf86RegionRelease(region);
    }
    host.reset();
  }
  XServerScreen& running() { return host->running(); }
  XWindow* add(XWindow* parent, int depth, XBox box, std::uint32_t colour) {
    XWindow* window = host->addWindow(parent, depth, box);
    window->background = X_BACKGROUND_PIXEL;
    window->backgroundPixel = colour;
    windows.push_back(window);
    host->mapWindow(window);
    return window;
  }
  int inPlanes(int x, int y) {
    const BufferDescriptor& buffer = record().ddxParameters.frontOverlayBuffer;
    return record().overlayFrontMap[y * static_cast<int>(buffer.pitch) + x];
  }
  // Pixel of the buffer that the scaler displays.
  int shown(int x, int y) {
    const BufferDescriptor& buffer = record().ddxParameters.videoOverlayBuffer;
    const std::byte* memory = &machine.chipMemory[buffer.offset - 0xE0000000];
    return reinterpret_cast<const std::uint16_t*>(memory)[y * static_cast<int>(buffer.pitch / 2) + x];
  }
  std::vector<XBox> clipsForClients(const XWindow* window) {
    const auto reply = host->request("VAVEDARIVUV", 1, {0, window->id});
    std::vector<XBox> boxes((reply.size() - 32) / sizeof(XBox));
    if (!boxes.empty()) std::memcpy(boxes.data(), &reply[32], boxes.size() * sizeof(XBox));
    return boxes;
  }

  KernelDouble kernel;
  int width, height;
  XWindow* root;
  std::vector<XWindow*> windows;
};
