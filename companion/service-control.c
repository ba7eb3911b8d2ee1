#include "companion.h"

enum { START_SECONDS = 60, STOP_SECONDS = 16 * 60 };

static int report(Json *json, const wchar_t *code, DWORD error) {
  json_flag(json, "success", !code);
  json_text(json, "errorCode", code);
  if (error) json_number(json, "error", error);
  if (error) json_text(json, "message", message_of(error));
  return json_print(json);
}

static int start(Json *json, Registration *service) {
  const bool was_running = service->now.dwCurrentState == SERVICE_RUNNING;
  json_flag(json, "wasRunning", was_running);
  SERVICE_STATUS status;
  if (was_running) ControlService(service->handle, CONTROL_START_NOW, &status);
  else if (!StartServiceW(service->handle, 0, NULL) && GetLastError() != ERROR_SERVICE_ALREADY_RUNNING) {
    DWORD error = GetLastError();
    const bool is_logon = error == ERROR_SERVICE_LOGON_FAILED;
    if (is_logon && logon_right(own_sid()) == RIGHT_MISSING) error = ERROR_LOGON_TYPE_NOT_GRANTED;
    json_flag(json, "logon", is_logon);
    return report(json, L"service_start_failed", error);
  }
  const DWORD state = wait_while(service, SERVICE_START_PENDING, START_SECONDS);
  json_number(json, "state", state);
  if (state == SERVICE_RUNNING) return report(json, NULL, 0);
  const DWORD error = service->now.dwWin32ExitCode;
  return report(json, L"service_start_failed", error ? error : ERROR_SERVICE_REQUEST_TIMEOUT);
}

static int stop(Json *json, Registration *service) {
  json_flag(json, "wasRunning", service->now.dwCurrentState != SERVICE_STOPPED);
  // A service that is just starting can't be stopped yet.
  wait_while(service, SERVICE_START_PENDING, START_SECONDS);
  SERVICE_STATUS status;
  const bool is_running = service->now.dwCurrentState == SERVICE_RUNNING;
  if (is_running && !ControlService(service->handle, SERVICE_CONTROL_STOP, &status) &&
      GetLastError() != ERROR_SERVICE_NOT_ACTIVE)
    return report(json, L"service_stop_failed", GetLastError());
  wait_while(service, SERVICE_RUNNING, START_SECONDS);
  const DWORD state = wait_while(service, SERVICE_STOP_PENDING, STOP_SECONDS);
  json_number(json, "state", state);
  if (state == SERVICE_STOPPED) return report(json, NULL, 0);
  json_number(json, "seconds", STOP_SECONDS);
  return report(json, L"service_stop_failed", 0);
}

int service_control(const Options *options) {
  const bool is_start = wcscmp(options->detail, L"start") == 0;
  if (!is_start && wcscmp(options->detail, L"stop") != 0) return fail(L"service-control takes start or stop");
  const DWORD access = is_start ? SERVICE_START | SERVICE_USER_DEFINED_CONTROL : SERVICE_STOP;
  Registration service = open_registration(options->app, own_sid(), access);
  Json *json = json_begin();
  if (service.error == ERROR_SERVICE_DOES_NOT_EXIST) return report(json, L"service_missing", 0);
  if (service.handle && service.is_readable && !service.is_own_program) {
    json_text(json, "otherAccount", service.account);
    json_text(json, "otherBinaryPath", service.command);
    return report(json, L"service_other", 0);
  }
  if (service.error) return report(json, L"access_denied", service.error);
  return is_start ? start(json, &service) : stop(json, &service);
}
