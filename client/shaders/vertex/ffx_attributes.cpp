// Texture coordinates, point sizes and unlit colours.
#include "client/shaders/vertex/ffx_writer.h"

namespace {

int generated(const FfxWriter& w, int unit, int coordinate, std::uint32_t mode, const FfxDestination& to) {
  const int plane = FFX_C_TEXGEN + 4 * unit + coordinate;
  FfxSource vector;
  switch (mode) {
    case FFX_GEN_EYE:
    case FFX_GEN_OBJECT:
      if (!w.hasConstant(plane)) return FFX_MISSING;
      if (mode == FFX_GEN_EYE) {
        FFX_TRY(ffxEyePosition(w));
        vector = w.read(FFX_EYE_POSITION);
      } else {
        if (!w.hasInput(FFX_IN_POSITION)) return FFX_MISSING;
        vector = w.input(FFX_IN_POSITION);
      }
      w.DotProduct(to, w.constant(plane), vector);
      return FFX_OK;
    case FFX_GEN_SPHERE:
      FFX_TRY(FFX_SphereGenVector(w.program));
      vector = w.read(FFX_SPHERE_MAP);
      break;
    case FFX_GEN_NORMAL:
      FFX_TRY(ffxNormal(w, vector));
      break;
    default:
      FFX_TRY(ffxReflection(w));
      vector = w.read(FFX_REFLECTION);
  }
  w.Move(to, vector);
  return FFX_OK;
}

int checkTexture(const FfxWriter& w, int unit) {
  if (unit < 0 || unit > 7) return FFX_BAD_INDEX;
  if (!w.hasOutput(FFX_OUT_TEXTURE + unit) || !w.hasInput(FFX_IN_TEXTURE + unit)) return FFX_MISSING;
  return FFX_OK;
}

}  // namespace

