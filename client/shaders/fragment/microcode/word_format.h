// Positions of instruction fields in the microcode words, in one table for encoding and decoding. The extended format
// has wider register numbers, which moves the other fields.
#pragma once

#include <cstddef>
#include <cstdint>

#include "client/context/shaders/neutral.h"

// Translates between neutral instructions and packed microcode words by means of WordField tables.
// packFields gathers an instruction's fields into a word and unpackFields spreads them again; both
// walk the same table, so a field that moves is changed in one place for both directions.
// WordFormat derives the positions that depend on the register width, and handles the ALU source
// registers apart because they carry an extra bit for constants. The readers start from a zeroed
// instruction, because unpackFields writes only one byte of each member.
struct WordField {
  std::uint8_t at, size;  // byte offset and size in the instruction
  std::uint8_t first, width;
};
// The member is named only inside offsetof and sizeof, which do not evaluate it, so the null
// pointer is not dereferenced. An offset above 255 does not compile, because braces reject the
// narrowing to std::uint8_t.
#define WORD_FIELD(type, member, first, width) \
  { offsetof(type, member), sizeof(static_cast<type*>(nullptr)->member), first, width }

template <class Instruction, std::size_t count>
std::uint64_t packFields(const WordField (&fields)[count], const Instruction& instruction) {
  const auto* bytes = reinterpret_cast<const std::uint8_t*>(&instruction);
  std::uint64_t word = 0;
  for (const WordField& f : fields) {
    // Joins the bytes of a 16-bit member low byte first, which matches little-endian memory. For a
    // one-byte member the next byte must stay out, as it can belong to another member.
    const std::uint64_t value = bytes[f.at] | (f.size == 2 ? std::uint64_t{bytes[f.at + 1]} << 8 : 0);
    // Cuts off bits above the field's width, which would otherwise spill into the next field. The
    // shift needs 64 bits, because `first` reaches 32 and more in ExtendedWords.
    word |= (value & ((1u << f.width) - 1)) << f.first;
  }
  return word;
}

// Leaves the high byte of a 16-bit member as it was, so the caller has to pass a zeroed
// instruction.
template <class Instruction, std::size_t count>
void unpackFields(const WordField (&fields)[count], std::uint64_t word, Instruction& instruction) {
  auto* bytes = reinterpret_cast<std::uint8_t*>(&instruction);
  for (const WordField& f : fields)
    bytes[f.at] = static_cast<std::uint8_t>(word >> f.first & ((1u << f.width) - 1));  // register numbers fit too
}

// Operations with their arguments are the same in both formats.
inline constexpr WordField rgbFields[] = {
    WORD_FIELD(NeutralAlu, rgbArg[0], 0, 5),   WORD_FIELD(NeutralAlu, rgbMod[0], 5, 2),
    WORD_FIELD(NeutralAlu, rgbArg[1], 7, 5),   WORD_FIELD(NeutralAlu, rgbMod[1], 12, 2),
    WORD_FIELD(NeutralAlu, rgbArg[2], 14, 5),  WORD_FIELD(NeutralAlu, rgbMod[2], 19, 2),
    WORD_FIELD(NeutralAlu, rgbPresub, 21, 2),  WORD_FIELD(NeutralAlu, rgbOp, 23, 4),
    WORD_FIELD(NeutralAlu, rgbScale, 27, 3),   WORD_FIELD(NeutralAlu, rgbClamp, 30, 1),
    WORD_FIELD(NeutralAlu, hazardAfter, 31, 1)};
inline constexpr WordField alphaFields[] = {
    WORD_FIELD(NeutralAlu, alphaArg[0], 0, 5),  WORD_FIELD(NeutralAlu, alphaMod[0], 5, 2),
    WORD_FIELD(NeutralAlu, alphaArg[1], 7, 5),  WORD_FIELD(NeutralAlu, alphaMod[1], 12, 2),
    WORD_FIELD(NeutralAlu, alphaArg[2], 14, 5), WORD_FIELD(NeutralAlu, alphaMod[2], 19, 2),
    WORD_FIELD(NeutralAlu, alphaPresub, 21, 2), WORD_FIELD(NeutralAlu, alphaOp, 23, 4),
    WORD_FIELD(NeutralAlu, alphaScale, 27, 3),  WORD_FIELD(NeutralAlu, alphaClamp, 30, 1)};

// `r`: bits of a register number; sources have one more, for constants. `rgbOut`: first bit of the colour output
// fields.
template <std::uint8_t r, std::uint8_t rgbOut>
struct WordFormat {
  static constexpr std::uint16_t registers = 1u << r;
  // With r = 5 the sources fill bits 0 to 17, the destination starts at bit 18 and the write mask
  // at 23. With r = 6 the last two start at 21 and 27.
  static constexpr std::uint8_t to = 3 * (r + 1), mask = to + r;  // after the three sources

