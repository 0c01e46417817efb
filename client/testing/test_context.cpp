#include "client/testing/test_context.h"

#include <cstdio>
#include <cstdlib>
#include <new>
#include <utility>

#include "client/context/current_context.h"
#include "client/context/entry/device.h"

namespace {

ContextImports testImports() {
  ContextImports imports{};
  imports.malloc = [](size_t size) { return std::calloc(1, size); };
  imports.calloc = std::calloc;
  imports.realloc = std::realloc;
  imports.free = std::free;
  imports.initTextureManager = __glZOXInitTextureManager;
  imports.allocSurface = [](ContextRecord*, GLDrawable*, int, const VmmSurfaceRequest*, VmmSurfaceRecord*) {
    return 1;
  };
  imports.reportError = [](const char* message) { std::fputs(message, stderr); };
  imports.fatalError = [](const char* message) {
    std::fputs(message, stderr);
    std::abort();
  };
  return imports;
}

constexpr std::size_t bufferDwords = 16384;
constexpr std::size_t closingDwords = 256;  // after hardEnd

// Limits as the constructor and the chip's setup leave them.
Limits testLimits() {
  Limits limits = {};
  limits.lights = 8;
  limits.clipPlanes = 6;
  limits.attribStack = limits.clientAttribStack = 16;
  limits.nameStack = 128;
  limits.modelviewStack = 32;
  limits.projectionStack = limits.textureStack = limits.colorStack = 10;
  limits.programMatrices = 32;
  limits.programMatrixStack = 16;
  limits.textureUnits = limits.textureCoords = 8;
  limits.textureImageUnits = limits.textureSlots = 16;
  limits.textureSize = limits.texture3DSize = limits.cubeMapSize = limits.rectangleSize = 2048;
  limits.textureLevels = 12;
  limits.textureTargets = textureTargetCount;
  limits.textureLodBias = limits.textureAnisotropy = 16;
  limits.vertexUnits = 4;
  limits.vertexStreams = 2;
  limits.vertexAttribs = 32;
  limits.elementIndices = 65535;
  limits.evalOrder = 30;
  limits.pixelMapTable = 65536;
  limits.convolutionWidth = limits.convolutionHeight = 11;
  limits.pnTessellation = 7;
  limits.queryCounterBits = 32;
  limits.subpixelBits = 4;
  limits.drawBuffers = limits.drawBufferSlots = 4;
  limits.viewportWidth = limits.viewportHeight = 4096;
  limits.viewportWidthF = 4096;
  limits.windowCoordinate = 4095.625f;
  limits.windowOffsetX = limits.windowOffsetY = 6144;
  limits.pointSizeMin = limits.lineWidthMin = 1;
  limits.pointSizeMax = limits.lineWidthMax = 64;
  limits.pointSizeGranularity = limits.lineWidthGranularity = 0.125f;
  limits.aliasedPointSizeMin = limits.aliasedLineWidthMin = 1;
  limits.aliasedPointSizeMax = 1024;
  limits.aliasedLineWidthMax = 128;
  limits.stencilBits = 8;
  limits.maxColorIndex = 255;
  limits.alphaLevels = 256;
  return limits;
}

}  // namespace

TestContext::TestContext()
    : record_(new ContextRecord()), memory_(bufferDwords), buffer_{&owner_,          &age_,    0, memory_.data(),
                                                                   bufferDwords * 4, 0x1000000} {
  CommandBuffer& commands = record_->chipContext.commands;
  commands.begin = commands.write = commands.flushMark = commands.drawMark = memory_.data();
  commands.hardEnd = commands.begin + bufferDwords - closingDwords;
  commands.buffer = &buffer_;
  commands.chipAddress = buffer_.chipAddress;
  commands.submissionEnabled = true;
  record_->imports = testImports();
  record_->limits = testLimits();
  record_->misc.visual.doubleBuffered = true;
  record_->dispatch.immediateDispatch = __glImmedState;
  record_->dispatch.listCompileDispatch = __glListCompState;
  record_->dispatch.baseDispatch = &record_->dispatch.immediateDispatch;
  __glDevice->initSurfaceManager = nullptr;  // it belongs to a screen
  makeCurrent();
}

TestContext::~TestContext() {
  if (currentContext() == record_) {
    setCurrentContext(&tnxX11NoContext);
    _glapi_set_dispatch(nullptr);
  }
  delete record_;
}

void TestContext::makeCurrent() const {
  setCurrentContext(record_);
  __glSetCurrentDispatch(record_, record_->dispatch.baseDispatch);
}

std::span<const std::uint32_t> TestContext::packets() const {
  const CommandBuffer& commands = record_->chipContext.commands;
  return {commands.begin, commands.write};
}

WholeContext::WholeContext() {
  get()->entry.buffers.stencil.bits = 8;
  get()->texture.chipStateSize = static_cast<std::uint32_t>(TavikTextureStateSize());
  get()->procs.normalize = __glNormalize;
  get()->procs.pickMatrixProcs = __glGenericPickMatrixProcs;
  get()->procs.pickInvTransposeProcs = __glGenericPickInvTransposeProcs;
  if (!__glEarlyInitContext(get())) std::abort();
  __glSoftResetContext(get());
}

WholeContext::~WholeContext() { __glDestroyContext(get()); }

GLenum WholeContext::error() const { return std::exchange(get()->misc.error, 0); }
