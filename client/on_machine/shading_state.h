// GL's state as GLSL programs read it: each change is made in GL and in the expected values.
#pragma once

#include <GL/gl.h>

#include <map>
#include <random>

#include "client/on_machine/shading_operations.h"

namespace shading {

class State {
 public:
  explicit State(unsigned seed) : random_(seed) {
    for (const GLenum mode : {GL_MODELVIEW, GL_PROJECTION, GL_TEXTURE}) changeMatrix(mode);
    for (int i = 0; i < 9; ++i) change(i);
  }
  // Changes a matrix and three other things.
  void change() {
    changeMatrix(std::array{GL_MODELVIEW, GL_PROJECTION, GL_TEXTURE}[random_() % 3]);
    for (int i = 0; i < 3; ++i) change(int(random_() % 9));
  }

  std::map<std::string, std::vector<double>> values;

 private:
  using Values = std::vector<double>;

  Values some(int count) {
    Values made;
    for (int i = 0; i < count; ++i) made.push_back((double(random_() % 33) - 12) / 8);
    return made;
  }
  static std::vector<GLfloat> floats(const Values& from) { return {from.begin(), from.end()}; }

  static Values transposed(const Values& from) {
    Values result(16);
    for (std::size_t i = 0; i < 16; ++i) result[i % 4 * 4 + i / 4] = from[i];
    return result;
  }
  static Values inverse(Values from) {
    Values result(16);
    for (std::size_t i = 0; i < 4; ++i) result[i * 5] = 1;
    for (std::size_t pivot = 0; pivot < 4; ++pivot) {
      const double factor = 1 / from[pivot * 5];
      for (Values* matrix : {&result, &from})
        for (std::size_t i = 0; i < 4; ++i) (*matrix)[pivot * 4 + i] *= factor;
      for (std::size_t other = 0; other < 4; ++other) {
        const double share = from[other * 4 + pivot];
        if (other == pivot) continue;
        for (Values* matrix : {&result, &from})
          for (std::size_t i = 0; i < 4; ++i) (*matrix)[other * 4 + i] -= share * (*matrix)[pivot * 4 + i];
      }
    }
    return result;
  }
  void keep(const std::string& name, const std::string& index, const Values& matrix) {
    values[name + index] = matrix;
    values[name + "Transpose" + index] = transposed(matrix);
    values[name + "Inverse" + index] = inverse(matrix);
    values[name + "InverseTranspose" + index] = transposed(inverse(matrix));
  }

  void changeMatrix(int mode) {
    Values matrix = some(16);
    for (std::size_t i = 0; i < 16; ++i) matrix[i] = matrix[i] / 4 + (i % 5 ? 0 : 2);  // stays invertible
    if (mode == GL_TEXTURE) glActiveTexture(GL_TEXTURE1);
    glMatrixMode(GLenum(mode));
    glLoadMatrixf(floats(matrix).data());
    glActiveTexture(GL_TEXTURE0);
    if (mode == GL_TEXTURE) return keep("gl_TextureMatrix", "[1]", matrix);
    keep(mode == GL_MODELVIEW ? "gl_ModelViewMatrix" : "gl_ProjectionMatrix", "", matrix);
    const Values &modelview = values["gl_ModelViewMatrix"], &projection = values["gl_ProjectionMatrix"];
    if (projection.empty()) return;
    keep("gl_ModelViewProjectionMatrix", "", product(projection, modelview, 4, 4));
    const Values normals = transposed(inverse(modelview));
    values["gl_NormalMatrix"] = {normals[0], normals[1], normals[2], normals[4], normals[5],
                                 normals[6], normals[8], normals[9], normals[10]};
  }

  void colors(const std::string& name, const char* member, const Values& color) { values[name + "." + member] = color; }
  void multiply() {
    for (const std::string kind : {"ambient", "diffuse", "specular"}) {
      const Values &light = values["gl_LightSource[1]." + kind], &material = values["gl_FrontMaterial." + kind];
      if (light.empty() || material.empty()) return;
      Values& both = values["gl_FrontLightProduct[1]." + kind] = light;
      for (std::size_t i = 0; i < 4; ++i) both[i] *= material[i];
    }
    const Values &model = values["gl_LightModel.ambient"], &ambient = values["gl_FrontMaterial.ambient"];
    if (model.empty()) return;
    Values& scene = values["gl_FrontLightModelProduct.sceneColor"] = values["gl_FrontMaterial.emission"];
    for (std::size_t i = 0; i < 3; ++i) scene[i] += ambient[i] * model[i];
    scene[3] = values["gl_FrontMaterial.diffuse"][3];
  }

