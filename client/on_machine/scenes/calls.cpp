// Steps that contain others: display lists, saved attributes, feedback, selection and queries. Also evaluators.
#include "client/on_machine/scenes/calls.h"

#include "client/on_machine/scenes/tables.h"
#include "client/on_machine/scenes/vertices.h"

namespace scenes {
namespace {

// The second call starts with the state that the first one has left. It is moved, as the result of a depth test between
// equal depths would depend on rounding. Inside of another list the steps are recorded directly.
template <GLenum mode>
Step listed(const std::vector<Step>& steps) {
  return {std::string(mode == GL_COMPILE ? "compiled" : "executed") + ", called and called again:" + textOf(steps),
          [steps] {
            if (withinList()) return runSteps(steps);
            const GLuint list = glGenLists(1);
            glNewList(list, mode);
            runSteps(steps);
            glEndList();
            glCallList(list);
            glTranslatef(0.1f, 0, 0.07f);
            glCallList(list);
            glDeleteLists(list, 1);
          },
          steps, listed<mode>};
}

template <GLbitfield groups>
Step saved(const std::vector<Step>& steps) {
  return {"within glPushAttrib(" + std::to_string(groups) + ") and glPopAttrib():" + textOf(steps),
          [steps] {
            glPushAttrib(groups);
            runSteps(steps);
            glPopAttrib();
          },
          steps, saved<groups>};
}

Step surface(Dice& dice) {
  struct Map {
    GLenum target;
    int size;
  };
  constexpr Map maps[] = {{GL_MAP2_VERTEX_3, 3},        {GL_MAP2_VERTEX_4, 4},        {GL_MAP2_COLOR_4, 4},
                          {GL_MAP2_NORMAL, 3},          {GL_MAP2_TEXTURE_COORD_1, 1}, {GL_MAP2_TEXTURE_COORD_2, 2},
                          {GL_MAP2_TEXTURE_COORD_3, 3}, {GL_MAP2_TEXTURE_COORD_4, 4}};
  Step step = GL_STEP(glPushAttrib, GLbitfield{GL_EVAL_BIT});
  const bool curve = dice.oneIn(3);
  for (const Map& map : maps) {
    if (&map != maps && !dice.oneIn(3)) continue;
    const int across = dice.from(2, 4), up = dice.from(2, 4);
    std::vector<float> points;
    for (int i = 0; i < across * up; ++i) {
      const float x = float(i % across) / float(across - 1), y = float(i / across) / float(up - 1);
      const bool place = map.target == GL_MAP2_VERTEX_3 || map.target == GL_MAP2_VERTEX_4;
      const float values[] = {place ? 1.6f * x - 0.8f + dice.from(-0.1f, 0.1f) : x,
                              place ? 1.6f * y - 0.8f + dice.from(-0.1f, 0.1f) : y, dice.from(0.3f, 0.9f), 1};
      points.insert(points.end(), values, values + map.size);
    }
    const GLenum target = map.target - (curve ? GL_MAP2_COLOR_4 - GL_MAP1_COLOR_4 : 0);
    step =
        step +
        Step{"glMap of 0x" + std::to_string(target) + ", " + std::to_string(across) + " x " + std::to_string(up), [=] {
               if (curve)
                 glMap1f(target, 0, 1, map.size, across, points.data());
               else
                 glMap2f(target, 0, 1, map.size, across, 0, 1, map.size * across, up, points.data());
               glEnable(target);
             }};
  }
  const int across = dice.from(1, 6), up = dice.from(1, 6);
  const GLenum mode = dice.of<GLenum>({GL_FILL, GL_FILL, GL_LINE, GL_POINT});
  if (curve)
    step = step + GL_STEP(glMapGrid1f, across, 0.f, 1.f) +
           GL_STEP(glEvalMesh1, mode == GL_FILL ? GLenum{GL_LINE} : mode, 0, across);
  else
    step = step + flip(dice, GL_AUTO_NORMAL) + GL_STEP(glMapGrid2f, across, 0.f, 1.f, up, 0.f, 1.f) +
           GL_STEP(glEvalMesh2, mode, 0, across, 0, up);
  return step + GL_STEP(glPopAttrib) + drawing(dice);
}

// Feedback, selection, queries and readbacks between draws must not change the image.
Step asking(Dice& dice) {
  const Step inner = drawing(dice);
  const GLenum mode = dice.of<GLenum>({GL_FEEDBACK, GL_SELECT, GL_RENDER});
  return {(mode == GL_RENDER   ? "counted and read: "
           : mode == GL_SELECT ? "selected: "
                               : "fed back: ") +
              inner.text,
          [=] {
            std::array<float, 4096> values;
            std::array<GLuint, 64> names;
            if (mode == GL_RENDER) {
              glBeginQuery(GL_SAMPLES_PASSED, 1);
              inner.take();
              glEndQuery(GL_SAMPLES_PASSED);
              GLuint samples;
              glGetQueryObjectuiv(1, GL_QUERY_RESULT, &samples);
              return glReadPixels(0, 0, 9, 9, GL_RGBA, GL_FLOAT, values.data());
            }
            glFeedbackBuffer(GLsizei(values.size()), GL_3D_COLOR, values.data());
            glSelectBuffer(GLsizei(names.size()), names.data());
            glRenderMode(mode);
            glInitNames();
            glPushName(7);
            inner.take();
            const GLint count = glRenderMode(GL_RENDER);
            answers.push_back(float(count));
            if (mode == GL_FEEDBACK && count > 0) answers.insert(answers.end(), values.begin(), values.begin() + count);
            for (int hit = 0; mode == GL_SELECT && hit < count; ++hit)  // each with one name
              for (const int depth : {1, 2})
                answers.push_back(float(names[std::size_t(4 * hit + depth)]) / 4294967296.f);
          }};
}

constexpr Kind kinds[] = {
    {2, asking},
    {3,
     [](Dice& dice) { return (dice.oneIn(3) ? listed<GL_COMPILE_AND_EXECUTE> : listed<GL_COMPILE>)(someSteps(dice)); }},
    {2, [](Dice& dice) { return saved<GL_ALL_ATTRIB_BITS>(someSteps(dice)); }},
    {1, [](Dice& dice) { return saved<GL_ENABLE_BIT | GL_TEXTURE_BIT>(someSteps(dice)); }},
    {1, [](Dice& dice) { return saved<GL_CURRENT_BIT | GL_LIGHTING_BIT | GL_COLOR_BUFFER_BIT>(someSteps(dice)); }},
    {1, [](Dice& dice) { return saved<GL_POLYGON_BIT | GL_DEPTH_BUFFER_BIT | GL_TRANSFORM_BIT>(someSteps(dice)); }},
    {2, surface},
};

}  // namespace

std::vector<Step> someSteps(Dice& dice) {
  std::vector<Step> steps;
  for (int count = dice.from(1, 4); count; --count) steps.push_back(dice.below(2) ? drawing(dice) : anyStep(dice));
  steps.push_back(drawing(dice));
  return steps;
}

std::string textOf(const std::vector<Step>& steps) {
  std::string text;
  for (const Step& step : steps) text += "\n    " + step.text;
  return text;
}

void runSteps(const std::vector<Step>& steps) {
  for (const Step& step : steps) step.take();
}

const std::span<const Kind> callSteps = kinds;

}  // namespace scenes
