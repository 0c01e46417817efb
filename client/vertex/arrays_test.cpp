/*
 * Checks the conversion of array elements to floats, the copying of whole vertices and the lock
 * state of client arrays. The converters are called straight from their tables with hand-made
 * bytes. The copying test fills descriptors over random memory and compares a specialised routine
 * with the general one byte for byte. The lock test goes through the entry points and reads the
 * error after each call.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <random>

#include "client/context/vertex/array_formats.h"
#include "client/dispatch/gl_routines.h"
#include "client/testing/test_context.h"

namespace {

// Returns the raw bytes of the components, so that elements of different types fit in one table of
// cases.
template <class Component>
std::vector<std::uint8_t> element(std::vector<Component> components) {
  const auto* first = reinterpret_cast<const std::uint8_t*>(components.data());
  return {first, first + components.size() * sizeof(Component)};
}

TEST(ArrayConverters, ConvertLikeImmediateCalls) {
  TestContext ctx;
  // Signed integers map by (2c + 1) / (2^n - 1), so a byte of 0 becomes 1 / 255 and -128 becomes
  // -1. Colours given as GL_INT or GL_DOUBLE are expected clamped to 0..1: -5 gives 0 and 2 gives
  // 1. Missing components of colours and generic attributes are filled from 0, 0, 0, 1.
  const struct {
    const ArrayFetchTable& table;
    GLenum type;
    std::vector<std::uint8_t> element;
    std::vector<float> expected;
  } cases[] = {
      {__vaColorCopyTable, GL_UNSIGNED_BYTE, element<GLubyte>({255, 0, 128, 255}), {1, 0, 0.50196081f, 1}},
      {__vaColorCopyTable, GL_BYTE, element<GLbyte>({-128, 127, 0}), {-1, 1, 1 / 255.f, 1}},
      {__vaColorCopyTable, GL_INT, element<GLint>({-5, INT32_MAX, 0}), {0, 1, 2.3283075e-10f, 1}},
      {__vaColorCopyTable, GL_DOUBLE, element<GLdouble>({2, 0.25, -1, 0.5}), {1, 0.25f, 0, 0.5f}},
      {__vaNormalCopyTable, GL_SHORT, element<GLshort>({-32768, 0, 32767}), {-1, 1 / 65535.f, 1}},
      {__vaGenericCopyTable, GL_FLOAT, element<GLfloat>({0.5f, 0.25f}), {0.5f, 0.25f, 0, 1}},
      {__vaGenericCopyTable, GL_SHORT, element<GLshort>({-7}), {-7, 0, 0, 1}},
      {__vaWeightCopyTable, GL_UNSIGNED_SHORT, element<GLushort>({65535, 0}), {1, 0}},
      {__vaFogCoordCopyTable, GL_DOUBLE, element<GLdouble>({12.5}), {12.5f}},
  };
  for (const auto& [table, type, bytes, expected] : cases) {
    // The component count follows from the bytes: three shorts are 6 / 2 = 3.
    const int size = static_cast<int>(bytes.size()) / __vaTypeSize[type - GL_BYTE];
    // The 9s are sentinels. The longest result has four floats, so a fifth is there to show a
    // write past the end.
    float field[5] = {9, 9, 9, 9, 9};
    table[static_cast<std::size_t>(arrayFormat(type, size))](ctx.get(), bytes.data(), field);
    EXPECT_EQ(std::vector<float>(field, field + expected.size()), expected) << std::hex << type << ' ' << size;
    EXPECT_EQ(field[expected.size()], 9) << "it wrote too much";
  }
}

struct Arrays : testing::Test {
  WholeContext ctx;
  VertexArrayState& arrays = ctx->vertex.arrays;
  std::vector<std::uint8_t> memory = std::vector<std::uint8_t>(4096);

  void set(int place, GLenum type, int size, int stride, const ArrayCallTable& calls, const ArrayFetchTable& copies) {
    VertexArrayDescriptor& array = arrays.arrays[place];
    const auto format = static_cast<std::size_t>(arrayFormat(type, size));
    // Each array starts 4 bytes per place into the shared memory, so colour, at place 16, starts
    // at byte 64.
    array.address = memory.data() + 4 * place;
    array.size = size;
    array.type = type;
    array.stride = stride;
    array.callProc = calls[format];
    array.copyProc = array.fetchProc = copies[format];
    arrays.enableMask |= 1u << place;
  }
  void SetUp() override {
    // The fixed seed repeats the same data on each run, and eighths below 125 are exact as floats.
    std::mt19937 random(2);
    std::vector<float> values(memory.size() / 4);
    for (float& value : values) value = static_cast<float>(random() % 1000) / 8;
    std::memcpy(memory.data(), values.data(), memory.size());
    set(ARRAY_VERTEX, GL_FLOAT, 3, 40, __vaVertexCallTable, __vaGenericCopyTable);
    set(ARRAY_TEX_COORD, GL_FLOAT, 2, 24, __vaTexCoordCallTable, __vaGenericCopyTable);
    set(ARRAY_TEX_COORD + 1, GL_FLOAT, 2, 8, __vaTexCoordCallTable, __vaGenericCopyTable);
    set(ARRAY_COLOR, GL_UNSIGNED_BYTE, 4, 12, __vaPrimaryCallTable, __vaColorCopyTable);
  }
};

TEST_F(Arrays, SpecialisedCopiesMatchGeneralOne) {
  // Elements 3 to 21 go to vertices 1 to 19. The last position read ends at 21 * 40 + 12 = 852,
  // well inside the 4096 bytes.
  constexpr int count = 20, first = 3;
  std::vector<SoftwareVertex> general(count), special(count);
  arrays.fetchCount = 0;
  // Adding 0 turns the enumerators into int, so that the braced list has a single type.
  for (const int place : {ARRAY_VERTEX + 0, ARRAY_TEX_COORD + 0, ARRAY_TEX_COORD + 1, ARRAY_COLOR + 0})
    arrays.fetchList[arrays.fetchCount++] = place;
  arrays.arrayCache.vertices = general.data();
  CompileElements(ctx.get(), 1, first, count - 1);
  arrays.arrayCache.vertices = special.data();
  CompileElementsT0T1CV(ctx.get(), 1, first, count - 1);
  // The vectors die with this test body while the fixture's context lives on, so the pointer must
  // not stay behind.
  arrays.arrayCache.vertices = nullptr;
  // Vertex 0 is compared as well, so a stray write there by just one routine would show.
  EXPECT_EQ(std::memcmp(general.data(), special.data(), count * sizeof(SoftwareVertex)), 0);
  EXPECT_EQ(special[1].flags, VERTEX_EDGE);
  EXPECT_EQ(std::memcmp(special[1].obj, memory.data() + 40 * first, 12), 0);
}

TEST_F(Arrays, LockAndUnlock) {
  // Runs the calls in order, then yields the error they left.
  const auto after = [this](auto... call) { return (call(), ...), ctx.error(); };
  // Must come first: a successful unlock would set ARRAYS_COMPILE, and the update below would then
  // leave ARRAYS_NO_CACHE clear.
  EXPECT_EQ(after([] { __glim_UnlockArraysEXT(); }), GLenum{GL_INVALID_OPERATION});
  EXPECT_EQ(after([] { __glim_LockArraysEXT(-1, 3); }), GLenum{GL_INVALID_VALUE});
  EXPECT_EQ(after([] { __glim_LockArraysEXT(0, 10); }), GLenum{GL_NO_ERROR});
  // Fails because the lock from the previous step is still held; that lock stays in force for the
  // steps below.
  EXPECT_EQ(after([] { __glim_LockArraysEXT(0, 10); }), GLenum{GL_INVALID_OPERATION});
  __glUpdateLockedVertexArray(ctx.get());
  EXPECT_TRUE(arrays.lockFlags & ARRAYS_NO_CACHE) << "what was compiled is stale";
  EXPECT_EQ(after([] { __glim_UnlockArraysEXT(); }), GLenum{GL_NO_ERROR});
  EXPECT_TRUE(arrays.lockFlags & ARRAYS_COMPILE);
}

}  // namespace
