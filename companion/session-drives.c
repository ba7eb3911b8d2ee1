#include "companion.h"
#include <winnetwk.h>

/** A network drive that was connected for good is known even while its server is away. */
static wchar_t *network_target(const wchar_t *drive) {
  wchar_t target[1024];
  DWORD length = ARRAYSIZE(target);
  if (WNetGetConnectionW(drive, target, &length) == NO_ERROR) return format(L"%ls", target);
  length = sizeof target;
  const wchar_t *key = format(L"Network\\%lc", drive[0]);
  const LSTATUS read = RegGetValueW(HKEY_CURRENT_USER, key, L"RemotePath", RRF_RT_REG_SZ, NULL, target, &length);
  return read == ERROR_SUCCESS ? format(L"%ls", target) : NULL;
}

/** A folder that stands in for a drive. */
static wchar_t *folder_target(const wchar_t *drive) {
  wchar_t target[1024];
  const DWORD length = QueryDosDeviceW(drive, target, ARRAYSIZE(target));
  if (length == 0 || wcsncmp(target, L"\\??\\", 4) != 0) return NULL;
  const bool is_share = wcsncmp(target + 4, L"UNC\\", 4) == 0;
  return is_share ? format(L"\\\\%ls", target + 8) : format(L"%ls", target + 4);
}

/** The drive letters that another logon doesn't have, and where each leads. */
int session_drives(const Options *options) {
  (void)options;
  Json *json = json_begin();
  json_open(json, "drives", '{');
  for (wchar_t letter = L'A'; letter <= L'Z'; letter++) {
    const wchar_t drive[] = {letter, L':', 0};
    const wchar_t *target = network_target(drive);
    if (!target) target = folder_target(drive);
    json_text(json, (char[]){(char)letter, 0}, target);
  }
  json_close(json, '}');
  return json_print(json);
}