  void change(int what) {
    const Values color = some(4);
    switch (what) {
      case 0: {
        const std::pair<GLenum, const char*> all[] = {
            {GL_AMBIENT, "ambient"}, {GL_DIFFUSE, "diffuse"}, {GL_SPECULAR, "specular"}, {GL_EMISSION, "emission"}};
        for (const auto& [name, member] : all) {
          const Values chosen = some(4);
          glMaterialfv(GL_FRONT, name, floats(chosen).data());
          colors("gl_FrontMaterial", member, chosen);
        }
        const double shininess = double(random_() % 128);
        glMaterialf(GL_FRONT, GL_SHININESS, GLfloat(shininess));
        values["gl_FrontMaterial.shininess"] = {shininess};
        return multiply();
      }
      case 1:
        glMaterialfv(GL_BACK, GL_DIFFUSE, floats(color).data());
        return colors("gl_BackMaterial", "diffuse", color);
      case 2: {
        const std::pair<GLenum, const char*> all[] = {
            {GL_AMBIENT, "ambient"}, {GL_DIFFUSE, "diffuse"}, {GL_SPECULAR, "specular"}};
        for (const auto& [name, member] : all) {
          const Values chosen = some(4);
          glLightfv(GL_LIGHT1, name, floats(chosen).data());
          colors("gl_LightSource[1]", member, chosen);
        }
        return multiply();
      }
      case 3:
        glLightfv(GL_LIGHT1, GL_POSITION, floats(color).data());
        values["gl_LightSource[1].position"] = product(values["gl_ModelViewMatrix"], color, 4, 4);
        return;
      case 4: {
        const double cutoff = double(random_() % 90), quadratic = double(random_() % 9) / 8;
        glLightf(GL_LIGHT1, GL_SPOT_CUTOFF, GLfloat(cutoff));
        glLightf(GL_LIGHT1, GL_QUADRATIC_ATTENUATION, GLfloat(quadratic));
        values["gl_LightSource[1].spotCutoff"] = {cutoff};
        values["gl_LightSource[1].spotCosCutoff"] = {std::cos(cutoff * std::numbers::pi / 180)};
        values["gl_LightSource[1].quadraticAttenuation"] = {quadratic};
        return;
      }
      case 5:
        glLightModelfv(GL_LIGHT_MODEL_AMBIENT, floats(color).data());
        colors("gl_LightModel", "ambient", color);
        return multiply();
      case 6: {
        const double start = double(random_() % 16) / 8, end = start + 0.5;
        glFogf(GL_FOG_START, GLfloat(start));
        glFogf(GL_FOG_END, GLfloat(end));
        values["gl_Fog.start"] = {start}, values["gl_Fog.end"] = {end}, values["gl_Fog.scale"] = {2};
        Values fog = color;
        for (double& value : fog) value = std::clamp(value, 0.0, 1.0);
        glFogfv(GL_FOG_COLOR, floats(color).data());
        values["gl_Fog.color"] = fog;
        return;
      }
      case 7: {
        glActiveTexture(GL_TEXTURE2);
        glTexGenfv(GL_S, GL_OBJECT_PLANE, floats(color).data());
        values["gl_ObjectPlaneS[2]"] = color;
        // Units without texture coordinates have a colour too.
        for (const auto& [unit, name] :
             {std::pair{GL_TEXTURE2, "gl_TextureEnvColor[2]"}, {GL_TEXTURE9, "gl_TextureEnvColor[9]"}}) {
          Values chosen = some(4);
          glActiveTexture(unit);
          glTexEnvfv(GL_TEXTURE_ENV, GL_TEXTURE_ENV_COLOR, floats(chosen).data());
          for (double& value : chosen) value = std::clamp(value, 0.0, 1.0);
          values[name] = chosen;
        }
        glActiveTexture(GL_TEXTURE0);
        return;
      }
      default: {
        const double near = double(random_() % 4) / 8, far = 1 - double(random_() % 4) / 8;
        glDepthRange(near, far);
        values["gl_DepthRange.near"] = {near}, values["gl_DepthRange.far"] = {far},
        values["gl_DepthRange.diff"] = {far - near};
        const double size = 1 + double(random_() % 16) / 4;
        glPointSize(GLfloat(size));
        values["gl_Point.size"] = {size};
      }
    }
  }

  std::mt19937 random_;
};

}  // namespace shading
