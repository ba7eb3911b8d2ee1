#include "companion.h"
#include <stdarg.h>
#include <stdio.h>
#include <stdlib.h>

static wchar_t *format_list(const wchar_t *pattern, va_list values) {
  for (size_t room = 1024;; room *= 2) {
    wchar_t *text = calloc(room, sizeof *text);
    va_list again;
    va_copy(again, values);
    const int length = _vsnwprintf(text, room - 1, pattern, again);
    va_end(again);
    if (length >= 0 && (size_t)length < room - 1) return text;
    free(text);
  }
}

wchar_t *format(const wchar_t *pattern, ...) {
  va_list values;
  va_start(values, pattern);
  wchar_t *text = format_list(pattern, values);
  va_end(values);
  return text;
}

int fail(const wchar_t *pattern, ...) {
  va_list values;
  va_start(values, pattern);
  const char *text = to_utf8(format_list(pattern, values));
  va_end(values);
  const HANDLE errors = GetStdHandle(STD_ERROR_HANDLE);
  write_all(errors, text, strlen(text));
  write_all(errors, "\n", 1);
  return 3;
}

wchar_t *to_wide(const char *utf8) {
  const int length = MultiByteToWideChar(CP_UTF8, 0, utf8, -1, NULL, 0);
  wchar_t *text = calloc(length + 1, sizeof *text);
  MultiByteToWideChar(CP_UTF8, 0, utf8, -1, text, length);
  return text;
}

char *to_utf8(const wchar_t *text) {
  const int length = WideCharToMultiByte(CP_UTF8, 0, text, -1, NULL, 0, NULL, NULL);
  char *utf8 = calloc(length + 1, 1);
  WideCharToMultiByte(CP_UTF8, 0, text, -1, utf8, length, NULL, NULL);
  return utf8;
}

wchar_t *message_of(DWORD error) {
  wchar_t *text = NULL;
  const DWORD flags = FORMAT_MESSAGE_ALLOCATE_BUFFER | FORMAT_MESSAGE_FROM_SYSTEM | FORMAT_MESSAGE_IGNORE_INSERTS;
  DWORD length = FormatMessageW(flags, NULL, error, 0, (wchar_t *)&text, 0, NULL);
  while (length > 0 && text[length - 1] <= L' ') text[--length] = 0;
  return length > 0 ? text : format(L"Windows error %lu", error);
}

char *read_input(DWORD *length) {
  const HANDLE input = GetStdHandle(STD_INPUT_HANDLE);
  DWORD room = 4096, held = 0, read = 0;
  char *bytes = calloc(room + 1, 1);
  while (ReadFile(input, bytes + held, room - held, &read, NULL) && read > 0) {
    held += read;
    if (held < room) continue;
    char *larger = calloc(room * 2 + 1, 1);
    memcpy(larger, bytes, held);
    // It may hold a password.
    SecureZeroMemory(bytes, held);
    free(bytes);
    bytes = larger;
    room *= 2;
  }
  *length = held;
  return bytes;
}

int64_t milliseconds_now(void) {
  FILETIME time;
  GetSystemTimeAsFileTime(&time);
  // Windows counts steps of 100 ns since 1601.
  return (int64_t)(((uint64_t)time.dwHighDateTime << 32 | time.dwLowDateTime) / 10000) - 11644473600000;
}
