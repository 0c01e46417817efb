// Tuning options: a compiled-in default, once adjusted for the chip and the board, and over it the user's environment.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

#include "client/context/chip/device_ids.h"
#include "client/context/context.h"
#include "client/context/entry/device.h"
#include "client/entry/screen.h"

namespace {

constexpr std::size_t textCapacity = 272;

struct Default {
  const char* name;
  int value;
};

// Options with a default other than 0 have a row; the screen's set-up may change it once for the process.
Default defaults[] = {
    {"OGLWaitVerticalSync", 1},
    {"OGLMaxAnisotropy", 0},
    {"OGLAnisoType", 0},
    {"OGLLODBias", 0},
    {"OGLForceZBufferDepth", 0},
    {"OGLAlphaDitherMethod", 0},
    {"OGLEnableFastFullSceneAA", 0},
    {"OGLFullSceneAAScale", 0},
    {"OGLTextureOpt", 0},
    {"OGLCurvexMode", 0},
    {"OGLSelectedSwapEffect", 0},
    {"OGLEnableTripleBuffering", 0},
    {"AntiAlias", 1},
    {"BrevixAI", 1},
    {"AreaAniso", 0},
    {"HardwareTransform", 1},
    {"EyePosition", 1},
    {"CopyPixels", 1},
    {"DrawPixels", 1},
    {"ReadPixels", 1},
    {"CopyTexSubImage", 1},
    {"ILVertexShader", 1},
    {"PointSprites", 1},
    {"SmoothLineEmulation", 1},
    {"AGPTextures", 1},
    {"HoistLists", 1},
    {"PackLists", 1},
    {"MergeLists", 1},
    {"IndexLists", 1},
    {"GatherLists", 1},
    {"ListTrees", 1},
    {"ListBox", 1},
    {"ListPartBoxes", 1},
    {"ListsInChipMemory", 1},
    {"ProcessorBase", 1},
    {"ProcessorSSE", 1},
    {"ProcessorSSE2", 1},
    {"Processor3DNow", 1},
    {"BuffersInVideo", 1},
    {"BuffersInAGP", 1},
    {"HeapsInVisibleVideo", 1},
    {"HeapsInAGP", 1},
    {"Multitexture", 1},
    {"TextureCompression", 1},
    {"GLSLFragmentShader", 1},
    {"GLSLVertexShader", 1},
    {"GLSLObjects", 1},
    {"VertexBufferObject", 1},
    {"VertexArrayObject", 1},
    {"CurvedTriangles", 1},
    {"TextureOptimisation", 0},
    {"CompressedDepth", 1},
    {"EarlyDepth", 1},
    {"HierarchicalZ", 1},
    {"ColorMaskFastClear", 1},
    // The layout of the drawables' memory: sizes that keep neighbouring buffers in different banks.
    {"BankOffset0", 0},
    {"BankOffset1", 2048},
    {"BankOffset2", 4096},
    {"BankOffset3", 6144},
    {"BankSize0", 8192},
    {"BankSize1", 8192},
    {"BankSize2", 8192},
    {"BankSize3", 8192},
};

struct TextDefault {
  const char* name;
  const char* value;
};
TextDefault textDefaults[] = {{"OGLSupportedSwapEffects", ""}, {"OGLCustomSwapSourceFile", ""}};

Default* findDefault(const char* name) {
  for (Default& row : defaults)
    if (!std::strcmp(row.name, name)) return &row;
  return nullptr;
}

void setDefault(const char* name, int value) {
  if (Default* row = findDefault(name)) row->value = value;
}

const char* fromEnvironment(const char* name) { return std::getenv((std::string("lnx_") + name).c_str()); }

void copyText(char* destination, const char* text, std::size_t capacity) {
  std::snprintf(destination, capacity, "%s", text);
}

// Base-2 logarithms of the memory's bank and channel bits decide how far apart buffers must lie.
void adjustMemoryLayout(const AsicInfo* info) {
  std::uint32_t a = 0, b = 0, c = 0, d = 0;
  if (info->workstation || !isFerron(info->pciDeviceId) || !__glDevice->bankChannelSettings ||
      !__glDevice->bankChannelSettings(info->chipClass, nullptr, &a, &b, &c, &d) || a > 24 || b > 24 || c > 24 ||
      d > 24)
    return;
  int s1 = 2048, s2 = 2048, gap = 2048, size = 8192;
  if (c >= 12 || d >= 12) {
    const int e = c >= 12 && d >= 12 ? std::min(c, d) : std::max(c, d);
    s1 = 1 << e, s2 = 3 << e, size = 1 << (e + 2), gap = 1 << (e + 1);
  }
  if (a >= 12 || b >= 12) {
    const int ofB = 1 << b, ofA = 1 << a;
    if (b >= a)
      size = 1 << (a < 12 ? b + 2 : b + 1), s2 = a < 12 ? 2 * ofB : ofB, gap = a < 12 ? ofB : ofA;
    else
      size = 1 << (b < 12 ? a + 2 : a + 1), s2 = b < 12 ? 2 * ofA : ofA, gap = b < 12 ? ofA : ofB;
  }
  const int values[] = {0, s1, gap, s2};
  const char* const offsets[] = {"BankOffset0", "BankOffset1", "BankOffset2", "BankOffset3"};
  for (int i = 0; i < 4; ++i) setDefault(offsets[i], values[i]);
  for (const char* name : {"BankSize0", "BankSize1", "BankSize2", "BankSize3"}) setDefault(name, size);
}

struct FlagOption {
  const char* name;
  bool Options::*field;
};

constexpr FlagOption flagOptions[] = {
    {"SoftwareRendering", &Options::softwareRendering},
    {"HardwareTransform", &Options::hardwareTransform},
    {"SkipClears", &Options::skipClears},
    {"CheckIfInBegin", &Options::checkIfInBegin},
    {"EyePosition", &Options::eyePosition},
    {"CopyPixels", &Options::copyPixels},
    {"DrawPixels", &Options::drawPixels},
    {"ReadPixels", &Options::readPixels},
    {"CopyTexSubImage", &Options::copyTexSubImage},
    {"SoftwareBitmaps", &Options::softwareBitmaps},
    {"PreTransformStubs", &Options::preTransformStubs},
    {"ILVertexShader", &Options::ilVertexShader},
    {"TexCachePartitioning", &Options::texCachePartitioning},
    {"OverrideVertexUnits", &Options::overrideVertexUnits},
    {"ZFillPass", &Options::zFillPass},
    {"PointSprites", &Options::pointSprites},
    {"SmoothLineEmulation", &Options::smoothLineEmulation},
    {"OverlayBlit", &Options::overlayBlit},
    {"AGPTextures", &Options::agpTextures},
    {"ProgramMode2", &Options::programMode2},
    {"ShadowCommands", &Options::shadowCommands},
    {"CaptureHangs", &Options::captureHangs},
    {"SynchronousSubmits", &Options::synchronousSubmits},
    {"ProcessorBase", &Options::allowBaseFeature},
    {"ProcessorSSE", &Options::allowSSE},
    {"ProcessorSSE2", &Options::allowSSE2},
    {"Processor3DNow", &Options::allow3DNow},
    {"KeepSystemCopy", &Options::keepSystemCopy},
    {"SystemBuffersOnly", &Options::systemBuffersOnly},
    {"BuffersInVideo", &Options::buffersInVideo},
    {"BuffersInAGP", &Options::buffersInAgp},
    {"HeapsInVisibleVideo", &Options::heapsInVisibleVideo},
    {"HeapsInAGP", &Options::heapsInAgp},
    {"HeapsInHiddenVideo", &Options::heapsInHiddenVideo},
    {"Multitexture", &Options::multitexture},
    {"TextureCompression", &Options::textureCompression},
    {"GLSLFragmentShader", &Options::glslFragmentShader},
    {"GLSLVertexShader", &Options::glslVertexShader},
    {"GLSLObjects", &Options::glslObjects},
    {"VertexBufferObject", &Options::vertexBufferObject},
    {"VertexArrayObject", &Options::vertexArrayObject},
    {"CurvedTriangles", &Options::curvedTriangles},
    {"ILFragmentShaderExtension", &Options::ilFragmentShaderExtension},
    {"ShortExtensionString", &Options::shortExtensionString},
};

// The value of an option that also has a short name, which counts only while `shortNames` is set.
int plainOption(const char* name, const char* shortName, bool shortNames) {
  const int value = GetDefaultAndReadRegistry(nullptr, name);
  return shortNames ? ReadRegistryVEK(nullptr, shortName, value) : value;
}

// These Ferrons get textures as all other chips do.
constexpr DeviceIdRange laterFerronIds[] = {{0x564A, 0x564B}, {0x5652, 0x5653}, {0x5E48, 0x5E4D}, {0x5E4F, 0x5E4F}};

struct TextureChoice {
  int compressColor, compressAlpha, analyse, analyseAlpha;
  bool endsWithPrograms;
};

TextureChoice textureChoice(int mode, int level, bool ferron) {
  if (level == 0) return {};
  static constexpr TextureChoice others[] = {
      {1, 0, 0, 0, false}, {2, 0, 1, 1, true}, {3, 1, 2, 3, true}, {3, 2, 3, 4, true}};
  static constexpr TextureChoice ferrons[] = {
      {0, 0, 0, 0, false}, {1, 0, 1, 1, true}, {2, 0, 2, 3, true}, {3, 1, 3, 4, true}};
  TextureChoice choice = mode >= 0 && mode <= 3 ? (ferron ? ferrons : others)[mode] : TextureChoice{1, 0, 0, 0, true};
  if (level == 2) choice.analyse = 2, choice.analyseAlpha = 4;
  return choice;
}

void loadTextureOptions(Options& options, bool shortNames) {
  const int level = shortNames ? ReadRegistryVEK(nullptr, "BrevixAI", GetDefaultAndReadRegistry(nullptr, "BrevixAI"))
                               : GetDefaultAndReadRegistry(nullptr, "BrevixAI");
  options.filterLevel = level;
  const int wanted = plainOption("OGLTextureOpt", "TextureOpt", shortNames);
  const int mode = level == 2 ? 2 : level == 1 ? 0 : wanted;

  const std::uint32_t deviceId = __glDevice->asic.pciDeviceId;
  const TextureChoice choice = textureChoice(mode, level, isFerron(deviceId) && !isListed(laterFerronIds, deviceId));
  options.compressColorTextures = ReadRegistry(nullptr, "CompressColorTextures", choice.compressColor);
  options.compressAlphaTextures = ReadRegistry(nullptr, "CompressAlphaTextures", choice.compressAlpha);
  options.analyseTextures = ReadRegistry(nullptr, "AnalyseTextures", choice.analyse);
  options.analyseAlpha = ReadRegistry(nullptr, "AnalyseAlpha", choice.analyseAlpha);
  options.forcedCompressionEndsWithPrograms =
      ReadRegistry(nullptr, "CompressionEndsWithPrograms", choice.endsWithPrograms) & 1;
  options.textureOptimisation = level == 0 || mode == 0 ? ReadRegistry(nullptr, "TextureOptimisation", 1) & 1
                                : mode == 3             ? false
                                                        : GetDefaultAndReadRegistry(nullptr, "TextureOptimisation") & 1;

  const int anisotropy = plainOption("OGLMaxAnisotropy", "AnisoDegree", shortNames);
  options.anisotropy = ReadRegistry(nullptr, "Anisotropy", anisotropy != 0) & 1;
  options.maxAnisotropy = float(ReadRegistry(nullptr, "MaxAnisotropy", anisotropy));
  const int type = plainOption("OGLAnisoType", "AnisoType", shortNames);
  options.anisotropyType = ReadRegistry(nullptr, "OGLAnisoType", level == -1 ? type : 0);
  const int area = shortNames ? ReadRegistryVEK(nullptr, "AreaAniso", 0) : 0;
  options.areaAnisotropy = ReadRegistry(nullptr, "AreaAnisotropy", area) & 1;

  static constexpr const char* factors[] = {"1.00", "1.26", "1.59", "2.00"};
  const int bias = plainOption("OGLLODBias", "TextureLod", shortNames);
  char text[32];
  const char* factor = fromEnvironment("LODFactor");
  copyText(text, factor ? factor : factors[bias >= 0 && bias <= 3 ? bias : 0], sizeof text);
  const float lodBias = float(std::log2(std::strtod(text, nullptr)));
  options.lodBias = std::isfinite(lodBias) ? lodBias : 0;  // a factor of 0, or no number at all
}

}  // namespace

