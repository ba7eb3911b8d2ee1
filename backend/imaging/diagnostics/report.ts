import { groupsOf } from '#shared/group-by.ts';
import { dicom, runtime, system } from './computer.ts';
import { com, driverTrees, findClues, imageStore, odbc } from './deep-dive.ts';
import { devices, presenceOf, software, wia } from './devices.ts';
import { type Machine, type Probe, thisMachine } from './probe.ts';
import { twain, twainEnum } from './twain.ts';
import { configs, paths } from './vendor-files.ts';

/** In the order of the report. */
const firstPass = { system, twain, twainEnum, devices, software, paths, dicom, wia, runtime, configs };
/** These follow what the first pass found. */
const deepDive = { com, imageStore, odbc, driverTrees };

interface Section<Value> {
  value?: Value;
  error?: string;
}
type Sections<Probes> = {
  [Name in keyof Probes]: Probes[Name] extends Probe<infer Value, never> ? Section<Value> : never;
};
type XrayDiagnostics = { generatedAt: string } & Sections<typeof firstPass & typeof deepDive>;

/** Describes how X-ray sensors are attached to this computer, as one text. */
export const reportXrayDiagnostics = async (machine = thisMachine()): Promise<string> =>
  writeReport(await collectXrayDiagnostics(machine), machine);

async function collectXrayDiagnostics(machine: Machine): Promise<XrayDiagnostics> {
  const begin = Date.now();
  console.log('[xray-diag] collecting');
  const first = await runAll(firstPass, machine, undefined);
  const clues = findClues(first.configs.value ?? [], first.paths.value ?? []);
  console.log(
    `[xray-diag] ${clues.comClasses.length} COM classes, store`,
    clues.storeFolders,
    'database',
    clues.dataSource,
  );
  const deep = await runAll(deepDive, machine, clues);
  console.log(`[xray-diag] collected in ${Date.now() - begin} ms`);
  return { generatedAt: new Date().toISOString(), ...first, ...deep };
}

/** A probe that fails doesn't affect the others. */
async function runAll<Clues, Probes extends Record<string, Probe<unknown, Clues>>>(
  probes: Probes,
  machine: Machine,
  clues: Clues,
): Promise<Sections<Probes>> {
  const sections = await Promise.all(
    Object.entries(probes).map(async ([name, probe]): Promise<[string, Section<unknown>]> => {
      try {
        return [name, { value: await probe.run(machine, clues) }];
      } catch (error) {
        return [name, { error: (error as Error).message }];
      }
    }),
  );
  return Object.fromEntries(sections) as Sections<Probes>;
}

function writeReport({ generatedAt, ...sections }: XrayDiagnostics, machine: Machine): string {
  const probes = Object.entries({ ...firstPass, ...deepDive }) as [keyof typeof sections, Probe<unknown>][];
  const failures = probes.flatMap(([name]) =>
    sections[name].error === undefined ? [] : [`  ${name}: ${sections[name].error}`],
  );
  return [
    '===== ZUV X-RAY DIAGNOSTICS =====',
    `generated: ${generatedAt}`,
    ...header('SENSOR VERDICT'),
    ...writeVerdict(sections, machine),
    ...probes.flatMap(([name, { title, write }]) => [...header(title), ...write(sections[name].value)]),
    ...header('PROBE FAILURES'),
    ...(failures.length ? failures : ['  (none)']),
    '',
    '===== END =====',
  ].join('\n');
}

const header = (title: string) => ['', `----- ${title} -----`];

/** Tells which sensor is plugged in. */
function writeVerdict(
  { devices, runtime }: Pick<XrayDiagnostics, 'devices' | 'runtime'>,
  { lists }: Machine,
): string[] {
  const all = devices.value ?? [];
  const known = all.flatMap((device) => {
    const id = device.instanceId.toUpperCase();
    const sensor = lists.sensors.find(({ vendorId }) => id.includes(vendorId.toUpperCase()));
    return sensor ? [{ ...sensor, device }] : [];
  });
  const running = runtime.value?.processes.map(({ name }) => name).join(', ') || '(none detected)';
  const processLine = `  imaging software running: ${running}`;
  if (!known.length)
    return [
      '  No known intraoral sensor found by USB vendor ID.',
      '  Dental-looking devices seen (check manually):',
      ...all
        .filter(({ looksDental }) => looksDental)
        .map((device) => `    ${presenceOf(device)} | ${device.name} | ${device.instanceId}`),
      processLine,
    ];
  const families = groupsOf(known, ({ family }) => family).map((found) => ({
    family: found[0].family,
    capture: found[0].capture,
    devices: found.map(({ device }) => device),
    isConnected: found.some(({ device }) => presenceOf(device) === 'present'),
  }));
  const connected = families.filter(({ isConnected }) => isConnected).map(({ family }) => family);
  return [
    ...families.flatMap(({ family, capture, devices, isConnected }) => [
      isConnected ? `  >> CONNECTED NOW : ${family}` : `     not connected : ${family}`,
      `       capture: ${capture}`,
      ...devices.map(({ status, name }) => `       ${status} — ${name}`),
    ]),
    connected.length > 1
      ? `  => Several sensors connected at once: ${connected.join(', ')}`
      : connected.length
        ? `  => The sensor in use is: ${connected[0]}`
        : '  => No sensor is plugged in right now — re-run with the sensor connected.',
    processLine,
  ];
}
