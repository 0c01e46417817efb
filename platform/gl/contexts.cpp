// GLX contexts, and the current context of each thread.
#include "platform/gl/contexts.h"

#include <GL/glx.h>
#include <unistd.h>

#include <algorithm>
#include <set>
#include <utility>

#include "client/core/fork_safe_mutex.h"
#include "platform/gl/displays.h"
#include "platform/gl/drawables.h"
#include "platform/gl/glx_errors.h"
#include "platform/gl/visuals.h"

struct __GLXcontextRec : GlxContextRecord {  // the driver only knows the base
  std::shared_ptr<DisplayRecord> owner;
  const __GLXFBConfigRec* config;
  DriContextCallbacks callbacks;
  bool bound;              // current in some thread
  int uses;                // ContextUse objects
  pid_t destroyer;         // process that destroyed it, and frees it once no thread has it current; 0: none
  GLXDrawable draw, read;  // while it is current

  const DriverExports& driver() const { return *owner->screenRecords[size_t(config->screen)].exports; }
};

namespace {

ForkSafeMutex mutex;  // guards `all` and the mutable fields of its contexts; not held while the driver runs
std::set<GLXContext> all;

struct Current {
  GLXContext context;
  Display* display;
  GLXDrawable draw, read;
};
thread_local Current current;

enum class Claim { Taken, Unknown, InUse };

Claim claim(GLXContext context) {
  std::lock_guard lock(mutex);
  if (!all.contains(context) || context->destroyer) return Claim::Unknown;
  if (context->bound) return Claim::InUse;
  context->bound = true;
  return Claim::Taken;
}

// A forked child leaves what its parent has destroyed: it would use the parent's connection to the X server.
void freeIfUnused(GLXContext context, std::unique_lock<ForkSafeMutex> lock) {
  if (context->destroyer != getpid() || context->bound || context->uses) return;
  all.erase(context);
  lock.unlock();
  context->callbacks.destroyContext(context->owner->display, context->config->screen, context->driverContext);
  delete context;
}

// False: there is no such context.
bool destroy(GLXContext context) {
  std::unique_lock lock(mutex);
  if (!all.contains(context)) return false;
  if (context->destroyer) return true;
  context->destroyer = getpid();
  freeIfUnused(context, std::move(lock));
  return true;
}

// Marks the context as not bound, and frees it if the program has destroyed it.
void giveBack(GLXContext context) {
  std::unique_lock lock(mutex);
  context->bound = false;
  context->draw = context->read = None;
  freeIfUnused(context, std::move(lock));
}

// Keeps a context that the thread has not claimed: another thread may destroy it meanwhile. False: the program has
// already destroyed it.
class ContextUse {
 public:
  explicit ContextUse(GLXContext context) {
    std::lock_guard lock(mutex);
    if (!all.contains(context) || context->destroyer) return;
    context_ = context;
    context_->uses++;
  }
  ~ContextUse() {
    if (!context_) return;
    std::unique_lock lock(mutex);
    context_->uses--;
    freeIfUnused(context_, std::move(lock));
  }
  ContextUse(const ContextUse&) = delete;
  ContextUse& operator=(const ContextUse&) = delete;
  explicit operator bool() const { return context_; }

 private:
  GLXContext context_ = nullptr;
};

// `willRebind`: the thread binds another context right after this.
void release(bool willRebind) {
  const Current old = current;
  if (!old.context) return;
  current = {};
  old.context->callbacks.unbindContext(old.context->owner->display, old.context->config->screen, old.draw, old.context,
                                       willRebind);
  giveBack(old.context);
}

// Releases the thread's context when the thread ends, for other threads to use or to destroy. The main thread keeps it:
// exit handlers may still draw.
struct ThreadEnd {
  ~ThreadEnd() {
    if (gettid() != getpid()) release(false);
  }
};

void recordCurrent(const Current& now) {
  thread_local const ThreadEnd end;
  current = now;
  std::lock_guard lock(mutex);
  now.context->draw = now.draw;
  now.context->read = now.read;
}

bool bind(GLXContext context, GLXDrawable draw, GLXDrawable read) {
  Display* const display = context->owner->display;
  const int screen = context->config->screen;
  return draw == read ? context->callbacks.bindContext(display, screen, draw, context)
                      : context->driver().bindDrawables(display, screen, draw, read, context);
}

// Makes the thread's old context current again after the new one could not be bound.
void restore(const Current& old) {
  if (!old.context || claim(old.context) != Claim::Taken) return;
  if (bind(old.context, old.draw, old.read))
    recordCurrent(old);
  else
    giveBack(old.context);
}

Bool makeCurrent(Display* display, GLXDrawable draw, GLXDrawable read, GLXContext context, GlxCommand command) {
  if (!context != !draw || !context != !read) {
    reportXError(display, BadMatch, command, draw);
    return False;
  }
  if (current.context == context && current.display == display && current.draw == draw && current.read == read)
    return True;
  if (!context) {
    release(false);
    destroyUnusedPbuffers();
    return True;
  }

  // All checks come before release(), so that the current context stays bound if one of them fails.
  const Current old = current;
  const bool own = old.context == context;
  const auto take = [&] {
    const Claim result = claim(context);
    if (result == Claim::Unknown) reportGlxError(display, GlxBadContext, command, 0);
    if (result == Claim::InUse) reportXError(display, BadAccess, command, 0);
    return result == Claim::Taken;
  };
  if (own && !ContextUse(context)) return reportGlxError(display, GlxBadContext, command, 0), False;
  if (!own && !take()) return False;
  const __GLXFBConfigRec& config = *context->config;
  for (GLXDrawable drawable : {draw, read}) {
    if (isReady(display, drawable) || checkDrawable(display, drawable, config, command)) continue;
    if (!own) giveBack(context);
    return False;
  }
  release(true);
  if (own && !take()) return False;  // another thread has bound it meanwhile
  if (!bind(context, draw, read)) {
    const int error = context->driver().lackedMemory(context) ? BadAlloc : BadMatch;
    giveBack(context);
    restore(old);
    if (checkDrawable(display, draw, config, command) && checkDrawable(display, read, config, command))
      reportXError(display, error, command, draw);
    return False;
  }
  recordCurrent({context, display, draw, read});
  destroyUnusedPbuffers();
  return True;
}

GLXContext create(Display* display, const __GLXFBConfigRec* config, GLXContext share, GlxCommand command) {
  const ContextUse use(share);
  if (share && !use) {
    reportGlxError(display, GlxBadContext, command, 0);
    return nullptr;
  }
  ScreenRecord* screen = config ? startScreen(display, config->screen) : nullptr;
  if (!screen || !screen->driver.driverScreen) return nullptr;
  auto* context = new __GLXcontextRec{};
  context->owner = findKnownDisplay(display);
  context->config = config;
  context->visualId = config->visual->visualId;
  const DriVisualInfo visual = {config->visual->visualId, config->screen};
  context->driverContext =
      screen->driver.createContext(display, &visual, share ? share->driverContext : nullptr, &context->callbacks);
  if (!context->driverContext) {
    delete context;
    return nullptr;
  }
  std::lock_guard lock(mutex);
  all.insert(context);
  return context;
}

}  // namespace