extern "C" {

int ReadRegistry(void*, const char* name, int defaultValue) {
  const char* text = name ? fromEnvironment(name) : nullptr;
  return text ? int(std::strtol(text, nullptr, 10)) : defaultValue;
}

void ReadRegistryStr(void*, char* destination, const char* name, const char* defaultText) {
  const char* text = name ? fromEnvironment(name) : nullptr;
  copyText(destination, text ? text : defaultText, textCapacity);
}

int GetPanelDefault(const char* name, int* value) {
  const Default* row = name && value ? findDefault(name) : nullptr;
  if (row) *value = row->value;
  return row != nullptr;
}

int GetPanelDefaultStr(const char* name, char* destination) {
  if (!name || !destination) return 0;
  for (const TextDefault& row : textDefaults) {
    if (std::strcmp(row.name, name)) continue;
    copyText(destination, row.value, textCapacity);
    return 1;
  }
  return 0;
}

int GetDefaultAndReadRegistry(void*, const char* name) {
  int value = 0;
  GetPanelDefault(name, &value);
  return ReadRegistry(nullptr, name, value);
}

void GetDefaultAndReadRegistryStr(void*, char* destination, const char* name) {
  char text[textCapacity];
  ReadRegistryStr(nullptr, destination, name, GetPanelDefaultStr(name, text) ? text : "NOT DEFINED");
}

int ReadRegistryVEK(void*, const char* name, int defaultValue) {
  char defaultText[32], text[textCapacity];
  std::snprintf(defaultText, sizeof defaultText, "%d", defaultValue);
  ReadRegistryStr(nullptr, text, name, defaultText);
  return int(std::strtol(text, nullptr, 10));
}

void UpdatePanelDefaultsWS(const AsicInfo* info) {
  if (info->workstation) setDefault("TextureOptimisation", 1);
}

void __glZOXUpdatePanelDefaults(const AsicInfo* info, std::uint32_t) {
  static bool updated;  // the callers hold the process lock
  if (updated) return;
  updated = true;
  if (info->chipClass == 3) {
    if (isIntegrated(info->pciDeviceId)) setDefault("HardwareTransform", 0);
    textDefaults[0].value = "1 2 3 4 5 6 7 8 9 11";
    textDefaults[1].value = "<none>";
    adjustMemoryLayout(info);
  }
  UpdatePanelDefaultsWS(info);
}

std::uint32_t GetDbgLevelMask(void*) {
  static constexpr const char* names[] = {"DebugState",  "DebugTexture", "DebugShader", "DebugMemory", "DebugDrawable",
                                          "DebugSubmit", "DebugVertex",  "DebugPixel",  "DebugList",   "DebugEntry"};
  std::uint32_t mask = 1;
  for (int i = 0; i < 10; ++i) mask |= std::uint32_t(ReadRegistry(nullptr, names[i], 0)) << (10 - i);
  return mask;
}

void LoadEnvironment(ContextRecord* ctx) {
  Options& options = ctx->options;
  for (const FlagOption& option : flagOptions)
    options.*option.field = GetDefaultAndReadRegistry(nullptr, option.name) & 1;
  if (options.softwareRendering) options.hardwareTransform = false;
  if (!options.buffersInVideo && !options.buffersInAgp) options.systemBuffersOnly = true;
  ctx->chipContext.options.earlyDepth = GetDefaultAndReadRegistry(nullptr, "EarlyDepth") & 1;

  const bool shortNames = ReadRegistryVEK(nullptr, "VEK", 0) != 0;
  loadTextureOptions(options, shortNames);
  options.curvedSurfaces = plainOption("OGLCurvexMode", "CurvexMode", shortNames) & 1;
  if (!__glDevice->asic.capability50) options.agpTextures = false;

  AsicInfo info;
  const DRIContextNode* node = ctx->imports.node;
  const bool known = node && tnxX11GetAsicInfo(node->util->screen, &info);
  settle(__glDevice->asic.workstation, known && info.workstation);
}

}  // extern "C"
