// Second optimiser: converts a program to a graph of single instructions, rewrites the graph, and schedules it into
// pairs again.
#pragma once

#include <cstddef>
#include <cstdint>

#include "client/context/shaders/neutral.h"

struct KnownConstants;

// `output` must be zero-filled except for its capacity. Returns 0 or the first error. The work area must have
// PSO2QueryContextSize(capacity) bytes, where `capacity` is the number of instructions in a program buffer.
extern "C" std::uint32_t PSO2Optimise(const NeutralInstruction* input, const KnownConstants* constants,
                                      NeutralInstruction* output, std::byte* workArea, std::size_t workLength,
                                      std::uint32_t capacity);
extern "C" std::size_t PSO2QueryContextSize(std::uint32_t capacity);

struct PSO2Instruction;

struct PSO2Successor {
  PSO2Instruction* instruction;
  PSO2Successor* next;
};

struct PSO2Instruction {
  std::uint16_t id;
  std::uint16_t opcode;
  std::uint32_t select[4];  // one for each operand
  std::uint8_t modifier[4];
  PSO2Instruction* source[4];
  std::uint16_t constantRef[4];  // a constant register, or 0
  std::uint8_t flags;            // sources present, presubtract operation, presubtract result read as RGB, as alpha
  std::uint8_t writeControl;     // output scale, clamp, channels written
  std::uint8_t outputs;          // colour channels, depth
  std::uint8_t target;
  std::uint16_t reg;  // assigned by the scheduler
  std::uint8_t unitIndex, inputInfo;
  std::uint8_t phaseLow, phaseHigh;
  std::uint16_t depth, chainLength;
  std::int16_t registerHint;
  std::uint8_t channelHint;
  std::uint32_t marks;
  PSO2Successor* successors;
  std::uint8_t sourceOrder[4];
  std::uint16_t vectorCount, scalarCount;
};

// Chip-specific part of the second optimiser: conversion from and to the chip's instructions.
struct PSO2Machine {
  bool (*importALUPair)(struct PSO2Context* context, const NeutralAlu& pair);
  bool (*importTexture)(PSO2Context* context, const NeutralTexture& texture);
  bool (*importInput)(PSO2Context* context, const NeutralInput& input);
  int (*exportProgram)(PSO2Context* context, NeutralInstruction* output);
};
extern "C" const PSO2Machine tavikinterface;

struct PSO2Context {
  const NeutralInstruction* program;
  const PSO2Machine* machine;
  const KnownConstants* constants;
  std::uint32_t error;
  std::int32_t slotCapacity, instructionCapacity, successorCapacity, outputCapacity;
  std::int32_t mapRegisters;
  PSO2Instruction* (*registerMap)[4];  // last writer of each channel
  PSO2Instruction* instructions;
  std::int32_t instructionCount;
  PSO2Instruction* root;
  PSO2Instruction** outputs;
  std::int32_t outputCount;
  std::int32_t maxDepth, phaseCount, aluPhaseMax;
  std::int32_t slotCount, rgbPlaced, alphaPlaced;
  PSO2Instruction **rgbSlots, **alphaSlots;
  std::int32_t nextVectorRegister, packRegister;
  std::uint32_t packChannels;
  std::int32_t nextAlphaRegister, nextInputRegister;
  PSO2Successor* successorPool;
  std::int32_t successorCount;
  struct PSO2TemplateMatch* templateList;
  std::int32_t templateCapacity, templateCount, templateChanges;
};
