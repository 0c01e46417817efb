// For tests: compiles and links sources and runs a stage of the program in the interpreter.
#pragma once

#include <bit>
#include <cstring>
#include <map>
#include <stdexcept>
#include <string>
#include <vector>

#include "client/context/swrast/il_machine.h"
#include "client/shaders/glsl/sh_interface.h"
#include "client/testing/test_context.h"

// Call compile() for each shader, then link(), fill the value maps, call run() and read the
// results. The object owns the compilers, the linker and the machine, and releases them in its
// destructor.
class TestProgram {
 public:
  using Vec4 = std::array<float, 4>;

  ~TestProgram() {
    for (const ShHandle handle : compilers) ShDestruct(handle);
    ShDestruct(linker);
    __glFreeILVM(context.get(), &machine);
  }

  // Compiles a shader and adds it to the program. False: error, see `log`.
  bool compile(ShLanguage language, const std::string& source, const ShCompileOptions* options = nullptr) {
    constexpr ShImplementationConstants limits = {8, 6, 8, 8, 16, 512, 32, 0, 16, 16, 64, 4};
    ShSetResourceLimits(&limits);
    const ShHandle compiler = ShConstructCompiler(language, 0);
    // Added before compiling, so a shader that fails still belongs to the program and is released
    // at the end.
    compilers.push_back(compiler);
    const char* const text = source.c_str();
    const bool compiled = ShCompile(compiler, &text, 1, options);
    log = ShGetInfoLog(compiler);
    return compiled;
  }
  bool link() {
    const bool linked = ShLink(linker, compilers.data(), static_cast<int>(compilers.size()));
    log = ShGetInfoLog(linker);
    return linked;
  }
  // Requires a preceding link(). The span only refers to the linker's code and does not copy it.
  std::span<const std::uint32_t> code(ShLanguage stage) const {
    return {ShGetExecutable(linker, stage), static_cast<std::size_t>(ShGetExecutableSize(linker, stage))};
  }

  // Values by the names in the program's lists.
  std::map<std::string, std::vector<float>> uniforms;
  // Names that the linked program does not list are ignored, and listed attributes without a value
  // here are not written.
  std::map<std::string, Vec4> attributes;
  // The index is the register number that the linker assigned.
  std::vector<Vec4> varyings;  // inputs of a fragment program

  // Runs the stage; its registers are read from `machine` afterwards.
  ILFault run(ShLanguage stage) {
    // Each run starts with a new machine, so the registers of the previous run are gone; read them
    // before running again.
    __glFreeILVM(context.get(), &machine);
    __glAllocateILVM(context.get(), &machine);
    const ILFault fault = __glBindILProgram(machine, code(stage));
    // A program that cannot be bound is not executed, and the caller gets the binding fault
    // instead of one from execution.
    if (fault) return fault;
    loadUniforms(stage);
    unsigned count;
    const ShAttributeInfo* list;
    ShGetAttributes(linker, &count, &list);
    for (unsigned i = 0; i < count; ++i)
      if (const auto value = attributes.find(list[i].name); value != attributes.end())
        store(machine->inputs.registers[list[i].ilId], value->second);
    for (std::size_t i = 0; i < varyings.size(); ++i) store(machine->varyings.registers[i], varyings[i]);
    __glRunILProgram(machine, -1, false);
    return machine->fault;
  }
  static Vec4 value(const ILRegister& from) {
    Vec4 result;
    std::memcpy(result.data(), from.word, sizeof result);
    return result;
  }
  // Needs an earlier run(), since `machine` is null until then.
  Vec4 color(int output = 0) const { return value(machine->colourOutputs.registers[output]); }

  TestContext context;
  ILVirtualMachine* machine = nullptr;
  std::vector<ShHandle> compilers;
  ShHandle linker = ShConstructLinker(SH_BOTH_STAGES, 0);
  std::string log;

 private:
  static void store(ILRegister& to, const Vec4& from) { std::memcpy(to.word, from.data(), sizeof from); }

  void loadUniforms(ShLanguage stage) {
    unsigned count;
    const ShUniformInfo* list;
    ShGetUniforms(linker, &count, &list);
    for (unsigned i = 0; i < count; ++i) {
      const ShUniformInfo& u = list[i];
      const int first = stage == SH_VERTEX ? u.vertexRegister : u.fragmentRegister;
      const int component = stage == SH_VERTEX ? u.vertexComponent : u.fragmentComponent;
      const auto given = uniforms.find(u.name);
      // A negative register means that this stage does not use the uniform.
      if (given == uniforms.end() || first < 0) continue;
      const std::vector<float>& values = given->second;
      // Matrices have one register per column.
      const std::size_t rows = u.type >= 0x8B5A && u.type <= 0x8B5C ? static_cast<std::size_t>(u.type - 0x8B5A + 2) : 4;
      // For a mat3, rows is 3, so value 4 goes to component 1 of register first + 1. Other types
      // advance by four values per register, so a test must pad the elements of float, vec2 or
      // vec3 arrays to four.
      for (std::size_t v = 0; v < values.size(); ++v) {
        const int number = first + static_cast<int>(v / rows);
        // The register is read first because other scalars can share it; writing only the new
        // value would erase theirs.
        ILRegister word = __glGetILConstFloat(context.get(), machine, number);
        // For a scalar placed at component 2, value 0 lands in word 2. The mask keeps the index
        // within the four words.
        word.word[(v % rows + static_cast<std::size_t>(component)) & 3] = std::bit_cast<std::uint32_t>(values[v]);
        __glSetILConstFloat(context.get(), machine, number, word.word[0], word.word[1], word.word[2], word.word[3]);
      }
    }
  }
};