extern "C" {

int FFX_CopyTexture(FfxProgram* program, int unit) {
  FFX_STEP(program);
  FFX_TRY(checkTexture(w, unit));
  w.Move(w.output(FFX_OUT_TEXTURE + unit), w.input(FFX_IN_TEXTURE + unit));
  return FFX_OK;
}

int FFX_Texture(FfxProgram* program, int unit, int, int, int useMatrix, int matrixUnit, std::uint32_t modes) {
  FFX_STEP(program);
  if (!useMatrix && !modes) return FFX_CopyTexture(program, unit);
  FFX_TRY(checkTexture(w, unit));
  if (useMatrix && (matrixUnit < 0 || matrixUnit > 7)) return FFX_BAD_INDEX;
  if (useMatrix && !w.hasConstant(FFX_C_TEXTURE + matrixUnit)) return FFX_MISSING;
  const FfxDestination output = w.output(FFX_OUT_TEXTURE + unit);
  const auto lane = [](FfxDestination to, int k) {
    for (int i = 0; i < 4; ++i) to.write[i] = i == k;
    return to;
  };

  const FfxScratch made(w, FFX_TEMP_WHOLE, modes && useMatrix);
  if (!made.ok()) return FFX_NO_TEMPORARY;
  FfxSource coordinates = w.input(FFX_IN_TEXTURE + unit);
  if (modes) {
    const FfxDestination to = useMatrix ? FfxDestination(made) : output;
    const auto modeOf = [&](int k) { return modes >> 3 * k & 7; };
    if (!modeOf(0) || !modeOf(1) || !modeOf(2) || !modeOf(3)) w.Move(to, coordinates);
    for (int k = 0; k < 4; ++k)
      if (modeOf(k)) FFX_TRY(generated(w, unit, k, modeOf(k), lane(to, k)));
    if (useMatrix) coordinates = made;
  }
  for (int row = 0; row < 4 && useMatrix; ++row)
    w.DotProduct(lane(output, row), w.constant(FFX_C_TEXTURE + matrixUnit, row), coordinates);
  return FFX_OK;
}

int FFX_PointSprite(FfxProgram* program, int type, int useSquaredDistance) {
  FFX_STEP(program);
  if (type < FFX_ATTENUATED_PRODUCT || type > FFX_STATE_SIZE) return FFX_BAD_COUNT;
  const bool attenuated = type <= FFX_ATTENUATED_STATE_SIZE, ofState = type != FFX_ATTENUATED_VERTEX_SIZE;
  const bool ofVertex =
      type == FFX_ATTENUATED_PRODUCT || type == FFX_ATTENUATED_VERTEX_SIZE || type == FFX_SIZE_PRODUCT;
  if (!w.hasOutput(FFX_OUT_POINT_SIZE) || !w.hasConstant(FFX_C_POINT_CLAMP) ||
      (ofVertex && !w.hasInput(FFX_IN_POINT_SIZE)) || (ofState && !w.hasConstant(FFX_C_POINT)) ||
      (attenuated && !w.hasConstant(FFX_C_ATTENUATION)))
    return FFX_MISSING;

  const FfxScratch factor(w, FFX_TEMP_ONE), distances(w, FFX_TEMP_THREE, attenuated && !useSquaredDistance),
      product(w, FFX_TEMP_ONE, ofState);
  if (!ffxOk({&factor, &distances, &product})) return FFX_NO_TEMPORARY;
  const FfxSource clamp = ffxLanes(w.constant(FFX_C_POINT_CLAMP), 0, FFX_0, FFX_0, 1);
  const FfxSource stateSize = ofState ? ffxEach(w.constant(FFX_C_POINT), 2) : FfxSource{};
  const FfxSource vertexSize = ofVertex ? ffxEach(w.input(FFX_IN_POINT_SIZE), 0) : FfxSource{};
  FfxSource scale = factor;
  if (attenuated) {
    FFX_TRY(ffxSquaredDistance(w));
    const FfxSource squared = w.read(FFX_SQUARED_DISTANCE), coefficients = ffxXyz0(w.constant(FFX_C_ATTENUATION));
    if (useSquaredDistance) {
      w.DotProduct(factor, coefficients, ffxLanes(squared, 0, FFX_0, FFX_1, FFX_0));
    } else {
      FFX_TRY(FFX_InverseVertexRange(program));
      w.Multiply(distances.lanes(FFX_X | FFX_Y), ffxLanes(w.read(FFX_INVERSE_DISTANCE), 0, FFX_1, FFX_0, FFX_0),
                 squared);
      w.DotProduct(factor, coefficients, ffxLanes(distances, 1, 0, FFX_1, FFX_0));
    }
    w.RecipSqrtFF(factor, factor);
  }
  FfxSource size = vertexSize;
  if (type == FFX_ATTENUATED_PRODUCT) {
    w.Multiply(product, vertexSize, stateSize);
    size = product;
  } else if (type == FFX_ATTENUATED_STATE_SIZE) {
    w.Move(product, stateSize);  // an instruction can read one constant, and the clamp is one
    size = product;
  } else if (type == FFX_SIZE_PRODUCT) {
    w.Move(product, stateSize);
    scale = product;
  } else if (type == FFX_STATE_SIZE) {
    w.Move(product, stateSize);
    size = product;
    scale = ffxEach(product, FFX_1);
  }
  w.MultiplyClamp(factor, scale, size, clamp);
  w.Add(w.output(FFX_OUT_POINT_SIZE), factor, ffxEach(w.constant(FFX_C_POINT_CLAMP), 2));  // soft edge: 0 or 1
  return FFX_OK;
}

int FFX_CopyPsSize(FfxProgram* program) {
  FFX_STEP(program);
  if (!w.hasOutput(FFX_OUT_POINT_SIZE) || !w.hasInput(FFX_IN_POINT_SIZE)) return FFX_MISSING;
  w.Move(w.output(FFX_OUT_POINT_SIZE), ffxEach(w.input(FFX_IN_POINT_SIZE), 0));
  return FFX_OK;
}

int FFX_CopyColor(FfxProgram* program, int color, int input, int face) {
  FFX_STEP(program);
  constexpr int primary = 3;
  if (face < 0 || face > 1 || input < 0 || input > 7) return FFX_BAD_INDEX;
  const int output = (color == primary ? FFX_OUT_PRIMARY : FFX_OUT_SECONDARY) + face;
  if (!w.hasOutput(output) || !w.hasInput(FFX_IN_COLOR + input)) return FFX_MISSING;
  const bool carriesFog = w.hardware() && program->outputs[output] == program->outputs[FFX_OUT_FOG];
  w.Move(w.output(output, carriesFog ? FFX_XYZ : FFX_XYZW), w.input(FFX_IN_COLOR + input));
  return FFX_OK;
}
}
