// The chip's name for glGetString(GL_RENDERER).
#include <cstdio>

#include "client/context/context.h"
#include "client/context/entry/device.h"

namespace {

constexpr std::uint32_t unknownRevision = 255, firstFinalRevision = 3;

const char* generation(std::uint32_t id) {
  if (isQuisk(id)) return "Quisk";
  if (isFerron(id)) return "Ferron";
  if (isIntegrated(id)) return "Tavik Integrated";
  return isListed(selvoExpressIds, id) ? "Tavik Express" : "Tavik";
}

}  // namespace

extern "C" {

void __TavikBuildRendererString(ContextRecord* ctx) {
  const AsicInfo& asic = __glDevice->asic;
  const bool prototype = isListed(firstTavikIds, asic.pciDeviceId) && asic.revision < firstFinalRevision;
  const char* path = ctx->options.softwareRendering ? " SW ICD" : ctx->options.hardwareTransform ? "" : " SW TCL";
  char name[64];
  if (asic.revision == unknownRevision)
    std::snprintf(name, sizeof name, "Mirvo board of unknown revision");
  else
    std::snprintf(name, sizeof name, "Mirvo %s%s %04X%s", generation(asic.pciDeviceId), asic.workstation ? " Pro" : "",
                  asic.pciDeviceId, prototype ? " Prototype" : "");
  std::snprintf(ctx->misc.renderer, sizeof ctx->misc.renderer, "%s%s", name, path);
  __glZOXAppendOptsToRendererString(ctx);
}
}
