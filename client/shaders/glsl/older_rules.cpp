// Where the front end follows later versions of the language and refuses what this one allows, or is wrong, its own
// questions come here first: the linker sends its calls of them to these (client/CMakeLists.txt).
#include <glslang/MachineIndependent/ParseHelper.h>

#include <string_view>

using namespace glslang;

#define REPLACES(name) asm("__wrap_" name)
#define ORIGINAL(name) asm("__real_" name)
#define NESTED_STRUCTURE "_ZN7glslang13TParseContext17nestedStructCheckERKNS_10TSourceLocE"
#define COMMA "_ZN7glslang13TIntermediate8addCommaEPNS_12TIntermTypedES2_RKNS_10TSourceLocE"
#define LATER_VERSION "_ZN7glslang14TParseVersions15profileRequiresERKNS_10TSourceLocEiiPKcS5_"
#define CONSTANTS "_ZNK7glslang20TIntermConstantUnion4foldENS_9TOperatorEPKNS_12TIntermTypedE"

namespace glsl {

TIntermTyped* originalComma(TIntermediate*, TIntermTyped*, TIntermTyped*, const TSourceLoc&) ORIGINAL(COMMA);
void originalLaterVersion(TParseVersions*, const TSourceLoc&, int, int, const char*, const char*)
    ORIGINAL(LATER_VERSION);
TIntermTyped* originalFold(const TIntermConstantUnion*, TOperator, const TIntermTyped*) ORIGINAL(CONSTANTS);

// A structure may be defined where it is a member's type.
[[gnu::used]] void nestStructure(TParseContext* context, const TSourceLoc&) REPLACES(NESTED_STRUCTURE);
void nestStructure(TParseContext* context, const TSourceLoc&) { ++context->structNestingLevel; }

// Constants in a sequence are a constant.
[[gnu::used]] TIntermTyped* addComma(TIntermediate* tree, TIntermTyped* left, TIntermTyped* right,
                                     const TSourceLoc& place) REPLACES(COMMA);
TIntermTyped* addComma(TIntermediate* tree, TIntermTyped* left, TIntermTyped* right, const TSourceLoc& place) {
  const bool constant = left->getAsConstantUnion() && right->getAsConstantUnion();
  return constant ? right : originalComma(tree, left, right, place);
}

// Comparing two vectors gives one truth. The front end makes one for each component, which would not match any other
// truth.
[[gnu::used]] TIntermTyped* foldConstants(const TIntermConstantUnion* left, TOperator operation,
                                          const TIntermTyped* right) REPLACES(CONSTANTS);
TIntermTyped* foldConstants(const TIntermConstantUnion* left, TOperator operation, const TIntermTyped* right) {
  TIntermTyped* const result = originalFold(left, operation, right);
  const TIntermConstantUnion* const constant = result ? result->getAsConstantUnion() : nullptr;
  if (!constant || !constant->getType().isScalar() || constant->getConstArray().size() <= 1) return result;
  return new TIntermConstantUnion(TConstUnionArray(constant->getConstArray(), 0, 1), constant->getType());
}

// People write semicolons behind functions.
[[gnu::used]] void requireVersion(TParseVersions* context, const TSourceLoc& place, int profiles, int version,
                                  const char* extension, const char* feature) REPLACES(LATER_VERSION);
void requireVersion(TParseVersions* context, const TSourceLoc& place, int profiles, int version, const char* extension,
                    const char* feature) {
  if (std::string_view(feature) != "extraneous semicolon")
    originalLaterVersion(context, place, profiles, version, extension, feature);
}

}  // namespace glsl
