#include "companion.h"
#include <sddl.h>
#include <stdlib.h>

PSID own_sid(void) {
  HANDLE token;
  DWORD length = 0;
  if (!OpenProcessToken(GetCurrentProcess(), TOKEN_QUERY, &token)) return NULL;
  GetTokenInformation(token, TokenUser, NULL, 0, &length);
  TOKEN_USER *user = calloc(1, length);
  const bool is_read = GetTokenInformation(token, TokenUser, user, length, &length);
  CloseHandle(token);
  return is_read ? user->User.Sid : NULL;
}

PSID sid_of(const wchar_t *account) {
  // The service manager writes ".\name" for an account of this computer.
  wchar_t computer[MAX_COMPUTERNAME_LENGTH + 1];
  DWORD size = ARRAYSIZE(computer);
  if (wcsncmp(account, L".\\", 2) == 0 && GetComputerNameW(computer, &size))
    account = format(L"%ls\\%ls", computer, account + 2);
  DWORD length = 0, domain_length = 0;
  SID_NAME_USE use;
  LookupAccountNameW(NULL, account, NULL, &length, NULL, &domain_length, &use);
  if (length == 0) return NULL;
  const PSID sid = calloc(1, length);
  wchar_t *domain = calloc(domain_length + 1, sizeof *domain);
  return LookupAccountNameW(NULL, account, sid, &length, domain, &domain_length, &use) ? sid : NULL;
}

wchar_t *account_of(PSID sid) {
  wchar_t name[256], domain[256];
  DWORD name_length = ARRAYSIZE(name), domain_length = ARRAYSIZE(domain);
  SID_NAME_USE use;
  if (!sid || !LookupAccountSidW(NULL, sid, name, &name_length, domain, &domain_length, &use)) return NULL;
  return format(L"%ls\\%ls", domain, name);
}

wchar_t *sid_text(PSID sid) {
  wchar_t *text = NULL;
  return sid && ConvertSidToStringSidW(sid, &text) ? text : L"";
}
