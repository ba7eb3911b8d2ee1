#include "elevated-step.h"

/** Logs on as the service will. */
static DWORD try_logon(const wchar_t *account, const wchar_t *password) {
  wchar_t *domain = format(L"%ls", account);
  wchar_t *name = wcschr(domain, L'\\');
  if (!name) return ERROR_NO_SUCH_USER;
  *name++ = 0;
  HANDLE token;
  if (!LogonUserW(name, domain, password, LOGON32_LOGON_SERVICE, LOGON32_PROVIDER_DEFAULT, &token))
    return GetLastError();
  CloseHandle(token);
  return NO_ERROR;
}

/** Lets the service's account start and stop it without an administrator. Everybody else keeps the usual rights. */
static DWORD allow_control(SC_HANDLE service, const wchar_t *sid) {
  const wchar_t *rights = format(L"D:(A;;CCLCSWRPWPDTLOCRRC;;;SY)(A;;CCDCLCSWRPWPDTLOCRSDRCWDWO;;;BA)"
                                 L"(A;;CCLCSWLOCRRC;;;IU)(A;;CCLCSWLOCRRC;;;SU)(A;;CCLCSWRPWPLOCRRC;;;%ls)",
                                 sid);
  PSECURITY_DESCRIPTOR descriptor;
  if (!ConvertStringSecurityDescriptorToSecurityDescriptorW(rights, SDDL_REVISION_1, &descriptor, NULL) ||
      !SetServiceObjectSecurity(service, DACL_SECURITY_INFORMATION, descriptor))
    return GetLastError();
  return NO_ERROR;
}

static DWORD configure(SC_HANDLE service, const wchar_t *sid) {
  SERVICE_DESCRIPTIONW description = {L"Serves the practice's workstations, also when nobody is signed in here."};
  // The back end's own crashes are mended by the service; these are for the service itself.
  SC_ACTION restart = {SC_ACTION_RESTART, 5000};
  SERVICE_FAILURE_ACTIONSW actions = {.dwResetPeriod = 86400, .cActions = 1, .lpsaActions = &restart};
  SERVICE_PRESHUTDOWN_INFO shutdown = {120000};
  if (!ChangeServiceConfig2W(service, SERVICE_CONFIG_DESCRIPTION, &description) ||
      !ChangeServiceConfig2W(service, SERVICE_CONFIG_FAILURE_ACTIONS, &actions) ||
      !ChangeServiceConfig2W(service, SERVICE_CONFIG_PRESHUTDOWN_INFO, &shutdown))
    return GetLastError();
  const int64_t now = milliseconds_now();
  RegSetKeyValueW(HKEY_LOCAL_MACHINE, SERVICE_KEY, L"RegisteredAt", REG_QWORD, &now, sizeof now);
  return allow_control(service, sid);
}

/** Creates the service, or brings an existing one of ours up to date. */
static DWORD create(const Options *options, const wchar_t *account, const wchar_t *password, bool *is_new) {
  const SC_HANDLE manager = OpenSCManagerW(NULL, NULL, SC_MANAGER_CONNECT | SC_MANAGER_CREATE_SERVICE);
  if (!manager) return GetLastError();
  const wchar_t *command = service_command(options->app, options->data);
  SC_HANDLE service = OpenServiceW(manager, SERVICE_NAME, SERVICE_ALL_ACCESS);
  *is_new = !service;
  if (!service)
    service = CreateServiceW(manager, SERVICE_NAME, L"Vuzo", SERVICE_ALL_ACCESS, SERVICE_WIN32_OWN_PROCESS,
                             SERVICE_AUTO_START, SERVICE_ERROR_NORMAL, command, NULL, NULL, NULL, account, password);
  else if (!ChangeServiceConfigW(service, SERVICE_WIN32_OWN_PROCESS, SERVICE_AUTO_START, SERVICE_ERROR_NORMAL, command,
                                 NULL, NULL, NULL, account, password, L"Vuzo"))
    return GetLastError();
  if (!service) return GetLastError();
  const DWORD error = configure(service, sid_text(sid_of(account)));
  if (error && *is_new) DeleteService(service);
  return error;
}

static const wchar_t *code_of(DWORD error) {
  if (error == ERROR_LOGON_FAILURE) return L"wrong_password";
  if (error == ERROR_LOGON_TYPE_NOT_GRANTED) return L"logon_denied";
  return L"logon_failed";
}

void register_service(const Options *options, const wchar_t *password, Json *json) {
  PSID sid = NULL;
  const wchar_t *account = ConvertStringSidToSidW(options->account, &sid) ? account_of(sid) : NULL;
  if (!account) return report_failure(json, L"owner_unknown", GetLastError());
  json_text(json, "account", account);
  const Registration found = open_registration(options->app, sid, 0);
  if (found.handle && !(found.is_own_program && (found.is_own_account || found.is_account_unknown)))
    return report_other(json, &found);

  const bool is_granted = logon_right(sid) == RIGHT_MISSING;
  DWORD error = is_granted ? change_logon_right(sid, true) : NO_ERROR;
  if (is_granted && !error) note_right_granted(sid, true);
  if (!error) error = try_logon(account, password);
  const wchar_t *code = error ? code_of(error) : L"unknown";
  bool is_new = false;
  if (!error) error = create(options, account, password, &is_new);
  if (error == ERROR_SERVICE_MARKED_FOR_DELETE) code = L"service_marked_for_delete";
  if (!error) {
    // The service serves without it too; the application offers it again.
    if (options->ports[0]) allow_workstations(options);
    json_flag(json, "success", true);
    json_flag(json, "created", is_new);
    json_flag(json, "rightGranted", is_granted);
    return;
  }
  if (is_granted && !change_logon_right(sid, false)) note_right_granted(sid, false);
  json_number(json, "logonError", error);
  report_failure(json, code, error);
}
