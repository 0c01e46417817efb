// Vertex shaders as EXT_vertex_shader builds them, one instruction after the other. The texts of ARB vertex programs
// become the same, so that whatever runs the one runs the other.
//
// Contexts that share objects share the table with its names, its symbols and all objects; each compiles them for
// itself. All of it is touched under the hardware lock while they share (SharedObjects).
#pragma once

#include <map>
#include <memory>
#include <unordered_map>
#include <vector>

#include "client/context/context.h"
#include "client/context/shaders/program_inputs.h"

struct VertexShaderSwPrivate;
struct VertexShaderSymbol;

// Symbols that were made together: relative addressing reaches from one to the next. Their addresses stay.
using SymbolBlock = std::vector<VertexShaderSymbol>;

constexpr GLenum VS_STORAGE_ADDRESS = ~GLenum{0};  // beside GL's four: the address register

// What a bound variant takes its value from. Bound invariants have the name that GL has for their state.
enum VariantSource : std::uint32_t {
  VARIANT_VERTEX = 0,
  VARIANT_NORMAL = 1,
  VARIANT_TEXCOORD = 2,
  VARIANT_COLOR = 3,
  VARIANT_MATERIAL = 4,  // ambient, diffuse, specular and emission of the front, then of the back
  VARIANT_SHININESS = 12,
  VARIANT_SECONDARY = 14,
  VARIANT_FOGCOORD = 15,
  VARIANT_WEIGHTS = 16,
  VARIANT_ATTRIBUTE = 18,
  BOUND_EYE_PLANES = 19,  // of S, T, R and Q
  BOUND_OBJECT_PLANES = 23,
};

struct VertexShaderSymbol {
  std::uint32_t id = 0;
  GLenum dataType = 0, storage = 0;
  bool normalized = false;
  SymbolBlock* block = nullptr;
  float value[16] = {};       // 1, 4 or 16 of them, a matrix column by column
  bool set = false;           // a local constant takes its value once
  bool bound = false;         // follows GL's state:
  std::uint32_t code = 0;     // a VariantSource or a name of GL
  std::uint32_t index = 0;    // of the light, unit or attribute
  std::uint32_t binding = 0;  // in place of both, the parameter word of an ARB program

  int components() const { return dataType == GL_MATRIX_EXT ? 16 : dataType == GL_VECTOR_EXT ? 4 : 1; }
  int registers() const { return dataType == GL_MATRIX_EXT ? 4 : 1; }
};

// The symbols of one owner by their ids.
struct SymbolTable {
  std::vector<std::unique_ptr<SymbolBlock>> blocks;
  std::unordered_map<std::uint32_t, VertexShaderSymbol*> byId;

  VertexShaderSymbol* find(std::uint32_t id) const {
    const auto found = byId.find(id);
    return found == byId.end() ? nullptr : found->second;
  }
};

// Operations beside GL_OP_..._EXT. Their numbers are those of GL's outputs, which stand elsewhere in an instruction.
enum VertexShaderOperation : GLenum {
  OP_SWIZZLE = 0x879A,
  OP_WRITE_MASK,
  OP_INSERT,
  OP_EXTRACT,
  OP_LIT,  // the rest only in ARB programs
  OP_DST,
  OP_EXP,
  OP_LOG,
  OP_ARL,
};
// Outputs beside GL_OUTPUT_..._EXT
enum VertexShaderOutput : GLenum { VSOUT_POINT_SIZE = 0x610E, VSOUT_BACK_COLOR0, VSOUT_BACK_COLOR1 };

struct VertexShaderResult {
  GLenum output = 0;
  VertexShaderSymbol* symbol = nullptr;  // in its place
  std::uint32_t mask = 0;                // x in bit 0
};

// Nibbles as in the shader language (tokens.h): 0 to 3 a component, 4 zero, 5 one, and 8 for its negative.
struct VertexShaderSource {
  bool present = false;
  VertexShaderSymbol* symbol = nullptr;  // null: only zeros and ones are selected
  std::uint32_t select = 0x3210;
  bool relative = false;  // to the address register,
  int offset = 0;         // and this much further
};

struct VertexShaderInstruction {
  GLenum op = 0;
  VertexShaderResult result;
  VertexShaderSource source[3];
  std::uint32_t component = 0;  // of OP_INSERT and OP_EXTRACT
};

// In GL's order
struct ProgramCounts {
  std::int32_t instructions = 0, variants = 0, invariants = 0, localConstants = 0, locals = 0;
};

struct VertexShaderTable;

