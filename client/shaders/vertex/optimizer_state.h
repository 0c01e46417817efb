// Working state of the optimiser. Instructions are identified by their index in `nodes`, in program order with dual
// instructions split. The result that an instruction leaves in a temporary is a value; its register is allocated when
// the instruction is issued.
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

// `to` depends on the node that has this edge in its list: it reads the node's result, overwrites one of its sources,
// or overwrites its result.
struct Edge {
  std::uint32_t next;
  std::uint16_t to;
};

struct Node {
  PvsInstruction code;
  std::uint8_t mask;  // components still written
  bool live, position, math, writesValue;

  // Sources. A slot whose lanes are all constants reads no register.
  std::uint16_t producer[3][4];  // by source and lane; none: not read, or not computed by the program
  std::uint8_t lanes[3];         // bit masks: lanes that read the register
  std::uint16_t addressProducer[3];

  // The schedule
  std::uint32_t firstEdge;
  std::uint32_t waiting;  // dependencies that have not been issued
  std::uint16_t depth;    // length of the longest path to an output, in instructions
  std::uint8_t delay;
  bool issued;

  // Values. If one source reads components from several writers, these share one value. Following `value` leads to the
  // node that represents them all; only its other fields are used.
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
