#include "elevated-step.h"
#include <stdlib.h>

enum { STOP_SECONDS = 60 };

typedef struct {
  ENUM_SERVICE_STATUS_PROCESSW *list;
  DWORD count;
} Services;

static Services read_services(SC_HANDLE manager) {
  Services found = {NULL, 0};
  const SC_ENUM_TYPE kind = SC_ENUM_PROCESS_INFO;
  for (DWORD length = 262144, missing = 0;; length += missing) {
    DWORD next = 0;
    found.list = calloc(1, length);
    if (EnumServicesStatusExW(manager, kind, SERVICE_WIN32, SERVICE_STATE_ALL, (BYTE *)found.list, length, &missing,
                              &found.count, &next, NULL) ||
        GetLastError() != ERROR_MORE_DATA)
      return found;
    free(found.list);
  }
}

typedef enum { USES_OTHER, USES_ACCOUNT, USES_UNKNOWN } Use;

static Use use_of(SC_HANDLE manager, const wchar_t *name, PSID account) {
  union {
    QUERY_SERVICE_CONFIGW config;
    BYTE room[8192];
  } read;
  DWORD length;
  const SC_HANDLE service = OpenServiceW(manager, name, SERVICE_QUERY_CONFIG);
  if (!service) return USES_UNKNOWN;
  const bool is_read = QueryServiceConfigW(service, &read.config, sizeof read, &length);
  CloseServiceHandle(service);
  if (!is_read) return USES_UNKNOWN;
  const PSID sid = read.config.lpServiceStartName ? sid_of(read.config.lpServiceStartName) : NULL;
  return sid && EqualSid(sid, account) ? USES_ACCOUNT : USES_OTHER;
}

/** Lists the other services that run under an account, or may do so. Returns how many there are. */
static int list_others(PSID account, Json *json) {
  const SC_HANDLE manager = OpenSCManagerW(NULL, NULL, SC_MANAGER_CONNECT | SC_MANAGER_ENUMERATE_SERVICE);
  const Services services = read_services(manager);
  int others = 0;
  for (Use use = USES_ACCOUNT; use <= USES_UNKNOWN; use++) {
    json_open(json, use == USES_ACCOUNT ? "rightKeptFor" : "rightUncertain", '[');
    for (DWORD each = 0; each < services.count; each++) {
      const wchar_t *name = services.list[each].lpServiceName;
      if (wcscmp(name, SERVICE_NAME) == 0 || use_of(manager, name, account) != use) continue;
      json_text(json, NULL, services.list[each].lpDisplayName);
      others++;
    }
    json_close(json, ']');
  }
  return others;
}

/** Takes the right back that was granted when the service was registered, unless another service needs it. */
static void revoke_right(PSID account, Json *json) {
  if (!was_right_granted(account) || list_others(account, json) > 0) return;
  const DWORD error = change_logon_right(account, false);
  if (!error) note_right_granted(account, false);
  json_flag(json, "rightRevoked", !error);
}

/** Somebody who has the list of services open keeps a deleted one from going at once. */
static bool wait_until_gone(void) {
  const SC_HANDLE manager = OpenSCManagerW(NULL, NULL, SC_MANAGER_CONNECT);
  for (int tries = 0; tries < 50; tries++) {
    const SC_HANDLE service = OpenServiceW(manager, SERVICE_NAME, SERVICE_QUERY_STATUS);
    if (!service && GetLastError() == ERROR_SERVICE_DOES_NOT_EXIST) return true;
    if (service) CloseServiceHandle(service);
    Sleep(200);
  }
  return false;
}

void remove_service(const Options *options, Json *json) {
  PSID sid = NULL;
  ConvertStringSidToSidW(options->account, &sid);
  json_text(json, "account", account_of(sid));
  Registration found = open_registration(options->app, sid, SERVICE_STOP | DELETE);
  const bool is_there = found.error != ERROR_SERVICE_DOES_NOT_EXIST;
  if (is_there) {
    if (found.handle && !found.is_own_program) return report_other(json, &found);
    if (found.error) return report_failure(json, L"access_denied", found.error);
    SERVICE_STATUS status;
    ControlService(found.handle, SERVICE_CONTROL_STOP, &status);
    wait_while(&found, SERVICE_RUNNING, STOP_SECONDS);
    if (wait_while(&found, SERVICE_STOP_PENDING, STOP_SECONDS) != SERVICE_STOPPED) {
      json_number(json, "seconds", STOP_SECONDS);
      return report_failure(json, L"service_stop_failed", 0);
    }
    if (!DeleteService(found.handle) && GetLastError() != ERROR_SERVICE_MARKED_FOR_DELETE)
      return report_failure(json, L"unknown", GetLastError());
    CloseServiceHandle(found.handle);
  }
  const bool is_gone = wait_until_gone();
  if (sid) revoke_right(sid, json);
  json_flag(json, "removed", is_there && is_gone);
  json_flag(json, "markedForDelete", !is_gone);
  json_flag(json, "success", true);
}