  static constexpr WordField input[] = {
      WORD_FIELD(NeutralInput, routeTexSet, 0, 3),
      WORD_FIELD(NeutralInput, routeTexEnable, 3, 3),
      WORD_FIELD(NeutralInput, routeTexDest, 6, r),
      WORD_FIELD(NeutralInput, routeColor, 6 + r, 3),
      WORD_FIELD(NeutralInput, routeColorMode, 9 + r, 3),
      WORD_FIELD(NeutralInput, routeColorDest, 12 + r, r),
      WORD_FIELD(NeutralInput, routeTexAdjust, 12 + 2 * r, 1),
      WORD_FIELD(NeutralInput, routeColorAdjust, 13 + 2 * r, 2),
  };
  // The destination starts at bit 6 for either width, so bit 5 is unused with r = 5.
  static constexpr WordField texture[] = {
      WORD_FIELD(NeutralTexture, texCoord, 0, r),
      WORD_FIELD(NeutralTexture, texDst, 6, r),
      WORD_FIELD(NeutralTexture, texUnit, 6 + r, 4),
      WORD_FIELD(NeutralTexture, texOp, 10 + r, 3),
  };
  // With r = 5 the output mask follows the write mask directly at bit 26. With r = 6 the write
  // mask ends at bit 29 and the output fields start at 32, beyond a 32-bit word.
  static constexpr WordField rgbAddress[] = {
      WORD_FIELD(NeutralAlu, rgbDst, to, r),
      WORD_FIELD(NeutralAlu, rgbWriteMask, mask, 3),
      WORD_FIELD(NeutralAlu, rgbOutMask, rgbOut, 3),
      WORD_FIELD(NeutralAlu, rgbTarget, rgbOut + 3, 2),
  };
  static constexpr WordField alphaAddress[] = {
      WORD_FIELD(NeutralAlu, alphaDst, to, r),       WORD_FIELD(NeutralAlu, alphaWrite, mask, 1),
      WORD_FIELD(NeutralAlu, alphaOut, mask + 1, 1), WORD_FIELD(NeutralAlu, alphaTarget, mask + 2, 2),
      WORD_FIELD(NeutralAlu, depthOut, mask + 4, 1),
  };

  // Constants are numbered after the temporaries.
  static std::uint32_t sources(const std::uint16_t (&source)[3]) {
    std::uint32_t word = 0;
    // Each source takes r + 1 bits. With r = 5, a constant whose low bits are 3 becomes 3 | 32 =
    // 35, and in slot 1 it is shifted by 6.
    for (unsigned i = 0; i < 3; ++i)
      word |= ((source[i] & (registers - 1u)) | (isNeutralConstant(source[i]) ? registers : 0u)) << (r + 1) * i;
    return word;
  }
  static void readSources(std::uint64_t word, std::uint16_t (&source)[3]) {
    for (unsigned i = 0; i < 3; ++i) {
      // Undoes sources(): with r = 5, an address of 35 is not below 32 and becomes neutralConstant
      // + 3.
      const auto address = static_cast<std::uint16_t>(word >> (r + 1) * i & (2 * registers - 1u));
      source[i] = address < registers ? address : neutralConstant + address - registers;
    }
  }

  // `words` has the arrays rgbAddress, alphaAddress, rgb and alpha.
  template <class Words>
  static void writePair(Words& words, std::uint32_t at, const NeutralAlu& pair) {
    // Casts to the element type of the array, so the elements of rgbAddress must hold rgbOut + 5
    // bits: 31 or 37.
    const auto put = [at](auto& word, std::uint64_t value) {
      word[at] = static_cast<std::decay_t<decltype(word[at])>>(value);
    };
    put(words.rgbAddress, sources(pair.rgbSrc) | packFields(rgbAddress, pair));
    put(words.alphaAddress, sources(pair.alphaSrc) | packFields(alphaAddress, pair));
    put(words.rgb, packFields(rgbFields, pair));
    put(words.alpha, packFields(alphaFields, pair));
  }
  template <class Words>
  static NeutralAlu readPair(const Words& words, std::uint32_t at) {
    NeutralAlu pair = {};
    pair.kind = NEUTRAL_ALU;
    readSources(words.rgbAddress[at], pair.rgbSrc);
    readSources(words.alphaAddress[at], pair.alphaSrc);
    unpackFields(rgbAddress, words.rgbAddress[at], pair);
    unpackFields(alphaAddress, words.alphaAddress[at], pair);
    unpackFields(rgbFields, words.rgb[at], pair);
    unpackFields(alphaFields, words.alpha[at], pair);
    return pair;
  }
  // Members without bits in the word, such as texNoWrite and beginsPhase, stay zero.
  static NeutralTexture readTexture(std::uint32_t word) {
    NeutralTexture tex = {};
    tex.kind = NEUTRAL_TEXTURE;
    unpackFields(texture, word, tex);
    return tex;
  }
  static NeutralInput readInput(std::uint32_t word) {
    NeutralInput route = {};
    route.kind = NEUTRAL_INPUT;
    unpackFields(input, word, route);
    return route;
  }
};
using TavikWords = WordFormat<5, 26>;
using ExtendedWords = WordFormat<6, 32>;
