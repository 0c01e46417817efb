// Lighting. The colour sum of each face starts with emission and scene ambient, each light is added in turn, and the
// result goes to the colour outputs. Terms for which a light is black are omitted.
#include "client/shaders/vertex/ffx_writer.h"

namespace {

// Relies on the back-face entry following directly after the front-face one in FfxShared.
FfxShared faced(FfxShared shared, int face) { return static_cast<FfxShared>(shared + face); }

// Source of a material property: a colour of the vertex, or a constant.
int ffxSelectColorSource(const FfxWriter& w, int face, FfxProperty property, FfxSource& color, bool& isConstant) {
  // Indexed by `property`, so the order has to match FfxProperty. Shininess isn't in this table;
  // shininessOf looks it up.
  constexpr int items[] = {FFX_C_MATERIAL, FFX_C_MATERIAL + 1, FFX_C_MATERIAL + 2, FFX_C_SPECULAR};
  const std::uint32_t source = w.state.sources[face][property];
  // Values below FFX_FRONT_MATERIAL number a vertex colour; the others name a material constant.
  // The face only picks the entry in the source table, and that entry decides whether front or
  // back material is read.
  isConstant = source >= FFX_FRONT_MATERIAL;
  if (isConstant) {
    const int item = ffxMaterial(source == FFX_BACK_MATERIAL, items[property]);
    if (!w.hasConstant(item)) return FFX_MISSING;
    color = w.constant(item);
  } else {
    const int input = FFX_IN_COLOR + static_cast<int>(source);
    if (!w.hasInput(input)) return FFX_MISSING;
    color = w.input(input);
  }
  return FFX_OK;
}

// Two-sided lighting doubles the sums, coefficients and outputs. A separate specular sum is kept
// only if it was asked for and specular is needed at all; otherwise specular is added to the main
// sum.
struct LitFaces {
  explicit LitFaces(const FfxWriter& w)
      : count(w.state.twoSide ? 2 : 1), separate(w.state.separateSpecular && w.state.specularNeeded) {}

