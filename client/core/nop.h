// A procedure slot is never empty: one that has nothing to do holds `nop`, which fits every slot by its type, ignores the
// arguments and returns 0.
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
