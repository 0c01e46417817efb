// A driver that draws nothing and logs the GL library's calls. It has the file name of the real one, which the X server
// reports.
#include "platform/gl/testing/logging_driver.h"

#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <cstdarg>
#include <cstdio>
#include <map>

#include "abi/gl_library_records.h"
#include "abi/glapi.h"
#include "abi/pbuffer_hooks.h"

namespace {

DriverNotes notes;

[[gnu::format(printf, 1, 2)]] void note(const char* format, ...) {
  char text[200];
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(text, sizeof(text), format, arguments);
  va_end(arguments);
  notes.log += std::string(text) + "\n";
}

struct Context {
  int number;
};
int contexts;
std::map<unsigned long, DriDrawableRecord> drawables;

// A configuration for pbuffers only, and the id of every pbuffer made with it.
GlxVisualConfig pbufferConfig = {.visualId = 0x999, .flags = glxVisualRgba | glxVisualFloat, .redSize = 16};
constexpr unsigned long pbufferId = 0x123;
DriverScreenHead screenHead = {
    .hooks = {.version = pbufferHooksVersion,
              .createPbuffer =
                  [](void*, const GlxVisualConfig* config, const int* attributes) {
                    note("pbuffer %X, %X is %d", config->visualId, attributes[0], attributes[1]);
                    return config == &pbufferConfig ? pbufferId : 0;
                  },
              .destroyPbuffer = [](void*, unsigned long id) { note("destroy pbuffer %lX", id); },
              .queryPbuffer = [](void*, unsigned long, int attribute, unsigned int* value) { *value = attribute; }},
    .configCount = 1,
    .configs = &pbufferConfig};
DriScreenHead screen = {&screenHead};

int numberOf(void* context) { return context ? static_cast<Context*>(context)->number : 0; }

void destroyContext(_XDisplay*, int, void* context) {
  note("destroy %d", numberOf(context));
  delete static_cast<Context*>(context);
}

int bindContext(_XDisplay*, int, unsigned long drawable, GlxContextRecord* context) {
  if (context == notes.refused) return 0;
  note("bind %d", numberOf(context->driverContext));
  drawables[drawable] = {[](_XDisplay*, void*) { note("destroy drawable"); }, [](_XDisplay*, void*) { note("swap"); },
                         nullptr};
  _glapi_set_context(context->driverContext);
  return 1;
}

int unbindContext(_XDisplay*, int, unsigned long, GlxContextRecord* context, int willRebind) {
  note("unbind %d%s", numberOf(context->driverContext), willRebind ? " for another" : "");
  _glapi_set_context(nullptr);
  return 1;
}

void* createContext(_XDisplay*, const DriVisualInfo*, void* shared, DriContextCallbacks* out) {
  *out = {destroyContext, bindContext, unbindContext};
  auto* context = new Context{++contexts};
  note("context %d shares with %d", context->number, numberOf(shared));
  return context;
}

DriDrawableRecord* getDrawable(_XDisplay*, unsigned long id, void*) {
  auto found = drawables.find(id);
  return found == drawables.end() ? nullptr : &found->second;
}

void destroyScreen(_XDisplay*, int, void*) { note("destroy screen"); }

}  // namespace

extern "C" {

DriverNotes* driverNotes() { return &notes; }

void __glapiInitialize(const GlapiTable* table) { note("services %zX", table->version); }

void __driRegisterExtensions() {
  static bool loaded;
  notes.forkedChild = std::async(std::launch::async, [] {
    const pid_t child = fork();
    if (!child) _exit(!loaded);
    int status = -1;
    waitpid(child, &status, 0);
    return status;
  });
  notes.forkedChild.wait_for(std::chrono::milliseconds(50));
  loaded = true;
  note("extensions: %d %d", _glapi_add_entrypoint("glGenerateMipmapEXT", 897),
       _glapi_add_entrypoint("glGenerateMipmapEXT", 896));
}

void* __driCreateScreen(_XDisplay* display, int number, DriScreenRecord* record, int configCount,
                        GlxVisualConfig* configs) {
  note("screen %d: %s", number,
       __glXFindDRIScreen(display, number) == record && __glXInitialize(display)->screens[number].configs == configs &&
               __glXInitialize(display)->screens[number].count == configCount && configCount > 0
           ? "same records"
           : "other records");
  *record = {destroyScreen, createContext, nullptr, getDrawable, nullptr};
  return &screen;
}
}
