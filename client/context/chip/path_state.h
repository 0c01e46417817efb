// How vertices travel on the chip's transform path, and what its validation has found out about the present state.
#pragma once

#include <cstdint>

#include "client/core/gl_zox.h"

// Where the vertex engine gets the vertices of a draw from.
enum VertexFeed : std::uint32_t {
  FEED_INLINE = 0,   // register writes in the command buffer
  FEED_STREAMS = 1,  // arrays that the chip fetches
  FEED_PATCHES = 2,  // fetched too: the corners of a curved triangle, of which the vertex engine makes all others
};

struct TransformPath {
  bool active;  // the chip transforms, and its entry points are in the dispatch table

  // Of the last primitive. A change of either needs another fixed-function program.
  std::uint32_t vertexFeed;     // VertexFeed
  std::uint32_t emulationMode;  // 0 none, 1 stipple or smooth lines, 2 points

  bool vertexCacheMode;  // curved surfaces are on: vertices are gathered and drawn at glEnd
  bool pnTessellation;
  bool materialMissing;       // the command buffer has none, since vertices were not lit when it was to be written
  bool patchesRefused;        // the vertex engine has no room to curve triangles in the present state
  bool eyeNeeded;             // some stage wants positions in eye space
  bool meshMode;              // gathered vertices are handed to the chip as streams
  bool normalMap, sphereMap;  // what texture-coordinate sets need
  bool texgenNeedsEye;

  // Units of GL_ARB_vertex_blend: those in use, weights that are passed, and positions that a vertex has
  std::uint32_t blendUnits, blendWeights, blendStreams = 1;

  bool polygonNotFilled;      // on some face
  bool pointSizeOutput;       // the engine writes a size for each vertex
  bool inlineControl;         // the vertex engine is set up for inline vertices
  bool inlineStreamsPending;  // the chip must be told of the inline streams again
  bool arrayStreamsPending;
  bool glslLatch;      // the validators have gone over to a program with a vertex shader,
  bool shaderLatch;    // or to an ARB program or a vertex shader of GL_EXT_vertex_shader
  bool formatChanged;  // the vertex format must be worked out again

  // Immediate mode
  bool countsVertices;                       // a long primitive has been cut once: from now on vertices are counted
  void (*savedVertex3fv)(const GLfloat* v);  // while quads are drawn as fans
  std::uint32_t* restart;                    // packets on their way into the next buffer
  std::uint32_t restartCapacity;
  std::uint32_t* firstVertex;
  std::uint32_t firstVertexDwords, firstVertexCapacity;
  bool firstVertexSaved;  // of the open line loop, fan or polygon
  bool replayInstalled;

  // Do the vertices of glBegin wait for glEnd?
  bool gathersVertices() const { return vertexCacheMode || meshMode; }
};

// The last draw with separate indices, for the next one to go on.
struct SeparateIndexRun {
  GLenum mode;
  std::uint32_t count;       // vertices of the running primitive
  float last[3];             // position
  const std::uint32_t* end;  // behind what closes it; null: there was none
  std::int64_t submitted;    // before it: a submission since then has taken it away
};
