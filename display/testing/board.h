// A board with a screen that the driver has not initialised: tests call its routines themselves.
#pragma once

#include "display/modes/Molen_dolm.h"
#include "display/pieces.h"
#include "display/testing/test_mainboard.h"
#include "platform/driver_host/driver_host.h"

// The driver's option table, filled in by a test.
class BoardOptions {
 public:
  BoardOptions();
  unsigned long& operator[](int token) { return at(token).value.number; }
  void setText(int token, const char* text) { at(token).value.text = text; }
  const XOption* table() const { return options; }

 private:
  XOption& at(int token);
  XOption options[molenOptionCount + 1];
};

class Board : public Machine {
 public:
  explicit Board(const BoardSetup& setup = {});
  ~Board();

  int bringUp() { return MolenLinuxDolmInitDolm(&screen); }
  DolmContext& dolm() { return record.dolm; }

  BoardOptions options;
  DriverHost host;
  MolenEntityPrivate entity{};
  MolenScreenPrivate record{};
  XScreen& screen;
};
