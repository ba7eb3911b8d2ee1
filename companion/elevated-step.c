#include "elevated-step.h"
#include <stdlib.h>

static bool read_exactly(HANDLE pipe, void *bytes, DWORD length) {
  DWORD held = 0;
  for (DWORD read; held < length; held += read)
    if (!ReadFile(pipe, (char *)bytes + held, length - held, &read, NULL) || read == 0) return false;
  return true;
}

/** Runs with administrator rights, for the process at the other end of the pipe. See run-elevated.c. */
int elevated_step(const Options *options) {
  const HANDLE pipe = CreateFileW(options->pipe, GENERIC_READ | GENERIC_WRITE, 0, NULL, OPEN_EXISTING,
                                  SECURITY_SQOS_PRESENT | SECURITY_IDENTIFICATION, NULL);
  if (pipe == INVALID_HANDLE_VALUE) return 3;
  DWORD length;
  if (!read_exactly(pipe, &length, sizeof length) || length > 4096) return 3;
  char password[4097] = "";
  if (!read_exactly(pipe, password, length)) return 3;
  wchar_t *wide = to_wide(password);
  SecureZeroMemory(password, sizeof password);

  Json *json = json_begin();
  if (wcscmp(options->detail, L"register") == 0) register_service(options, wide, json);
  else if (wcscmp(options->detail, L"remove") == 0) remove_service(options, json);
  else {
    const DWORD error = allow_workstations(options);
    if (error) report_failure(json, L"firewall_refused", error);
    else json_flag(json, "success", true);
  }
  SecureZeroMemory(wide, wcslen(wide) * sizeof *wide);
  const char *result = json_end(json);
  const bool is_told = write_all(pipe, result, strlen(result)) && FlushFileBuffers(pipe);
  return is_told ? 0 : 3;
}