  int count;
  bool separate;  // the specular colour has its own sum
};

FfxSource sumOf(const FfxWriter& w, int face) { return w.read(faced(FFX_LIT, face)); }
// Only xyz of a sum is written. Its w has no defined value, which is why diffuseTerm reads the sum
// with w replaced by 0.
FfxDestination toSum(const FfxWriter& w, int face) { return w.to(w.program->shared[FFX_LIT + face], FFX_XYZ); }

// Prefers the temporary in which startFace stored a constant material, so callers can combine the
// result with a light constant in one instruction.
int ambientMaterial(const FfxWriter& w, int face, FfxSource& color) {
  if (w.has(faced(FFX_LIT_AMBIENT, face))) {
    color = w.read(faced(FFX_LIT_AMBIENT, face));
    return FFX_OK;
  }
  bool isConstant;
  return ffxSelectColorSource(w, face, FFX_AMBIENT, color, isConstant);
}

// An instruction can read one constant, so a constant material is copied to a temporary first.
int startFace(const FfxWriter& w, int face, bool ambientShared) {
  FfxSource ambient, emission;
  bool ambientConstant, emissionConstant;
  FFX_TRY(ffxSelectColorSource(w, face, FFX_AMBIENT, ambient, ambientConstant));
  FFX_TRY(ffxSelectColorSource(w, face, FFX_EMISSION, emission, emissionConstant));
  const FfxSource modelAmbient = w.constant(FFX_C_MODEL_AMBIENT);
  // Adds the ambient of lights in FFX_SUMMED mode in one step; ambientTerm skips those lights, so
  // they aren't counted twice.
  const auto addLights = [&](const FfxSource& material) {
    if (w.hasConstant(FFX_C_SUMMED_AMBIENT))
      w.MultiplyAdd(toSum(w, face), material, w.constant(FFX_C_SUMMED_AMBIENT), sumOf(w, face));
  };
  if (ambientConstant) {
    // The temporary stays allocated after this function, because ambientTerm reads the material
    // from it for later lights.
    FFX_TRY(w.allocate(faced(FFX_LIT_AMBIENT, face), FFX_TEMP_THREE));
    const FfxSource material = w.read(faced(FFX_LIT_AMBIENT, face));
    w.Move(w.to(faced(FFX_LIT_AMBIENT, face)), ambient);
    if (!emissionConstant) {
      w.MultiplyAdd(toSum(w, face), material, modelAmbient, emission);
    } else {
      // With both properties constant, one scene constant takes the place of the multiply and add,
      // which would have to read two constants.
      const int scene = ffxMaterial(face, FFX_C_SCENE);
      if (!w.hasConstant(scene)) return FFX_MISSING;
      w.Move(toSum(w, face), w.constant(scene));
    }
    addLights(material);
    return FFX_OK;
  }
  // The front sum holds the shared ambient part, still without emission. The back sum has to be
  // derived from it before the front emission is added: with a shared 0.2 and emissions of 0.1 in
  // front and 0.3 behind, the back becomes 0.5 and then the front 0.3. The other order would leak
  // the front emission into the back.
  if (ambientShared && face == 1) {
    FfxSource frontEmission;
    bool ignored;
    FFX_TRY(ffxSelectColorSource(w, 0, FFX_EMISSION, frontEmission, ignored));
    w.Add(toSum(w, 1), sumOf(w, 0), emission);
    w.Add(toSum(w, 0), sumOf(w, 0), frontEmission);
    return FFX_OK;
  }
  w.Multiply(toSum(w, face), ambient, modelAmbient);
  // With a shared ambient, emission waits until the back face has copied the sum.
  if (!ambientShared) w.Add(toSum(w, face), sumOf(w, face), emission);
  addLights(ambient);
  return FFX_OK;
}

struct LightColors {
  int ambient, diffuse, specular;
};

// Checks modes, constants and outputs before an instruction for the light is written. FFX_SUMMED
// is accepted for ambient only. White and black need no colour constant, while a coloured diffuse
// or specular term needs either the product with the material or the light's own colour.
int checkLight(const FfxWriter& w, int light, const LightColors& colors) {
  if (light < 0 || light >= lightCount) return FFX_BAD_INDEX;
  const auto outside = [](int mode, FfxLightColor maximum) { return mode < 0 || mode > static_cast<int>(maximum); };
  if (outside(colors.ambient, FFX_SUMMED) || outside(colors.diffuse, FFX_COLORED) ||
      outside(colors.specular, FFX_COLORED))
    return FFX_BAD_COUNT;
  const auto has = [&](int constant) { return w.hasConstant(ffxLight(light, constant)); };
  if (!has(FFX_L_VECTOR) || (colors.ambient == FFX_COLORED && !has(FFX_L_AMBIENT))) return FFX_MISSING;
  for (int face = 0; face < LitFaces(w).count; ++face) {
    // The sums are allocated by FFX_StartLighting, so a light that comes before it fails here.
    if (!w.has(faced(FFX_LIT, face)) || !w.hasOutput(FFX_OUT_PRIMARY + face)) return FFX_MISSING;
    if (colors.diffuse == FFX_COLORED && !has(FFX_L_MATERIAL_DIFFUSE + face) && !has(FFX_L_DIFFUSE)) return FFX_MISSING;
    if (colors.specular == FFX_COLORED && !has(FFX_L_MATERIAL_SPECULAR + face) && !has(FFX_L_SPECULAR))
      return FFX_MISSING;
  }
  return FFX_OK;
}

int shininessOf(const FfxWriter& w, int face, FfxSource& shininess) {
  const std::uint32_t source = w.state.sources[face][FFX_SHININESS];
  if (source > 3) return FFX_BAD_COUNT;
  // Sources 0 and 1 are z and w of the vertex input; 2 and 3 are z of the first shininess constant
  // and w of the second.
  const int component = source % 2 ? 3 : 2;
  if (source < 2) {
    if (!w.hasInput(FFX_IN_SHININESS)) return FFX_MISSING;
    shininess = ffxEach(w.input(FFX_IN_SHININESS), component);
  } else {
    const int item = FFX_C_SHININESS + static_cast<int>(source - 2);
    if (!w.hasConstant(item)) return FFX_MISSING;
    shininess = ffxEach(w.constant(item), component);
  }
  return FFX_OK;
}

// Lighting coefficients of each face: x = 1, y = diffuse, z = specular.
int coefficients(const FfxWriter& w, const LitFaces& faces, const FfxSource& normal, const FfxSource& normalDotLight,
                 const FfxSource* halfVector, const FfxSource& toLight, bool specular, const FfxScratch (&lit)[2]) {
  if (!specular) {
    for (int face = 0; face < faces.count; ++face) {
      const FfxSource d = face ? ffxNegated(normalDotLight) : normalDotLight;
      // A specular dot product of 0 with exponent 1 gives a specular coefficient of 0, while the
      // diffuse one is computed as usual. The constants come from lane selects, so no constant
      // register is read.
      w.LightCoeffDX(w.to(lit[face].temp, FFX_XYZ), ffxEach(d, FFX_0), d, ffxEach(normalDotLight, FFX_1));
    }
    return FFX_OK;
  }
  const FfxScratch normalDotHalf(w, FFX_TEMP_ONE), length(w, FFX_TEMP_ONE);
  if (!ffxOk({&normalDotHalf, &length})) return FFX_NO_TEMPORARY;
  if (halfVector) {
    w.DotProduct(normalDotHalf, ffxXyz0(*halfVector), normal);
  } else {
    // lit[0] is free as scratch space until the final loop writes the coefficients; the half
    // vector is no longer needed by then.
    const FfxScratch& half = lit[0];
    if (w.state.localViewer) {
      FFX_TRY(FFX_UnitVertex(w.program));
      w.Add(half, ffxXyz0(toLight), ffxNegated(w.read(FFX_EYE_VECTOR)));
    } else {
      // Without a local viewer, the direction to the eye is (0, 0, 1) for the whole scene.
      w.Add(half, ffxXyz0(toLight), ffxLanes(toLight, FFX_0, FFX_0, FFX_1, FFX_0));
    }
    // Scales the dot product instead of normalizing the half vector. For half (0, 0, 2) and normal
    // (0, 0, 1) the dot product is 2 and the squared length 4, so the result is 2 * 0.5 = 1.
    w.DotProduct(length, half, half);
    w.DotProduct(normalDotHalf, half, normal);
    w.RecipSqrtFF(length, length);
    w.Multiply(normalDotHalf, normalDotHalf, length);
  }
  for (int face = 0; face < faces.count; ++face) {
    FfxSource shininess;
    FFX_TRY(shininessOf(w, face, shininess));
    const FfxSource h = normalDotHalf, d = normalDotLight;
    // The back face has the opposite normal, so negating both dot products is enough and nothing
    // is computed again.
    w.LightCoeffDX(w.to(lit[face].temp, FFX_XYZ), face ? ffxNegated(h) : h, face ? ffxNegated(d) : d, shininess);
  }
  return FFX_OK;
}

int specularTerm(const FfxWriter& w, const LitFaces& faces, int face, int light, int mode, bool first,
                 const FfxSource& lit) {
  const FfxShared sum = faces.separate ? faced(FFX_LIT_SPECULAR, face) : faced(FFX_LIT, face);
  const FfxDestination to = w.to(w.program->shared[sum], FFX_XYZ);
  // FFX_StartLighting allocates the separate sum without clearing it, so the first light has to
  // assign where later ones add. A black first light therefore writes zeros.
  const bool starts = first && faces.separate;
  if (mode == FFX_BLACK) {
    if (starts) w.Move(to, ffxEach(lit, FFX_0));
    return FFX_OK;
  }
  const FfxSource share = ffxEach(lit, 2);
  const auto add = [&](const FfxSource& a, const FfxSource& b) {
    if (starts)
      w.Multiply(to, a, b);
    else
      w.MultiplyAdd(to, a, b, w.read(sum));
  };
  // Material times light colour in a single constant, which saves an instruction.
  const int product = ffxLight(light, FFX_L_MATERIAL_SPECULAR + face);
  if (mode == FFX_COLORED && w.hasConstant(product)) {
    add(w.constant(product), share);
    return FFX_OK;
  }
  FfxSource material;
  bool isConstant;
  FFX_TRY(ffxSelectColorSource(w, face, FFX_SPECULAR, material, isConstant));
  if (mode == FFX_WHITE) {
    add(material, share);
    return FFX_OK;
  }
  const FfxScratch x(w, FFX_TEMP_THREE);
  if (!x.ok()) return FFX_NO_TEMPORARY;
  const FfxSource color = w.constant(ffxLight(light, FFX_L_SPECULAR));
  // At most one constant per instruction: a constant material is multiplied by the coefficient
  // first and the light colour comes second; a vertex colour is multiplied by the light colour at
  // once.
  w.Multiply(x, material, isConstant ? share : color);
  add(x, isConstant ? color : share);
  return FFX_OK;
}

// The last light writes the output, with the material's alpha.
int diffuseTerm(const FfxWriter& w, int face, int light, int mode, bool last, const FfxSource& lit) {
  const FfxDestination to = last ? w.output(FFX_OUT_PRIMARY + face) : toSum(w, face);
  // A black light may be skipped unless it is the last, since the output still has to be written
  // then.
  if (mode == FFX_BLACK && !last) return FFX_OK;
  // With w of 1 in the coefficient and 0 in the sum, alpha passes through the multiply-add
  // unchanged: 0.5 * 1 + 0 = 0.5. For lights before the last, the destination mask drops it.
  const FfxSource share = ffxLanes(lit, 1, 1, 1, FFX_1), sum = ffxXyz0(sumOf(w, face));
  const int product = ffxLight(light, FFX_L_MATERIAL_DIFFUSE + face);
  if (mode == FFX_COLORED && w.hasConstant(product)) {
    // The w of this constant reaches the output as alpha, so it has to hold the material's alpha.
    w.MultiplyAdd(to, w.constant(product), share, sum);
    return FFX_OK;
  }
  FfxSource material;
  bool isConstant;
  FFX_TRY(ffxSelectColorSource(w, face, FFX_DIFFUSE, material, isConstant));
  if (mode == FFX_BLACK) {
    // One multiply joins the two: the sum times 1 in xyz, and 1 times the material's alpha in w.
    w.Multiply(to, ffxXyz1(sum), ffxLanes(material, FFX_1, FFX_1, FFX_1, 3));
    return FFX_OK;
  }
  if (mode == FFX_WHITE) {
    w.MultiplyAdd(to, material, share, sum);
    return FFX_OK;
  }
  const FfxScratch x(w, FFX_TEMP_WHOLE);
  if (!x.ok()) return FFX_NO_TEMPORARY;
  // The light's own alpha must not scale the material's, hence the 1 in w.
  const FfxSource color = ffxXyz1(w.constant(ffxLight(light, FFX_L_DIFFUSE)));
  w.Multiply(x, material, isConstant ? share : color);
  w.MultiplyAdd(to, x, isConstant ? color : share, sum);
  return FFX_OK;
}

// `factor`: attenuation and spotlight factor of the light; null: 1.
int ambientTerm(const FfxWriter& w, int face, int light, int mode, const FfxSource* factor) {
  // Summed lights were already added by startFace.
  if (mode == FFX_BLACK || mode == FFX_SUMMED) return FFX_OK;
  FfxSource material;
  FFX_TRY(ambientMaterial(w, face, material));
  const FfxSource sum = sumOf(w, face);
  if (mode == FFX_WHITE) {
    if (factor)
      w.MultiplyAdd(toSum(w, face), material, *factor, sum);
    else
      w.Add(toSum(w, face), material, sum);
    return FFX_OK;
  }
  const FfxSource color = w.constant(ffxLight(light, FFX_L_AMBIENT));
  if (!factor) {
    w.MultiplyAdd(toSum(w, face), material, color, sum);
    return FFX_OK;
  }
  // Material, light colour and factor make three multiplicands, one more than a multiply-add
  // takes.
  const FfxScratch x(w, FFX_TEMP_WHOLE);
  if (!x.ok()) return FFX_NO_TEMPORARY;
  w.Multiply(x, material, color);
  w.MultiplyAdd(toSum(w, face), x, *factor, sum);
  return FFX_OK;
}

// Writes the terms of one light for the lit faces. Ambient and specular have to come before
// diffuse: they may add to the main sum, and the last light's diffuse term reads that sum to write
// the output, so later additions would be lost.
int lightFaces(const FfxWriter& w, int light, bool first, bool last, const LightColors& colors, const FfxSource& normal,
               const FfxSource& toLight, const FfxSource* halfVector, const FfxSource* factor) {
  const LitFaces faces(w);
  const FfxScratch normalDotLight(w, FFX_TEMP_ONE);
  // The second set of coefficients is requested only for two-sided lighting.
  const FfxScratch lit[2] = {{w, FFX_TEMP_THREE}, {w, FFX_TEMP_THREE, faces.count == 2}};
  if (!ffxOk({&normalDotLight, &lit[0], &lit[1]})) return FFX_NO_TEMPORARY;
  w.DotProduct(normalDotLight, ffxXyz0(toLight), normal);
  for (int face = 0; face < faces.count; ++face) FFX_TRY(ambientTerm(w, face, light, colors.ambient, factor));
  FFX_TRY(coefficients(w, faces, normal, normalDotLight, halfVector, toLight, colors.specular != FFX_BLACK, lit));
  for (int face = 0; face < faces.count; ++face) {
    // Attenuation is applied to the coefficients once, which covers both diffuse and specular.
    // Ambient doesn't use the coefficients and gets the factor in ambientTerm.
    if (factor) w.Multiply(w.to(lit[face].temp, FFX_XYZ), *factor, lit[face]);
    FFX_TRY(specularTerm(w, faces, face, light, colors.specular, first, lit[face]));
    FFX_TRY(diffuseTerm(w, face, light, colors.diffuse, last, lit[face]));
  }
  return FFX_OK;
}

}  // namespace

