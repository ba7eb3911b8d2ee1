#include "companion.h"
#include <stdio.h>
#include <stdlib.h>

struct Json {
  char *text;
  size_t length, room;
};

static void add(Json *json, const char *text) {
  const size_t length = strlen(text);
  while (json->length + length + 1 > json->room) {
    json->room = json->room ? json->room * 2 : 1024;
    json->text = realloc(json->text, json->room);
  }
  memcpy(json->text + json->length, text, length + 1);
  json->length += length;
}

static void add_quoted(Json *json, const char *text) {
  add(json, "\"");
  for (; *text; text++) {
    const unsigned char letter = *text;
    char escaped[8] = {letter, 0};
    if (letter == '"' || letter == '\\') snprintf(escaped, sizeof escaped, "\\%c", letter);
    if (letter < ' ') snprintf(escaped, sizeof escaped, "\\u%04x", letter);
    add(json, escaped);
  }
  add(json, "\"");
}

static void add_name(Json *json, const char *name) {
  if (json->length && !strchr("{[", json->text[json->length - 1])) add(json, ",");
  if (!name) return;
  add_quoted(json, name);
  add(json, ":");
}

Json *json_begin(void) {
  Json *json = calloc(1, sizeof *json);
  add(json, "{");
  return json;
}

void json_text(Json *json, const char *name, const wchar_t *value) {
  if (!value) return;
  add_name(json, name);
  add_quoted(json, to_utf8(value));
}

void json_number(Json *json, const char *name, int64_t value) {
  char digits[32];
  snprintf(digits, sizeof digits, "%lld", (long long)value);
  add_name(json, name);
  add(json, digits);
}

void json_flag(Json *json, const char *name, bool value) {
  add_name(json, name);
  add(json, value ? "true" : "false");
}

void json_null(Json *json, const char *name) {
  add_name(json, name);
  add(json, "null");
}

void json_open(Json *json, const char *name, char bracket) {
  add_name(json, name);
  add(json, (char[]){bracket, 0});
}

void json_close(Json *json, char bracket) { add(json, (char[]){bracket, 0}); }

char *json_end(Json *json) {
  add(json, "}");
  return json->text;
}

int json_print(Json *json) {
  const char *text = json_end(json);
  return write_all(GetStdHandle(STD_OUTPUT_HANDLE), text, strlen(text)) ? 0 : 3;
}