bool isUsed(Display* display, GLXDrawable drawable) {
  std::lock_guard lock(mutex);
  return std::any_of(all.begin(), all.end(), [&](GLXContext context) {
    return context->owner->display == display && (context->draw == drawable || context->read == drawable);
  });
}

void destroyContexts(Display* display) {
  if (current.context && current.context->owner->display == display) release(false);
  std::set<GLXContext> ofDisplay;
  {
    std::lock_guard lock(mutex);
    for (GLXContext context : all)
      if (context->owner->display == display) ofDisplay.insert(context);
  }
  for (GLXContext context : ofDisplay) destroy(context);
}

extern "C" {

GLXContext glXCreateContext(Display* display, XVisualInfo* visual, GLXContext share, Bool) {
  ScreenRecord* screen = visual ? startScreen(display, visual->screen) : nullptr;
  const __GLXFBConfigRec* config = screen ? screen->find(visual->visualid) : nullptr;
  if (!config) reportXError(display, BadValue, GlxCreateContext, visual ? visual->visualid : 0);
  return create(display, config, share, GlxCreateContext);
}

GLXContext glXCreateNewContext(Display* display, GLXFBConfig config, int renderType, GLXContext share, Bool) {
  int type = 0;
  if (isConfig(config)) configAttribute(*config, GLX_RENDER_TYPE, &type);
  if (!type || (renderType != GLX_RGBA_TYPE && type == GLX_RGBA_BIT)) {
    reportGlxError(display, GlxBadFBConfig, GlxCreateNewContext, 0);
    return nullptr;
  }
  return create(display, config, share, GlxCreateNewContext);
}

void glXDestroyContext(Display* display, GLXContext context) {
  if (context && !destroy(context)) reportGlxError(display, GlxBadContext, GlxDestroyContext, 0);
}

Bool glXMakeCurrent(Display* display, GLXDrawable drawable, GLXContext context) {
  return makeCurrent(display, drawable, drawable, context, GlxMakeCurrent);
}

Bool glXMakeContextCurrent(Display* display, GLXDrawable draw, GLXDrawable read, GLXContext context) {
  return makeCurrent(display, draw, read, context, GlxMakeContextCurrent);
}

GLXContext glXGetCurrentContext() { return current.context; }
Display* glXGetCurrentDisplay() { return current.display; }
GLXDrawable glXGetCurrentDrawable() { return current.draw; }
GLXDrawable glXGetCurrentReadDrawable() { return current.read; }

Bool glXIsDirect(Display*, GLXContext context) { return context != nullptr; }

int glXQueryContext(Display* display, GLXContext context, int attribute, int* value) {
  const ContextUse use(context);
  if (!use) {
    reportGlxError(display, GlxBadContext, GlxQueryContext, 0);
    return GLX_BAD_CONTEXT;
  }
  switch (attribute) {
    case GLX_FBCONFIG_ID:
      return configAttribute(*context->config, GLX_FBCONFIG_ID, value) ? Success : BadValue;
    case GLX_SCREEN:
      *value = context->config->screen;
      return Success;
    case GLX_RENDER_TYPE:
      *value = GLX_RGBA_TYPE;
      return Success;
    default:
      return GLX_BAD_ATTRIBUTE;
  }
}

void glXCopyContext(Display* display, GLXContext source, GLXContext destination, unsigned long groups) {
  const ContextUse use(source);
  if (!use) return reportGlxError(display, GlxBadContext, GlxCopyContext, 0);
  // The source may be current in another thread; GL leaves that undefined. No thread can bind the destination
  // meanwhile.
  switch (claim(destination)) {
    case Claim::Unknown:
      return reportGlxError(display, GlxBadContext, GlxCopyContext, 0);
    case Claim::InUse:
      return reportXError(display, BadAccess, GlxCopyContext, 0);
    case Claim::Taken:
      break;
  }
  const bool copied = source->driver().copyContext(source, destination, groups);
  giveBack(destination);
  if (!copied) reportXError(display, BadMatch, GlxCopyContext, 0);
}

}  // extern "C"
