// Procedure slots are never null: if there is nothing to do, they contain `nop`, which fits every procedure type,
// ignores its arguments and returns 0.
#pragma once

class Nop {
  template <class Result, class... Arguments>
  using Procedure = Result (*)(Arguments...);

  template <class Result, class... Arguments>
  static Result run(Arguments...) {
    return Result();
  }

 public:
  template <class Result, class... Arguments>
  constexpr operator Procedure<Result, Arguments...>() const {
    return run<Result, Arguments...>;
  }
};
inline constexpr Nop nop;