struct VertexShaderObject {
  VertexShaderTable* table = nullptr;  // null once the table is gone
  GLuint name = 0;
  int bindings = 0;          // contexts that have it bound
  bool isDeleted = false;    // and goes with the last of them
  bool fromProgram = false;  // an ARB program
  bool optimized = false;    // the chip runs it
  bool positionInvariant = false;
  std::vector<VertexShaderInstruction> instructions;
  SymbolTable symbols;                                                 // its own
  std::unordered_map<std::uint32_t, VertexShaderSymbol*> readSymbols;  // of the table, by its instructions
  std::uint32_t outputs = 0;                                           // written ones: bit a ShaderOutput
  std::uint8_t texCoordsWritten[8] = {};                               // components of each set
  ProgramCounts counts;
  std::vector<void*> privates;  // by context slot: what each context has made of it

  explicit VertexShaderObject(VertexShaderTable* owner);
  ~VertexShaderObject();
  VertexShaderObject(const VertexShaderObject&) = delete;
  VertexShaderObject& operator=(const VertexShaderObject&) = delete;

  VertexShaderSymbol* find(std::uint32_t id) const {
    if (VertexShaderSymbol* own = symbols.find(id)) return own;
    const auto found = readSymbols.find(id);
    return found == readSymbols.end() ? nullptr : found->second;
  }
  bool writes(int output) const { return outputs >> output & 1; }
};

struct VertexShaderTable {
  // One for each context. Only the context itself may free what it has made, for its chip state names it.
  struct Slot {
    ContextRecord* context;  // null: free
    std::vector<void*> retired;
  };
  std::vector<Slot> slots;
  std::vector<VertexShaderObject*> everyObject;                   // of ARB programs too
  std::map<GLuint, std::unique_ptr<VertexShaderObject>> objects;  // 0 is the default one
  std::unique_ptr<VertexShaderObject> emptyProgram;               // of ARB programs without a text
  GLuint nextName = 1;
  std::uint32_t nextSymbol = 1;
  SymbolTable symbols;                                                                     // variants and invariants
  std::map<std::pair<std::uint32_t, std::uint32_t>, VertexShaderSymbol*> boundParameters;  // by code and index
};

struct EngineProgram;

// What lies in the vertex engine's memory, where shaders do not go through the shader language.
struct ResidentShaderList {
  std::uint32_t nextInstruction = 0, nextConstant = 0;
  std::vector<EngineProgram*> programs;
};

constexpr int variantArrayCount = 32;

// Where a variant's array lies; kept while the array is off, too.
struct VariantArray {
  int slot = -1;  // ARRAY_VARIANT + slot; -1: off
  GLenum type = GL_FLOAT;
  GLsizei stride = 0;              // as passed
  ObjectBuffer* buffer = nullptr;  // counted
  std::uintptr_t pointer = 0;      // or the offset into the buffer
};

struct VertexShaderState {
  VertexShaderTable* table = nullptr;
  std::uint32_t slot = 0;                                  // in the table
  VertexShaderObject* defined = nullptr;                   // whose definition is open; null: none
  VertexShaderObject* bound = nullptr;                     // by glBindVertexShaderEXT
  std::unordered_map<std::uint32_t, VariantArray> arrays;  // by symbol
  std::uint32_t arraySlots = 0;                            // taken ones
  ResidentShaderList resident;
  VertexShaderSwPrivate* onProcessor = nullptr;  // the program of the vertices that are transformed now
  std::uint8_t texCoordsWritten[8] = {};         // by the object in effect, which others may change meanwhile
  ProgramInputs loadedInputs;                    // of the program that the chip was last told of, of whatever kind
  std::uint32_t foreignLatches = 0;  // of the immediate mode: those that hold attributes of the program's own
  std::uint32_t entriesFor = 0;      // the latches for which GL's entries were chosen
  // In the order of GL's names: first the limits of the language, then those of the chip.
  std::int32_t limits[10] = {65535, 32, 65535, 65535, 65535, 65535, 32, 65535, 65535, 65535};
};

inline VertexShaderState& shaderState(const ContextRecord* ctx) { return *ctx->vertexPrograms.shaders; }

// --- Building ---

// `count` symbols in one block; the id counter leaves out GL's outputs. Null: GL_OUT_OF_MEMORY is raised.
VertexShaderSymbol* __glVertexShaderAddSymbol(VertexShaderTable& table, SymbolTable& owner, GLenum dataType,
                                              GLenum storage, bool normalized, std::size_t count);
