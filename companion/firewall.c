#define COBJMACROS
#include "elevated-step.h"
#include <initguid.h>
#include <objbase.h>
#include <oleauto.h>
#include <netfw.h>

/*
 * Windows' firewall knows a program by its path, and each update of the application has another one. So its rule names
 * ports, for private addresses in every kind of network.
 */

#define RULE_NAME L"Vuzo"
#define PRIVATE_ADDRESSES L"LocalSubnet,10.0.0.0/8,172.16.0.0/12,192.168.0.0/16,fc00::/7,fe80::/10"
/** Windows lets everybody read its rules here, one in each value: "v2.31|Action=Allow|Active=TRUE|Dir=In|…|". */
#define RULES                                                                                                          \
  L"SYSTEM\\CurrentControlSet\\Services\\SharedAccess\\Parameters\\FirewallPolicy\\FirewallRules"

/** Names the ports, by which the rule is recognised: Windows may write the rule's own ones in another order. */
static wchar_t *description_of(const wchar_t *ports) {
  return format(L"Lets the other workstations of the practice in: %ls", ports);
}

/** Whether a rule's program belongs to a version of the application. */
static bool is_own_program(const wchar_t *program, const wchar_t *app) {
  wchar_t path[2048];
  const wchar_t *versions = format(L"%ls\\versions\\", app);
  const DWORD length = ExpandEnvironmentStringsW(program, path, ARRAYSIZE(path));
  return length > 0 && length <= ARRAYSIZE(path) && _wcsnicmp(path, versions, wcslen(versions)) == 0;
}

static bool has(const wchar_t *rule, const wchar_t *field) { return wcsstr(rule, format(L"|%ls|", field)) != NULL; }

/** Windows adds such a rule when somebody answers "no" to its question about the program. */
static bool blocks_us(const wchar_t *rule, const wchar_t *app) {
  const wchar_t *program = wcsstr(rule, L"|App=");
  if (!program || !has(rule, L"Action=Block")) return false;
  program += wcslen(L"|App=");
  return is_own_program(format(L"%.*ls", (int)wcscspn(program, L"|"), program), app);
}

int firewall_status(const Options *options) {
  HKEY key;
  const LSTATUS error = RegOpenKeyExW(HKEY_LOCAL_MACHINE, RULES, 0, KEY_QUERY_VALUE, &key);
  if (error) return fail(L"The firewall's rules can't be read: %ls", message_of(error));
  const wchar_t *own = format(L"Desc=%ls", description_of(options->ports));
  bool is_allowed = false, is_blocked = false;
  for (DWORD index = 0;; index++) {
    static wchar_t name[16384], rule[32768];
    DWORD name_length = ARRAYSIZE(name), size = sizeof rule - sizeof *rule, type;
    const LSTATUS found = RegEnumValueW(key, index, name, &name_length, NULL, &type, (BYTE *)rule, &size);
    if (found == ERROR_NO_MORE_ITEMS) break;
    if (found || type != REG_SZ) continue;
    rule[size / sizeof *rule] = 0;
    if (!has(rule, L"Active=TRUE") || !has(rule, L"Dir=In")) continue;
    if (has(rule, L"Action=Allow") && has(rule, own)) is_allowed = true;
    if (blocks_us(rule, options->app)) is_blocked = true;
  }
  Json *json = json_begin();
  json_flag(json, "allowed", is_allowed);
  json_flag(json, "blocked", is_blocked);
  return json_print(json);
}

static HRESULT add_rule(INetFwRules *rules, const wchar_t *ports) {
  INetFwRule *rule;
  HRESULT result = CoCreateInstance(&CLSID_NetFwRule, NULL, CLSCTX_INPROC_SERVER, &IID_INetFwRule, (void **)&rule);
  if (FAILED(result)) return result;
  const BSTR name = SysAllocString(RULE_NAME);
  // Ports are taken only after their protocol.
  if (FAILED(result = INetFwRule_put_Name(rule, name)) ||
      FAILED(result = INetFwRule_put_Description(rule, SysAllocString(description_of(ports)))) ||
      FAILED(result = INetFwRule_put_Protocol(rule, NET_FW_IP_PROTOCOL_TCP)) ||
      FAILED(result = INetFwRule_put_LocalPorts(rule, SysAllocString(ports))) ||
      FAILED(result = INetFwRule_put_RemoteAddresses(rule, SysAllocString(PRIVATE_ADDRESSES))) ||
      FAILED(result = INetFwRule_put_Direction(rule, NET_FW_RULE_DIR_IN)) ||
      FAILED(result = INetFwRule_put_Profiles(rule, NET_FW_PROFILE2_ALL)) ||
      FAILED(result = INetFwRule_put_Action(rule, NET_FW_ACTION_ALLOW)) ||
      FAILED(result = INetFwRule_put_Enabled(rule, VARIANT_TRUE)))
    return result;
  // An earlier one may have other ports. There is none the first time.
  INetFwRules_Remove(rules, name);
  return INetFwRules_Add(rules, rule);
}

/** A rule that blocks a program wins over all that allow something. Only its object names one among equal names. */
static HRESULT switch_blocks_off(INetFwRules *rules, const wchar_t *app) {
  IUnknown *list;
  IEnumVARIANT *all;
  HRESULT result = INetFwRules_get__NewEnum(rules, &list);
  if (FAILED(result) || FAILED(result = IUnknown_QueryInterface(list, &IID_IEnumVARIANT, (void **)&all))) return result;
  VARIANT each;
  for (VariantInit(&each); IEnumVARIANT_Next(all, 1, &each, NULL) == S_OK; VariantClear(&each)) {
    INetFwRule *rule;
    NET_FW_ACTION action;
    BSTR program = NULL;
    if (V_VT(&each) != VT_DISPATCH ||
        FAILED(IDispatch_QueryInterface(V_DISPATCH(&each), &IID_INetFwRule, (void **)&rule)))
      continue;
    if (SUCCEEDED(INetFwRule_get_Action(rule, &action)) && action == NET_FW_ACTION_BLOCK &&
        SUCCEEDED(INetFwRule_get_ApplicationName(rule, &program)) && program && is_own_program(program, app))
      result = INetFwRule_put_Enabled(rule, VARIANT_FALSE);
    INetFwRule_Release(rule);
    if (FAILED(result)) return result;
  }
  return S_OK;
}

DWORD allow_workstations(const Options *options) {
  INetFwPolicy2 *policy;
  INetFwRules *rules;
  CoInitializeEx(NULL, COINIT_APARTMENTTHREADED);
  HRESULT result =
      CoCreateInstance(&CLSID_NetFwPolicy2, NULL, CLSCTX_INPROC_SERVER, &IID_INetFwPolicy2, (void **)&policy);
  if (FAILED(result) || FAILED(result = INetFwPolicy2_get_Rules(policy, &rules)) ||
      FAILED(result = add_rule(rules, options->ports)) || FAILED(result = switch_blocks_off(rules, options->app)))
    return (DWORD)result;
  return NO_ERROR;
}
