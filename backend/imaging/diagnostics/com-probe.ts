/*
 * Creates a COM object from its program id in a PowerShell script and reports its members as text.
 * reportComProbe formats what probeComObject returns. Failures that the script or its call meets
 * come back as an error line in the report, not as an exception.
 */
import { lineLiteral, type Machine, only, textOrNull, textsOf, thisMachine, yesNo } from './probe.ts';

/** Starts a sensor's COM server, and lists what programs can ask of it. */
export async function reportComProbe(wanted: string | undefined, machine = thisMachine()): Promise<string> {
  // A blank argument falls back to the default too.
  const progId = wanted?.trim() || 'XIOSPLUS.XIOSPLUS';
  const { created, members, hasTypeInfo, error } = await probeComObject(progId, machine);
  return [
    `progId      : ${progId}`,
    `created     : ${yesNo(created)}`,
    `has type info: ${hasTypeInfo ? 'YES — interface can be enumerated' : 'no — nothing to call blindly'}`,
    ...(error ? [`error       : ${error}`] : []),
    '',
    `members (${members.length}):`,
    ...members.map((member) => `  ${member}`),
  ].join('\n');
}

/** Windows shows these for every COM object. */
const COMMON_MEMBERS = [
  'CreateObjRef',
  'Equals',
  'GetHashCode',
  'GetLifetimeService',
  'GetType',
  'InitializeLifetimeService',
  'ToString',
];

async function probeComObject(progId: string, { isWindows, ask }: Machine) {
  const nothing = { created: false, members: [], hasTypeInfo: false };
  if (!isWindows) return { ...nothing, error: 'Windows only' };
  // Created is set before the members are read, so an object that starts but can't be listed still
  // counts as created. The finally block releases it in either case.
  const script = `$object = $null
$answer = [ordered]@{ Created = $false; Members = @(); Err = $null }
try {
  $object = New-Object -ComObject ${lineLiteral(progId)}
  $answer.Created = $true
  $answer.Members = @(Get-Member -InputObject $object | ForEach-Object { [string]$_.MemberType + ' ' + $_.Name })
} catch { $answer.Err = $_.Exception.Message } finally {
  if ($null -ne $object) { [void][Runtime.InteropServices.Marshal]::ReleaseComObject($object) }
  $object = $null
  [GC]::Collect()
  [GC]::WaitForPendingFinalizers()
}
$answer | ConvertTo-Json -Compress`;
  try {
    const said = await ask(script, { timeoutMs: 45_000, isSingleThreaded: true });
    // The message is empty because the catch below puts its own in its place.
    const { Created, Members, Err } = only(said, '');
    const members = textsOf(Members);
    // 'Method GetType' loses its first word and is then found among the common names. One member
    // outside that list is enough for true.
    const hasTypeInfo = members.some((member) => !COMMON_MEMBERS.includes(member.replace(/^\S+\s*/, '')));
    return { created: Created === true, members, hasTypeInfo, error: textOrNull(Err) };
  } catch {
    return { ...nothing, error: 'COM probe returned no data' };
  }
}
