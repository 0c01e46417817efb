// Options of a device section. Case, spaces and underscores in a name do not matter, and "No" before a Boolean's name
// turns it round.
#include <strings.h>

#include <cctype>
#include <cstdlib>
#include <string>

#include "platform/driver_host/driver_host.h"

namespace {

std::string plain(const char* name) {
  std::string text;
  for (; *name; name++)
    if (*name != ' ' && *name != '_' && *name != '\t')
      text += static_cast<char>(std::tolower(static_cast<unsigned char>(*name)));
  return text;
}

bool readBoolean(const char* value, int& result) {
  result = !value || !*value;
  for (const char* yes : {"1", "on", "true", "yes"})
    if (value && !strcasecmp(value, yes)) result = 1;
  if (result) return true;
  for (const char* no : {"0", "off", "false", "no"})
    if (!strcasecmp(value, no)) return true;
  return false;
}

bool readValue(XOption& option, const char* value) {
  char* end = nullptr;
  switch (option.type) {
    case X_OPTION_BOOLEAN:
      return readBoolean(value, option.value.boolean);
    case X_OPTION_INTEGER:
      if (!value) return false;
      option.value.number = std::strtoul(value, &end, 0);
      return end != value && !*end;
    case X_OPTION_REAL:
      if (!value) return false;
      option.value.real = std::strtod(value, &end);
      return end != value && !*end;
    case X_OPTION_STRING:
      option.value.text = value;
      return value != nullptr;
    case X_OPTION_ANY_STRING:
      option.value.text = value ? value : "";
      return true;
    default:
      return false;
  }
}

void process(XOption* table, const XConfigOption& given) {
  const std::string name = plain(given.name);
  for (XOption* option = table; option->name; option++) {
    const bool reversed = option->type == X_OPTION_BOOLEAN && name == "no" + plain(option->name);
    if (!reversed && name != plain(option->name)) continue;
    option->found = readValue(*option, given.value);
    if (reversed && option->found) option->value.boolean = !option->value.boolean;
    return;
  }
}

const XOption* find(const XOption* options, int token) {
  for (; options && options->name; options++)
    if (options->token == token) return options->found ? options : nullptr;
  return nullptr;
}

}  // namespace

extern "C" {

void xf86ProcessOptions(XScreen* screen, XOption* table) {
  for (XOption* option = table; option->name; option++) {
    option->found = 0;
    option->value = {};
  }
  const XEntity entity = {.device =
                              DriverHost::now().entities.at(static_cast<std::size_t>(screen->entity)).devices.at(0)};
  for (const XConfigOption* given = entity.device->options; given && given->name; given++) process(table, *given);
  screen->options = table;
}
void xf86ShowUnusedOptions(XScreen*) {}

int xf86IsOptionSet(const XOption* options, int token) { return find(options, token) != nullptr; }
int xf86GetOptValInteger(const XOption* options, int token, int* value) {
  const XOption* option = find(options, token);
  if (!option || option->type != X_OPTION_INTEGER) return 0;
  *value = static_cast<int>(option->value.number);
  return 1;
}
int xf86GetOptValULong(const XOption* options, int token, unsigned long* value) {
  const XOption* option = find(options, token);
  if (!option || option->type != X_OPTION_INTEGER) return 0;
  *value = option->value.number;
  return 1;
}
int xf86GetOptValReal(const XOption* options, int token, double* value) {
  const XOption* option = find(options, token);
  if (!option || option->type != X_OPTION_REAL) return 0;
  *value = option->value.real;
  return 1;
}
int xf86GetOptValBool(const XOption* options, int token, int* value) {
  const XOption* option = find(options, token);
  if (!option || option->type != X_OPTION_BOOLEAN) return 0;
  *value = option->value.boolean;
  return 1;
}
int xf86ReturnOptValBool(const XOption* options, int token, int defaultValue) {
  xf86GetOptValBool(options, token, &defaultValue);
  return defaultValue;
}
const char* xf86GetOptValString(const XOption* options, int token) {
  const XOption* option = find(options, token);
  return option && (option->type == X_OPTION_STRING || option->type == X_OPTION_ANY_STRING) ? option->value.text
                                                                                            : nullptr;
}
}