void __glVertexShaderFreeSymbolTable(SymbolTable& symbols);
// A symbol of the whole table, with its block, becomes one that the object reads.
void __glVertexShaderAddGlobalSymbol(VertexShaderObject& object, const VertexShaderSymbol& symbol);
// The variant or invariant that follows a piece of GL's state, the same one each time.
VertexShaderSymbol* __glBindParameterSymbol(ContextRecord* ctx, std::uint32_t code, std::uint32_t index,
                                            GLenum dataType, GLenum storage);
GLenum __glVertexShaderGetDataType(const VertexShaderSymbol* symbol, GLenum output);
int shaderOutputOf(GLenum output);  // ShaderOutput; -1: the name is none
// Appends without looking at types, which GL's calls have done.
void __glVertexShaderProgramAddInstruction(VertexShaderObject& object, const VertexShaderInstruction& instruction);
void __glVertexShaderInitProgram(ContextRecord* ctx, VertexShaderObject& object);  // nothing is known of it
void __glVertexShaderFreeProgram(ContextRecord* ctx, VertexShaderObject& object);  // and it is empty

// The nibble of a selector of GL's; above 15: it is none.
std::uint32_t selectorOf(GLenum selector);

// Build the shader of an ARB program. They add to the object whose definition is open, without checking types. If none
// is open, they raise GL_INVALID_OPERATION.
void __glShaderOp1(ContextRecord* ctx, GLenum op, const VertexShaderResult& result, const VertexShaderSource& a);
void __glShaderOp2(ContextRecord* ctx, GLenum op, const VertexShaderResult& result, const VertexShaderSource& a,
                   const VertexShaderSource& b);
void __glShaderOp3(ContextRecord* ctx, GLenum op, const VertexShaderResult& result, const VertexShaderSource& a,
                   const VertexShaderSource& b, const VertexShaderSource& c);
void __glSwizzle(ContextRecord* ctx, const VertexShaderResult& result, const VertexShaderSource& in);
// The first of `count` vectors in one block. Null: an error was raised.
VertexShaderSymbol* __glGenSymbols(ContextRecord* ctx, GLenum storage, std::size_t count);
// The same for the parameters of the context, or of the bound program, from the number `first` on.
VertexShaderSymbol* __glGenEnvParameters(ContextRecord* ctx, std::size_t count, std::uint32_t first);
VertexShaderSymbol* __glGenLocalParameters(ContextRecord* ctx, std::size_t count, std::uint32_t first);
VertexShaderSymbol* __glBindVertexAttrib(ContextRecord* ctx, std::uint32_t index);
// From now on the symbol stands for what the parameter word of an ARB program says.
void __glConvertParameter(VertexShaderSymbol& symbol, std::uint32_t word);

// --- Shortening ---

// Does an instruction reach locals by an index? Then it may read any of them.
bool indexesLocals(const VertexShaderObject& object);
// The components of the symbol that the instruction reads, x in bit 0; a scalar has only that one.
std::uint32_t __glVertexShaderDetermineComponentUsage(const VertexShaderInstruction& instruction,
                                                      const VertexShaderSymbol* symbol);
// What comes out when a source that was already selected from is selected from once more.
std::uint32_t ComposeSwizzle(std::uint32_t select, std::uint32_t inner);
// Code that compiles the object afterwards
void __glVertexShaderGenericOptimizeProgram(ContextRecord* ctx, VertexShaderObject& object);

// --- Running ---

// Everything follows the object in effect: the ARB program's when those are on, else the bound one.
void followCurrentShader(ContextRecord* ctx);
// For validation: marks nothing unless another context has changed the shader, or validation would never end.
void followSharedShader(ContextRecord* ctx);
void markVertexShader(ContextRecord* ctx, std::uint32_t parts);
// The object has another definition: it is compiled, and all other contexts that have done so must do it again.
void finishDefinition(ContextRecord* ctx, VertexShaderObject& object);
void retirePrivates(VertexShaderObject& object);

// One float, four, or a matrix column by column of a symbol's value.
const float* symbolValue(ContextRecord* ctx, const VertexShaderSymbol& symbol, float (&state)[16]);

extern "C" {
VertexShaderObject* __glLookupVertexShader(ContextRecord* ctx, GLuint name);
void __glBindVertexShaderEXT(ContextRecord* ctx, GLuint name);
void __glDeleteVertexShaderEXT(ContextRecord* ctx, GLuint name);
void __glSelectVertexProgram(ContextRecord* ctx);
}
