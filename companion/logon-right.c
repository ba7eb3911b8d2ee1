#include "companion.h"
#include <ntsecapi.h>
#include <stdlib.h>

/** The status for an account without any right: "object name not found". */
#define NO_RIGHTS ((NTSTATUS)0xC0000034)
#define MEMORY_KEY L"SOFTWARE\\Vuzo"
#define MEMORY_VALUE L"LogonRightGrantedTo"

static wchar_t right_name[] = L"SeServiceLogonRight";

static NTSTATUS open_policy(ACCESS_MASK access, LSA_HANDLE *policy) {
  LSA_OBJECT_ATTRIBUTES attributes = {.Length = sizeof attributes};
  return LsaOpenPolicy(NULL, &attributes, access, policy);
}

static Right right_of(LSA_HANDLE policy, PSID account) {
  LSA_UNICODE_STRING *rights = NULL;
  ULONG count = 0;
  const NTSTATUS status = LsaEnumerateAccountRights(policy, account, &rights, &count);
  if (status == NO_RIGHTS) return RIGHT_MISSING;
  if (status) return RIGHT_UNKNOWN;
  for (ULONG each = 0; each < count; each++)
    if (wcsncmp(rights[each].Buffer, right_name, rights[each].Length / sizeof(wchar_t)) == 0) return RIGHT_HELD;
  return RIGHT_MISSING;
}

static TOKEN_GROUPS *own_groups(void) {
  HANDLE token;
  DWORD length = 0;
  if (!OpenProcessToken(GetCurrentProcess(), TOKEN_QUERY, &token)) return calloc(1, sizeof(TOKEN_GROUPS));
  GetTokenInformation(token, TokenGroups, NULL, 0, &length);
  TOKEN_GROUPS *groups = calloc(1, length + sizeof *groups);
  if (!GetTokenInformation(token, TokenGroups, groups, length, &length)) groups->GroupCount = 0;
  CloseHandle(token);
  return groups;
}

Right logon_right(PSID account) {
  LSA_HANDLE policy;
  if (!account || open_policy(POLICY_LOOKUP_NAMES, &policy)) return RIGHT_UNKNOWN;
  Right found = right_of(policy, account);
  const PSID own = own_sid();
  const TOKEN_GROUPS *groups = own && EqualSid(own, account) ? own_groups() : NULL;
  for (DWORD each = 0; groups && each < groups->GroupCount && found != RIGHT_HELD; each++) {
    const Right by_group = right_of(policy, groups->Groups[each].Sid);
    if (by_group != RIGHT_MISSING) found = by_group;
  }
  LsaClose(policy);
  return found;
}

DWORD change_logon_right(PSID account, bool is_granted) {
  LSA_HANDLE policy;
  NTSTATUS status = open_policy(POLICY_LOOKUP_NAMES | POLICY_CREATE_ACCOUNT, &policy);
  if (status) return LsaNtStatusToWinError(status);
  LSA_UNICODE_STRING right = {sizeof right_name - sizeof(wchar_t), sizeof right_name, right_name};
  status = is_granted ? LsaAddAccountRights(policy, account, &right, 1)
                      : LsaRemoveAccountRights(policy, account, false, &right, 1);
  LsaClose(policy);
  return status == NO_RIGHTS ? NO_ERROR : LsaNtStatusToWinError(status);
}

bool was_right_granted(PSID account) {
  wchar_t noted[256];
  DWORD length = sizeof noted;
  return RegGetValueW(HKEY_LOCAL_MACHINE, MEMORY_KEY, MEMORY_VALUE, RRF_RT_REG_SZ, NULL, noted, &length) == NO_ERROR &&
         wcscmp(noted, sid_text(account)) == 0;
}

void note_right_granted(PSID account, bool is_granted) {
  const wchar_t *sid = sid_text(account);
  if (!is_granted) RegDeleteKeyValueW(HKEY_LOCAL_MACHINE, MEMORY_KEY, MEMORY_VALUE);
  else
    RegSetKeyValueW(HKEY_LOCAL_MACHINE, MEMORY_KEY, MEMORY_VALUE, REG_SZ, sid,
                    (DWORD)((wcslen(sid) + 1) * sizeof *sid));
}
