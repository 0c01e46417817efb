// Model of a random program: its source is made of pieces that the test can execute, and all values are in `memory`.
#pragma once

#include <array>
#include <cctype>
#include <memory>
#include <random>
#include <string>

#include "client/on_machine/shading_operations.h"

namespace shading {

// A piece of source that can be executed. When a failing program is reduced, a simpler piece can replace it.
struct Node;
using Piece = std::shared_ptr<Node>;
using Places = std::vector<int>;  // indices into the memory, one for each number
struct Node {
  Type type;
  std::string form;  // with $0, $1 for the parts
  std::vector<Piece> parts;
  std::function<Value(const Node&)> run;
  std::function<Places(const Node&)> find;  // of lvalues: where they are
  bool fixed = false;                       // must not be replaced
  std::string declares;                     // name of a variable: if unused, the piece can go
  Piece instead;
};

inline std::string textOf(const Piece& piece) {
  if (piece->instead) return textOf(piece->instead);
  std::string text;
  for (std::size_t i = 0; i < piece->form.size(); ++i) {
    if (piece->form[i] != '$') {
      text += piece->form[i];
      continue;
    }
    std::size_t number = 0;
    while (i + 1 < piece->form.size() && std::isdigit(piece->form[i + 1]))
      number = number * 10 + static_cast<std::size_t>(piece->form[++i] - '0');
    text += textOf(piece->parts[number]);
  }
  return text;
}
inline Value run(const Piece& piece) { return piece->instead ? run(piece->instead) : piece->run(*piece); }
inline Places find(const Piece& piece) { return piece->instead ? find(piece->instead) : piece->find(*piece); }

struct Variable {
  std::string name;
  Type type;
  int at = 0;
  bool writable = true;
  int below = 0;               // of loop counters: they stay below this
  const char* read = nullptr;  // of colours: the name in the fragment shader
  int back = -1;               // of colours: where that of back faces is, if any
  int slot = -1;               // of generic vertex attributes: the index
};

// A small texture without filtering, whose coordinates repeat.
struct Sampler {
  std::string name;
  int dimensions;  // 0: a cube map
  bool shadow;
  std::vector<std::array<double, 4>> texels;
  static constexpr int size = 4;
};

// Index of the texel. -1: the coordinates are too close to the border between two texels.
inline int texelAt(const Sampler& sampler, const std::vector<double>& at) {
  constexpr double margin = 5e-3;
  int number = 0;
  const auto add = [&](double coordinate) {
    const double texel = (coordinate - std::floor(coordinate)) * Sampler::size, part = texel - std::floor(texel);
    const bool clear = part > margin * Sampler::size && part < 1 - margin * Sampler::size;
    number = clear && number >= 0 ? number * Sampler::size + int(texel) : -1;
  };
  if (sampler.dimensions) {
    for (int i = sampler.shadow ? std::min(sampler.dimensions, 2) : sampler.dimensions; i-- > 0;)
      add(at[std::size_t(i)]);
    return number;
  }
  const double x = at[0], y = at[1], z = at[2];
  std::array<double, 3> lengths = {std::abs(x), std::abs(y), std::abs(z)};
  const std::size_t axis = std::size_t(std::ranges::max_element(lengths) - lengths.begin());
  const double maximum = lengths[axis];
  std::ranges::sort(lengths);
  if (!(maximum > 0.01) || !std::isfinite(maximum) || lengths[1] > (1 - margin) * maximum) return -1;
  number = int(axis) * 2 + (at[axis] < 0);
  const double s[] = {-z, z, x, x, x, -x}, t[] = {-y, -y, z, -z, -y, -y};
  const std::size_t face = std::size_t(number);
  add((t[face] / maximum + 1) / 2);
  add((s[face] / maximum + 1) / 2);
  return number;
}

// Samples a texture at the coordinates that are the first argument.
inline Work lookUp(const Sampler& sampler, bool projected) {
  return [&sampler, projected](const Arguments& from) {
    std::vector<double> at = from[0];
    if (projected) {
      if (at.back() < 0.05) return std::vector<double>(4, NAN);
      for (double& coordinate : at) coordinate /= at.back();
    }
    const int number = texelAt(sampler, at);
    if (number < 0) return std::vector<double>(4, NAN);
    const std::array<double, 4>& texel = sampler.texels[std::size_t(number)];
    if (!sampler.shadow) return std::vector(texel.begin(), texel.end());
    const double lit = std::clamp(at[2], 0.0, 1.0) <= texel[0];
    return std::vector<double>{lit, lit, lit, 1};
  };
}
inline std::vector<Sampler> makeSamplers() {
  std::mt19937 random(5);
  std::vector<Sampler> samplers = {{"image1", 1, false, {}}, {"image2", 2, false, {}}, {"image3", 3, false, {}},
                                   {"cube", 0, false, {}},   {"shadow1", 1, true, {}}, {"shadow2", 2, true, {}}};
  for (Sampler& sampler : samplers) {
    const int n = Sampler::size, count = sampler.dimensions ? int(std::pow(n, sampler.dimensions)) : 6 * n * n;
    for (int i = 0; i < count; ++i) {
      std::array<double, 4> texel;
      for (double& value : texel) value = double(random() % 256) / 255;
      sampler.texels.push_back(texel);
    }
  }
  return samplers;
}

class Model {
 public:
  explicit Model(unsigned seed) : random_(seed) {}
  virtual ~Model() = default;
  Model(const Model&) = delete;
  Model& operator=(const Model&) = delete;

  // Runs a stage on the memory. False: the fragment is discarded.
  virtual bool runStage(Stage stage) = 0;
  virtual std::string text() const = 0;
  virtual std::vector<Piece> roots() const = 0;
  // The simplest expression of a type. Null: there is none.
  virtual Piece simple(const Type&) const { return nullptr; }

  // Sets the fragment's inputs to those of the pixel that is x further to the right and y further up.
  std::function<void(int x, int y)> moveInputs;

  std::vector<Number> memory;
  std::vector<Variable> attributes, varyings, builtIns;
  Variable position, facing;
  std::vector<Variable> results;  // one or two colours, perhaps a depth
  int colors = 1;
  std::vector<Sampler> samplers = makeSamplers();

 protected:
  int chance(int below) { return int(random_() % unsigned(below)); }
  template <class List>
  auto& any(List& list) {
    return list[random_() % list.size()];
  }
  Variable placed(Variable variable, int size) {
    variable.at = int(memory.size());
    memory.resize(memory.size() + std::size_t(size));
    return variable;
  }
  static Piece make(Type type, std::string form, std::vector<Piece> parts, std::function<Value(const Node&)> run) {
    return std::make_shared<Node>(Node{type, std::move(form), std::move(parts), std::move(run)});
  }

  std::mt19937 random_;
  double precision_ = 0;
};

}  // namespace shading
