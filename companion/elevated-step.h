#pragma once
#include "companion.h"
#include <sddl.h>

// Each adds its outcome to the answer.
void register_service(const Options *options, const wchar_t *password, Json *json);
void remove_service(const Options *options, Json *json);

/** Opens the firewall for the other workstations. Returns an error number of Windows. */
DWORD allow_workstations(const Options *options);

static inline void report_failure(Json *json, const wchar_t *code, DWORD error) {
  json_flag(json, "success", false);
  json_text(json, "errorCode", code);
  if (error) json_text(json, "message", message_of(error));
}

static inline void report_other(Json *json, const Registration *found) {
  json_text(json, "otherAccount", found->account);
  json_text(json, "otherBinaryPath", found->command);
  report_failure(json, L"service_other", 0);
}
