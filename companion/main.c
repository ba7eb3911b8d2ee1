// zuv-winhelper.exe: runs one command and ends. README.md lists them. Memory is left to the system at the end.
#include "companion.h"
#include <shellapi.h>

typedef struct {
  const wchar_t *name;
  int (*run)(const Options *options);
} Command;

/** Each is in the file of its name. */
static const Command commands[] = {
    {L"service-status", service_status},
    {L"service-control", service_control},
    {L"register", run_elevated},
    {L"remove", run_elevated},
    {L"elevated", elevated_step},
    {L"write-owner-file", write_owner_file},
    {L"session-drives", session_drives},
    {L"firewall-status", firewall_status},
    {L"allow-workstations", run_elevated},
    {L"remote-input", remote_input},
    {L"remote-input-elevated", remote_input_elevated},
    {L"service", service},
};

static Options read_options(int count, wchar_t **arguments) {
  Options options = {L"", L"", L"", L"", L"", L"", L"", L"", L"", L""};
  const struct {
    const wchar_t *name;
    const wchar_t **value;
  } known[] = {
      {L"--app", &options.app},       {L"--data", &options.data},
      {L"--result", &options.result}, {L"--status", &options.status},
      {L"--pipe", &options.pipe},     {L"--return-marker", &options.return_marker},
      {L"--account", &options.account}, {L"--ports", &options.ports},
  };
  if (count > 1) options.command = arguments[1];
  for (int at = 2; at < count; at++) {
    bool is_known = false;
    for (size_t each = 0; each < ARRAYSIZE(known) && at + 1 < count && !is_known; each++) {
      if (wcscmp(arguments[at], known[each].name) != 0) continue;
      *known[each].value = arguments[++at];
      is_known = true;
    }
    if (!is_known) options.detail = arguments[at];
  }
  return options;
}

int main(void) {
  int count = 0;
  wchar_t **arguments = CommandLineToArgvW(GetCommandLineW(), &count);
  const Options options = read_options(count, arguments);
  for (size_t each = 0; each < ARRAYSIZE(commands); each++)
    if (wcscmp(options.command, commands[each].name) == 0) return commands[each].run(&options);
  return fail(L"Unknown command: %ls", options.command);
}