extern "C" {

// Has to run before the lights: it allocates the sums and puts emission and scene ambient in them.
int FFX_StartLighting(FfxProgram* program) {
  FFX_STEP(program);
  if (!w.hasConstant(FFX_C_MODEL_AMBIENT)) return FFX_MISSING;
  const LitFaces faces(w);
  const auto& sources = w.state.sources;
  // Sharing needs the same vertex colour on both faces. Constant materials are excluded, as
  // startFace handles them on a path of their own.
  const bool ambientShared = faces.count == 2 && sources[0][FFX_AMBIENT] < FFX_FRONT_MATERIAL &&
                             sources[0][FFX_AMBIENT] == sources[1][FFX_AMBIENT];
  for (int face = 0; face < faces.count; ++face) FFX_TRY(w.allocate(faced(FFX_LIT, face), FFX_TEMP_WHOLE));
  for (int face = 0; face < faces.count; ++face) {
    FFX_TRY(startFace(w, face, ambientShared));
    if (faces.separate) FFX_TRY(w.allocate(faced(FFX_LIT_SPECULAR, face), FFX_TEMP_THREE));
  }
  return FFX_OK;
}

int FFX_InfiniteLight(FfxProgram* program, int light, int first, int last, int ambient, int diffuse, int specular) {
  FFX_STEP(program);
  const LightColors colors = {ambient, diffuse, specular};
  FFX_TRY(checkLight(w, light, colors));
  // With a distant light and a distant viewer the half vector is the same for the whole scene, so
  // it comes as a constant. A local viewer makes `coefficients` compute it per vertex.
  const bool constantHalf = specular && !w.state.localViewer;
  if (constantHalf && !w.hasConstant(ffxLight(light, FFX_L_HALF))) return FFX_MISSING;
  FfxSource normal;
  FFX_TRY(ffxNormal(w, normal));
  const FfxSource half = constantHalf ? w.constant(ffxLight(light, FFX_L_HALF)) : FfxSource{};
  return lightFaces(w, light, first, last, colors, normal, w.constant(ffxLight(light, FFX_L_VECTOR)),
                    constantHalf ? &half : nullptr, nullptr);
}

int FFX_LocalLight(FfxProgram* program, int light, int first, int last, int attenuated, int constantOnly, int wIsOne,
                   int ambient, int diffuse, int specular) {
  FFX_STEP(program);
  const LightColors colors = {ambient, diffuse, specular};
  FFX_TRY(checkLight(w, light, colors));
  const auto [spot, focused] = std::pair(w.state.lights[light].spot, w.state.lights[light].focused);
  const auto constant = [&](int item) { return w.constant(ffxLight(light, item)); };
  const auto has = [&](int item) { return w.hasConstant(ffxLight(light, item)); };
  // Checked before the first instruction of the light, so that a missing constant doesn't leave
  // half a light in the program.
  if ((attenuated && !has(constantOnly ? FFX_L_CONSTANT_ATTENUATION : FFX_L_ATTENUATION)) ||
      (spot && (!has(FFX_L_HALF) || !has(FFX_L_SPOT_CUTOFF))) || (focused && !has(FFX_L_SPOT_EXPONENT)))
    return FFX_MISSING;
  FfxSource normal;
  FFX_TRY(ffxNormal(w, normal));
  FFX_TRY(ffxEyePosition(w));

  const FfxScratch toLight(w, FFX_TEMP_THREE), distances(w, FFX_TEMP_THREE), distance(w, FFX_TEMP_ONE),
      cone(w, FFX_TEMP_ONE, spot);
  if (!ffxOk({&toLight, &distances, &distance, &cone})) return FFX_NO_TEMPORARY;
  const FfxSource eye = w.read(FFX_EYE_POSITION), position = constant(FFX_L_VECTOR);
  const bool byDistance = attenuated && !constantOnly;
  // For eye x = 2, w = 2 and a light at x = 5 this gives 5 - 0.5 * 2 = 4, the true distance.
  if (wIsOne && byDistance) {  // attenuation needs the true distance: divide by the vertex's w
    w.RecipFF(distance, ffxEach(eye, 3));
    w.MultiplyAdd(toLight, ffxNegated(distance), eye, position);
  } else if (wIsOne) {
    // Only the direction matters here, so the vector may stay scaled by the vertex's w and the
    // reciprocal is saved. In the example above it is 2 * 5 - 2 = 8, which the normalization below
    // reduces to the same direction.
    w.MultiplyAdd(toLight, ffxEach(eye, 3), position, ffxNegated(eye));
  } else {
    // Cross-multiplying by both w's avoids a division, and also works for a light whose w is 0.
    w.Multiply(toLight, ffxEach(eye, 3), position);
    w.MultiplyAdd(toLight, ffxNegated(ffxEach(position, 3)), eye, toLight);
  }
  w.DotProduct(distances.lanes(FFX_X), toLight, toLight);
  // `distance` now holds the reciprocal of the length, not the length. The vector has to be
  // normalized with it before the attenuation code overwrites it.
  w.RecipSqrtFF(distance, ffxEach(distances, 0));
  // The distance is its square times its reciprocal, which `distance` still holds.
  w.Multiply(toLight, distance, toLight);
  if (byDistance) {
    w.Multiply(distances.lanes(FFX_Y), distance, ffxEach(distances, 0));
    // The lanes are squared distance, distance and 1, so the constant holds the quadratic, linear
    // and constant factors in that order. At distance 4 with factors (0, 0.25, 1) the sum is 2,
    // and its reciprocal 0.5 is the attenuation.
    w.DotProduct(distance, ffxXyz0(constant(FFX_L_ATTENUATION)), ffxLanes(distances, 0, 1, FFX_1, FFX_0));
    w.RecipFF(distance, distance);
  }
  if (spot) {
    // For a spotlight, FFX_L_HALF is the axis of the cone and not a half vector.
    w.DotProduct(cone, ffxXyz0(constant(FFX_L_HALF)), toLight);
    if (focused) {
      const FfxScratch inside(w, FFX_TEMP_ONE);
      if (!inside.ok()) return FFX_NO_TEMPORARY;
      // The comparison gives 1 or 0 and needs the unmodified cosine, so it comes before the
      // multiply. That multiply sets the cosine to 0 outside the cone, so the power below never
      // gets a negative base and leaves those vertices dark.
      w.SetGreaterThanEqual(inside, cone, constant(FFX_L_SPOT_CUTOFF));
      w.Multiply(cone, cone, inside);
      w.PowerFuncFF(cone, cone, constant(FFX_L_SPOT_EXPONENT));
    } else {
      w.SetGreaterThanEqual(cone, cone, constant(FFX_L_SPOT_CUTOFF));
    }
    // Cone and attenuation merge into one factor, since lightFaces takes only one.
    if (attenuated) w.Multiply(cone, cone, constantOnly ? constant(FFX_L_CONSTANT_ATTENUATION) : FfxSource(distance));
  } else if (attenuated && constantOnly) {
    w.Move(distance, constant(FFX_L_CONSTANT_ATTENUATION));
  }
  // For a light with neither cone nor attenuation `distance` still holds the reciprocal length,
  // which is no factor; null is passed instead. The half vector is null too, because it changes
  // with the vertex.
  const FfxSource factor = spot ? cone : distance;
  return lightFaces(w, light, first, last, colors, normal, toLight, nullptr, spot || attenuated ? &factor : nullptr);
}

int FFX_EndLighting(FfxProgram* program, int lights) {
  FFX_STEP(program);
  const LitFaces faces(w);
  const bool fog = w.state.fogMode;
  for (int face = 0; face < faces.count; ++face) {
    // With no lights, no last light has written the primary colour. The black mode of diffuseTerm
    // does it here, copying the sum with the material's alpha; it doesn't use the light number or
    // the coefficients.
    if (lights == 0) {
      if (!w.has(faced(FFX_LIT, face)) || !w.hasOutput(FFX_OUT_PRIMARY + face)) return FFX_MISSING;
      FFX_TRY(diffuseTerm(w, face, 0, FFX_BLACK, true, sumOf(w, face)));
    }
    const int output = FFX_OUT_SECONDARY + face;
    // The secondary colour is written if it carries separate specular, fog in its alpha, or a
    // copied secondary colour.
    if (!faces.separate && !fog && !w.state.copiesSecondary) continue;
    if (!w.hasOutput(output)) continue;  // not in the vertex format

    FfxSource alpha;
    bool ignored;
    // When fog and this colour share a register, the alpha lane belongs to fog: the distance if
    // that is passed on, otherwise the finished factor, which ffxFog has to leave in
    // FFX_FOG_FACTOR.
    if (w.hardware() && fog && program->outputs[FFX_OUT_FOG] == program->outputs[output]) {
      if (program->fogPassed) {
        FFX_TRY(ffxFogDistance(w, alpha));
      } else {
        FFX_TRY(ffxFog(program));
        if (!w.has(FFX_FOG_FACTOR)) return FFX_MISSING;
        alpha = w.read(FFX_FOG_FACTOR);
      }
    } else {
      FFX_TRY(ffxSelectColorSource(w, face, FFX_SPECULAR, alpha, ignored));
    }
    const FfxSource factor = ffxLanes(alpha, FFX_1, FFX_1, FFX_1, 3);
    // xyz is the specular sum, or 0, times 1, and w is 1 times the chosen alpha: sum (0.2, 0.1, 0)
    // with alpha 0.3 gives (0.2, 0.1, 0, 0.3). With no lights the separate sum was never written,
    // so zeros are used even if it exists.
    w.Multiply(w.output(output),
               faces.separate && lights ? ffxXyz1(w.read(faced(FFX_LIT_SPECULAR, face)))
                                        : ffxLanes(alpha, FFX_0, FFX_0, FFX_0, FFX_1),
               factor);
  }
  return FFX_OK;
}
}
