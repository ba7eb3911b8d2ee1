#include "companion.h"
#include <shellapi.h>
#include <stdlib.h>

static const wchar_t *option_of(const wchar_t *command, const wchar_t *name) {
  int count = 0;
  wchar_t **parts = CommandLineToArgvW(command, &count);
  for (int at = 0; at + 1 < count; at++)
    if (wcscmp(parts[at], name) == 0) return parts[at + 1];
  return L"";
}

static bool is_own_command(const wchar_t *command, const wchar_t *app) {
  int count = 0;
  wchar_t **parts = CommandLineToArgvW(command, &count);
  return parts && count > 1 && _wcsicmp(parts[0], own_path()) == 0 && _wcsicmp(option_of(command, L"--app"), app) == 0;
}

Registration open_registration(const wchar_t *app, PSID account, DWORD access) {
  Registration found = {.account = L"", .command = L""};
  const SC_HANDLE manager = OpenSCManagerW(NULL, NULL, SC_MANAGER_CONNECT);
  if (manager) found.handle = OpenServiceW(manager, SERVICE_NAME, SERVICE_QUERY_STATUS | SERVICE_QUERY_CONFIG);
  if (!found.handle) {
    found.error = GetLastError();
    return found;
  }
  DWORD length = 0;
  QueryServiceConfigW(found.handle, NULL, 0, &length);
  QUERY_SERVICE_CONFIGW *config = calloc(1, length);
  found.is_readable = QueryServiceConfigW(found.handle, config, length, &length) && read_service_state(&found);
  if (!found.is_readable) return found;
  found.account = config->lpServiceStartName;
  found.command = config->lpBinaryPathName;
  found.start_type = config->dwStartType;
  found.is_own_program = is_own_command(found.command, app);
  const PSID sid = sid_of(found.account);
  found.is_account_unknown = !sid;
  found.is_own_account = sid && account && EqualSid(sid, account);
  if (!access) return found;
  // The reading handle says whose service it is, even to somebody who may not control it.
  const SC_HANDLE handle = OpenServiceW(manager, SERVICE_NAME, SERVICE_QUERY_STATUS | access);
  if (!handle) found.error = GetLastError();
  else {
    CloseServiceHandle(found.handle);
    found.handle = handle;
  }
  return found;
}

bool read_service_state(Registration *registration) {
  DWORD length;
  return QueryServiceStatusEx(registration->handle, SC_STATUS_PROCESS_INFO, (BYTE *)&registration->now,
                              sizeof registration->now, &length);
}

DWORD wait_while(Registration *registration, DWORD state, DWORD seconds) {
  const ULONGLONG end = GetTickCount64() + seconds * 1000ull;
  while (read_service_state(registration) && registration->now.dwCurrentState == state && GetTickCount64() < end)
    Sleep(100);
  return registration->now.dwCurrentState;
}

/** A backslash before the closing quote would escape it. */
static wchar_t *quoted(const wchar_t *path) {
  const size_t length = wcslen(path);
  return format(length && path[length - 1] == L'\\' ? L"\"%ls\\\"" : L"\"%ls\"", path);
}

wchar_t *service_command(const wchar_t *app, const wchar_t *data) {
  return format(L"%ls service --app %ls --data %ls", quoted(own_path()), quoted(app), quoted(data));
}

const wchar_t *data_of(const wchar_t *command) { return option_of(command, L"--data"); }

wchar_t *own_path(void) {
  static wchar_t path[32768];
  if (!path[0]) GetModuleFileNameW(NULL, path, ARRAYSIZE(path));
  return path;
}
