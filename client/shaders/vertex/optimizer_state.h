// What the optimiser knows of a program while it works. Instructions are named by their place in `nodes`, in program
// order with dual ones taken apart; what is computed into a temporary is a value, which gets its register only when it
// is issued.
#pragma once

#include <cstdint>
#include <span>

#include "client/shaders/vertex/optimizer.h"

namespace pvsopt {

constexpr std::uint32_t maxNodes = 2048;
constexpr std::uint32_t maxWritten = 1024;
constexpr std::uint32_t outputRegisters = 15;
constexpr std::uint32_t temporaries = 32;
constexpr std::uint32_t pairedTemporaries = 4;  // alternate temporaries that a scalar operation can write
constexpr std::uint16_t none = 0xFFFF;
constexpr std::uint32_t noEdge = ~0u;

// Everything an instruction may have to wait for: the instruction that computes what it reads, the readers of what it
// overwrites, and an earlier writer of the same place.
struct Edge {
  std::uint32_t next;
  std::uint16_t to;
};

struct Node {
  PvsInstruction code;
  std::uint8_t mask;  // components still written
  bool live, position, math, writesValue;

  // Sources. A slot whose lanes are all constants reads no register.
  std::uint16_t producer[3][4];  // by lane; none: not read, or not computed by the program
  std::uint8_t lanes[3];         // that read the register
  std::uint16_t addressProducer[3];

  // The schedule
  std::uint32_t firstEdge;
  std::uint32_t waiting;  // edges that lead here and are not served
  std::uint16_t depth;    // instructions from here to an output, along the longest way
  std::uint8_t delay;
  bool issued;

  // Values: the writers whose components one source reads together share one. `value` leads towards the node that
  // stands for them all; the rest is kept there.
  std::uint16_t value;
  std::uint8_t valueMask;
  std::uint16_t writersLeft;
  std::uint32_t readsLeft;
  bool placed, alternate;
  std::uint8_t place;
  std::uint16_t nextWriter[4];
};

struct Optimizer : PvsOptimizerRecord {
  void* (*allocate)(std::size_t);
  void (*release)(void*);

  Node* nodes;
  std::uint32_t nodeCount, nodeCapacity;
  Edge* edges;
  std::uint32_t edgeCount, edgeCapacity;

  std::uint16_t valueOf(std::uint16_t node) const {
    while (nodes[node].value != node) node = nodes[node].value;
    return node;
  }
};

// Which of the three sources an operation reads, A in bit 0.
std::uint32_t sourcesRead(std::uint32_t operation);

// These return a PvsOptResult.
int takeInput(Optimizer& o);
int analyse(Optimizer& o);
int schedule(Optimizer& o);

}  // namespace pvsopt
