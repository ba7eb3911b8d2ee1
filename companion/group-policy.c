#include "companion.h"
#include <sddl.h>

/** Where Windows lists the group policies whose security settings it has applied, the strongest last. */
#define HISTORY                                                                                                        \
  L"SOFTWARE\\Microsoft\\Windows\\CurrentVersion\\Group Policy\\History\\{827D319E-6EAC-11D2-A4EA-00C04F79F83A}"

static bool is_member(const wchar_t *entry, PSID account) {
  PSID sid = NULL;
  if (entry[0] != L'*') sid = sid_of(entry);
  else if (!ConvertStringSidToSidW(entry + 1, &sid)) return false;
  BOOL is_in_group = FALSE;
  return sid && (EqualSid(sid, account) || (CheckTokenMembership(NULL, sid, &is_in_group) && is_in_group));
}

/** Whether the account, or a group of this process, is in a list such as "*S-1-5-80-0,PRACTICE\anna". */
static bool is_listed(const wchar_t *list, PSID account) {
  while (*list) {
    const int length = (int)wcscspn(list, L",");
    if (is_member(format(L"%.*ls", length, list), account)) return true;
    list += length;
    list += wcsspn(list, L", ");
  }
  return false;
}

static void read_policy(const wchar_t *folder, const wchar_t *name, PSID account, Policies *found) {
  const wchar_t *file = format(L"%ls\\Microsoft\\Windows NT\\SecEdit\\GptTmpl.inf", folder);
  if (!is_file(file)) {
    const DWORD error = GetLastError();
    // Most policies say nothing about rights, and have no such file.
    if (error != ERROR_FILE_NOT_FOUND && error != ERROR_PATH_NOT_FOUND && found->error_count < ARRAYSIZE(found->errors))
      found->errors[found->error_count++] = format(L"%ls: %ls", name, message_of(error));
    return;
  }
  static const wchar_t undefined[] = L"?";
  static wchar_t list[32768];
  GetPrivateProfileStringW(L"Privilege Rights", L"SeServiceLogonRight", undefined, list, ARRAYSIZE(list), file);
  // A stronger policy replaces the whole list of a weaker one.
  if (wcscmp(list, undefined) != 0) wcsncpy(found->conflict, is_listed(list, account) ? L"" : name, 255);
  GetPrivateProfileStringW(L"Privilege Rights", L"SeDenyServiceLogonRight", undefined, list, ARRAYSIZE(list), file);
  if (wcscmp(list, undefined) != 0) wcsncpy(found->denied, is_listed(list, account) ? name : L"", 255);
}

Policies read_policies(PSID account) {
  Policies found = {.error_count = 0};
  for (int number = 0; number < 1000; number++) {
    const wchar_t *key = format(L"%ls\\%d", HISTORY, number);
    wchar_t folder[1024], name[256];
    DWORD folder_length = sizeof folder, name_length = sizeof name;
    const LSTATUS status =
        RegGetValueW(HKEY_LOCAL_MACHINE, key, L"FileSysPath", RRF_RT_REG_SZ, NULL, folder, &folder_length);
    if (status == ERROR_FILE_NOT_FOUND || status == ERROR_PATH_NOT_FOUND) return found;
    if (status) continue;
    if (RegGetValueW(HKEY_LOCAL_MACHINE, key, L"DisplayName", RRF_RT_REG_SZ, NULL, name, &name_length))
      wcscpy(name, folder + (wcslen(folder) > 200 ? wcslen(folder) - 200 : 0));
    read_policy(folder, name, account, &found);
  }
  return found;
}
