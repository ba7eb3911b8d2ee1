#include "companion.h"
#include <stdio.h>

/** It is in the data folder, which the service's account can always write. */
static wchar_t *path_in(const wchar_t *data) { return format(L"%ls\\service-crash.txt", data); }

void note_crash(const wchar_t *data, const Crash *crash) {
  if (!crash) {
    DeleteFileW(path_in(data));
    return;
  }
  const HANDLE file = open_file(path_in(data), GENERIC_WRITE, CREATE_ALWAYS, NULL);
  if (file == INVALID_HANDLE_VALUE) return;
  char text[64];
  write_all(file, text, snprintf(text, sizeof text, "%lld %lld\n", (long long)crash->at, (long long)crash->restart_at));
  CloseHandle(file);
}

bool read_crash(const wchar_t *data, Crash *crash) {
  const HANDLE file = open_file(path_in(data), GENERIC_READ, OPEN_EXISTING, NULL);
  if (file == INVALID_HANDLE_VALUE) return false;
  char text[64] = "";
  DWORD length;
  long long at = 0, restart_at = 0;
  const bool is_read = ReadFile(file, text, sizeof text - 1, &length, NULL);
  CloseHandle(file);
  if (!is_read || sscanf(text, "%lld %lld", &at, &restart_at) != 2) return false;
  *crash = (Crash){at, restart_at};
  return true;
}
