#include "companion.h"

/** Windows starts its automatic services within this time. */
enum { AUTO_START_GRACE_MS = 180000 };

static void write_policies(Json *json, PSID account) {
  const Policies policies = read_policies(account);
  json_open(json, "gpo", '{');
  const struct {
    const char *name;
    const wchar_t *policy;
  } found[] = {{"conflict", policies.conflict}, {"denied", policies.denied}};
  for (size_t each = 0; each < ARRAYSIZE(found); each++) {
    if (!found[each].policy[0]) continue;
    json_open(json, found[each].name, '{');
    json_text(json, "name", found[each].policy);
    json_close(json, '}');
  }
  json_open(json, "errors", '[');
  for (size_t each = 0; each < policies.error_count; each++) json_text(json, NULL, policies.errors[each]);
  json_close(json, ']');
  json_close(json, '}');
}

/** Why the service has ended, or didn't start. Windows forgets it when the computer restarts. */
static void write_end(Json *json, const Registration *found, Right right) {
  const DWORD code = found->now.dwWin32ExitCode;
  if (code == ERROR_SERVICE_NEVER_STARTED) {
    json_flag(json, "untriedAutoStart", found->start_type == SERVICE_AUTO_START);
    return;
  }
  const bool is_own_code = code == ERROR_SERVICE_SPECIFIC_ERROR;
  if (code == NO_ERROR || is_own_code) {
    json_open(json, "lastExit", '{');
    json_number(json, "serviceError", is_own_code ? found->now.dwServiceSpecificExitCode : 0);
    json_number(json, "error", code);
    json_text(json, "message", message_of(code));
    json_close(json, '}');
    return;
  }
  const bool is_logon = code == ERROR_SERVICE_LOGON_FAILED;
  // Windows has one number for a wrong password and for a missing right.
  const DWORD error = is_logon && right == RIGHT_MISSING ? ERROR_LOGON_TYPE_NOT_GRANTED : code;
  json_open(json, "lastStartFailure", '{');
  json_flag(json, "logon", is_logon);
  json_number(json, "error", error);
  json_text(json, "message", message_of(error));
  json_close(json, '}');
}

static void write_service(Json *json, const Registration *found, Right right) {
  json_open(json, "service", '{');
  const bool is_hidden = !found->handle && found->error == ERROR_ACCESS_DENIED;
  if (!found->handle && !is_hidden) {
    json_null(json, "exists");
    json_text(json, "error", message_of(found->error));
    json_close(json, '}');
    return;
  }
  json_flag(json, "exists", true);
  json_flag(json, "readable", found->is_readable);
  json_flag(json, "ownProgram", found->is_own_program);
  json_flag(json, "ownAccount", found->is_own_account);
  json_flag(json, "accountUnknown", found->is_account_unknown);
  json_text(json, "account", found->account);
  json_text(json, "binaryPath", found->command);
  json_open(json, "problems", '[');
  if (found->is_readable && found->start_type != SERVICE_AUTO_START)
    json_text(json, NULL, L"The service doesn't start with the computer");
  json_close(json, ']');

  Crash crash;
  const bool is_waiting = found->now.dwCurrentState == SERVICE_RUNNING && read_crash(data_of(found->command), &crash);
  json_number(json, "state", is_waiting ? SERVICE_STOPPED : found->now.dwCurrentState);
  if (is_waiting) {
    json_open(json, "lastCrash", '{');
    json_number(json, "at", crash.at);
    json_number(json, "restartAt", crash.restart_at);
    json_close(json, '}');
  }
  if (found->now.dwCurrentState == SERVICE_STOPPED) write_end(json, found, right);

  int64_t registered_at = 0;
  DWORD length = sizeof registered_at;
  RegGetValueW(HKEY_LOCAL_MACHINE, SERVICE_KEY, L"RegisteredAt", RRF_RT_REG_QWORD, NULL, &registered_at, &length);
  json_flag(json, "registeredBeforeBoot", registered_at < milliseconds_now() - (int64_t)GetTickCount64());
  json_close(json, '}');
}

int service_status(const Options *options) {
  const PSID account = own_sid();
  const Right right = logon_right(account);
  Json *json = json_begin();
  json_text(json, "account", account_of(account));
  if (right == RIGHT_UNKNOWN) json_null(json, "logonRight");
  else json_flag(json, "logonRight", right == RIGHT_HELD);
  json_flag(json, "rightGrantedByZuv", was_right_granted(account));
  write_policies(json, account);
  if (!is_file(format(L"%ls\\current", options->app))) json_text(json, "installMissing", options->app);
  json_number(json, "autoStartGraceMs", AUTO_START_GRACE_MS);
  json_number(json, "uptimeMs", (int64_t)GetTickCount64());
  const Registration found = open_registration(options->app, account, 0);
  if (found.error == ERROR_SERVICE_DOES_NOT_EXIST) json_null(json, "service");
  else write_service(json, &found, right);
  return json_print(json);
}
