#include "client/chip/immediate/written_vertices.h"

#include <algorithm>
#include <cstring>

#include "client/context/state/shared_objects.h"
#include "client/state/stages.h"
#include "client/vertex/vertex_pipeline.h"

namespace immediate {

WrittenVertices::WrittenVertices(ContextRecord* ctx) : ctx_(ctx), programmed_(vertexStageProgrammed(ctx)) {
  if (!programmed_) return;
  const SharedObjects shared(ctx);
  inputs_ = inputsInUse(ctx);
  attributes_ = {};
  takeCurrentAttributes(ctx, &attributes_);
  prepareVertexProgram(ctx);
}

// Null: programs do not read this register.
float* WrittenVertices::attributeAt(std::uint32_t address) {
  const auto* const generic = std::ranges::find_if(inputs_, [=](const ProgramInput& input) {
    return input.attribute > 0 && address == latchRegister(static_cast<std::uint32_t>(input.latch));
  });
  if (generic != inputs_.end()) return attributes_.attrib[generic->attribute];
  if (address >= REG_TEX_COORD && address < REG_TEX_COORD + 16 * maxTextureCoords)
    return attributes_.texture[(address - REG_TEX_COORD) / 16];
  if (address >= REG_WEIGHT && address < REG_WEIGHT + 16) return attributes_.weights + (address - REG_WEIGHT) / 4;
  switch (address) {
    case REG_NORMAL:
      return attributes_.normal;
    case REG_COLOR:
    case REG_COLOR_BYTES:
      return attributes_.frontColor;
    case REG_SECONDARY_COLOR:
    case REG_SECONDARY_BYTES:
      return attributes_.secondaryColor;
    case REG_FOG_COORD:
      return &attributes_.fogCoord;
    default:
      return nullptr;
  }
}

bool WrittenVertices::take(const std::uint32_t* packet) {
  const auto words = static_cast<std::size_t>(nextPacket(packet) - packet - 1);
  if (isPosition(*packet)) {
    float place[4] = {0, 0, 0, 1};
    std::memcpy(place, packet + 1, words * sizeof(float));
    if (!programmed_) return __glXForm4(clip_, place, &ctx_->vertex.transform.modelview[0]->mvp), true;
    SoftwareVertex vertex = attributes_;  // inputs and outputs share their fields
    std::copy_n(place, 4, vertex.obj);
    runVertexProgram(ctx_, &vertex);
    std::copy_n(vertex.clip, 4, clip_);
    return true;
  }
  if (!programmed_ || *packet == packetFiller) return false;
  const std::uint32_t address = firstRegister(*packet);
  float* const attribute = attributeAt(address);
  if (!attribute) return false;
  if (address == REG_COLOR_BYTES || address == REG_SECONDARY_BYTES)
    for (int i = 0; i < 4; ++i) attribute[i] = normalised(static_cast<std::uint8_t>(packet[1] >> 8 * i));
  else
    std::memcpy(attribute, packet + 1, std::min<std::size_t>(words, 4) * sizeof(float));
  return false;
}

}  // namespace immediate
