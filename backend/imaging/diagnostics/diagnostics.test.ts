import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { testPractice } from '../../app/testing.ts';
import { reportComProbe } from './com-probe.ts';
import { findClues } from './deep-dive.ts';
import type { Machine, Row } from './probe.ts';
import { reportXrayDiagnostics } from './report.ts';
import { peMachineOf, twainEnum } from './twain.ts';
import { maskSecrets } from './vendor-files.ts';

const CLSID = '{01234567-89AB-CDEF-0123-456789ABCDEF}';
const xios = { Name: 'XIOS', Class: 'USB', Status: 'OK', Id: 'USB\\VID_0001&PID_2\\7', Maker: null };
const second = { Name: 'Capteur Élan', Class: 'Image', Status: 'OK', Id: 'usb\\vid_0002&pid_1\\1' };

/** A workstation that answers a script by the first of these words that it contains. */
function workstation(answers: Record<string, Row[] | Error>, lists: Partial<Machine['lists']> = {}) {
  const scripts: string[] = [];
  const machine: Machine = {
    isWindows: true,
    lists: {
      keywords: ['xios', 'sidexis'],
      sensors: [
        { vendorId: 'VID_0001', family: 'XIOS family', capture: 'TWAIN' },
        { vendorId: 'VID_0002', family: 'Élan', capture: 'its own program' },
      ],
      ...{ twainFolders: [], folders: [], iniFiles: [], iniFolders: [], ...lists },
    },
    async ask(script) {
      scripts.push(script);
      const word = Object.keys(answers).find((word) => script.includes(word));
      const answer = word ? answers[word]! : [];
      if (answer instanceof Error) throw answer;
      return answer;
    },
  };
  return { machine, scripts };
}

test('the report follows the traces in the settings of the dental programs, and shows no password or name', async () => {
  const { folder } = testPractice();
  const [settings, driver] = [join(folder, 'vendor'), join(folder, 'Sirona')];
  mkdirSync(settings);
  mkdirSync(driver);
  const ini = [
    ...['[HARDWARE]', `CLSID_XIOS = ${CLSID}`, "Datafile=P:\\Röntgen d'Or\\data.mdb"],
    ...['ODBCSrc = PDATA', 'Connect=DSN=PDATA;UID=sa;PWD=hunter2', ''],
  ];
  writeFileSync(join(settings, 'SIDEXIS.INI'), ini.join('\r\n'), 'latin1');
  const { machine, scripts } = workstation(
    {
      'Get-PnpDevice': [xios, { ...second, Status: 'Unknown' }],
      Win32_Service: [
        {
          Services: [{ Name: 'SidexisSvc', DisplayName: 'Server', State: 'Running' }, { Name: 'Spooler' }],
          Processes: { Name: 'Sidexis.exe', ExecutablePath: null },
        },
      ],
      'Classes\\CLSID': [{ Clsid: CLSID, Registered: true, ProgId: 'XIOSPLUS.XIOSPLUS' }],
      'P:\\Röntgen': [
        { Exists: true, Files: [{ Name: 'Müller42.tif', Size: 7, Modified: '2026-01-02T03:04:05Z' }] },
      ],
      OdbcConnection: [{ Sources: [], Instances: ['PDATA_SQLEXPRESS'], Problem: 'Login failed' }],
      Substring: [
        {
          Files: [
            { Name: 'a.txt', Size: 1 },
            { Name: 'x\\xios.tlb', Size: 2 },
          ],
        },
      ],
      Uninstall: new Error('timed out after 30000 ms'),
    },
    {
      folders: [{ path: driver, note: 'drivers', listsNames: false }],
      iniFolders: [join(settings, 'SIDEXIS.INI'), settings],
    },
  );
  const report = await reportXrayDiagnostics(machine);
  for (const lines of [
    '  >> CONNECTED NOW : XIOS family\n       capture: TWAIN\n       OK — XIOS\n     not connected : Élan',
    '  => The sensor in use is: XIOS family\n  imaging software running: Sidexis.exe',
    '  total devices: 2; dental-matched: 1; in problem state: 0',
    '  services on machine: 2; dental-matched: 1\n  [Running/?] SidexisSvc — Server',
    '      ERROR: ENOTDIR',
    '      | Connect=DSN=PDATA;UID=sa;PWD=***',
    `  [+] XIOS  ${CLSID}\n      ProgID    : XIOSPLUS.XIOSPLUS`,
    '      2026-01-02T03:04:05Z          7  AAAAAA00.AAA',
    '  connection tried: DSN=PDATA;Trusted_Connection=Yes;',
    '  connection ERROR: Login failed',
    '      *         2  x\\xios.tlb\n                1  a.txt',
    '----- PROBE FAILURES -----\n  software: timed out after 30000 ms\n\n===== END =====',
  ])
    expect(report).toContain(lines);
  expect(scripts.join('\n')).toContain("'P:\\Röntgen d''Or'");
});

test.each([
  [[], '  No known intraoral sensor found by USB vendor ID.'],
  [[xios, second], '  => Several sensors connected at once: XIOS family, Élan'],
  [[{ ...xios, Status: 'Unknown' }], '  => No sensor is plugged in right now'],
  [[{ ...xios, Status: 'Error' }], '  => The sensor in use is: XIOS family'],
])('the verdict on the devices %j', async (devices, verdict) => {
  testPractice();
  expect(await reportXrayDiagnostics(workstation({ 'Get-PnpDevice': devices }).machine)).toContain(verdict);
});

test.each([
  [{ ok: true, raw: 'NO_SOURCES' }, 'no sources; DSM said: NO_SOURCES'],
  [
    { ok: true, raw: 'OPENDSM_FAILED rc=1 cc=3 hwnd=7' },
    'no sources; DSM said: OPENDSM_FAILED rc=1 cc=3 hwnd=7',
  ],
  [{ ok: false, err: 'no such library' }, 'ERROR: no such library'],
  [
    { ok: true, raw: 'Sensor 1\tMaker\t\t2.1\t3\nOther' },
    'ProductName="Sensor 1" | manufacturer="Maker" | family="" | version=2.1 | groups=3',
  ],
])('a TWAIN manager that answers %j', async (answer, line) => {
  const all = await twainEnum.run(workstation({ TwainProbe: [answer] }).machine);
  expect(twainEnum.write(all)[2]).toBe(`     ${line}`);
});

test.each([
  ['Password = a;b=c', 'Password =***'],
  ['; old PWD:x', '; old PWD:***'],
  ['Compat=1', 'Compat=1'],
  ['Server=ftp://lab:se:cret@host/x', 'Server=ftp://lab:***@host/x'],
  ['[Passwords]\r\nadmin=x\r\n[Other]\r\nadmin=x', '[Passwords]\r\nadmin=***\r\n[Other]\r\nadmin=x'],
])('the settings %j are shown as %j', (text, shown) => expect(maskSecrets(text)).toBe(shown));

test('image folders and the database are read from settings', () => {
  const content =
    'Path = D:\\\r\n File=D:\\x\\a.mdb\r\nfile=E:\\no\r\nInifile=D:\\x\\\r\nPath=\\\\server\\x\r\n';
  const clues = findClues([{ path: '', exists: true, content, error: null }], []);
  expect(clues).toMatchObject({ storeFolders: ['D:\\x'], dataSource: 'PDATA_SQLEXPRESS', comClasses: [] });
});

test('a driver’s file tells its processor', async () => {
  const { folder } = testPractice();
  const program = Buffer.alloc(80);
  program.write('MZ');
  program.writeUInt32LE(70, 60);
  program.write('PE', 70);
  program.writeUInt16LE(0x8664, 74);
  const machineOf = (name: string, bytes: Buffer) => {
    writeFileSync(join(folder, name), bytes);
    return peMachineOf(join(folder, name));
  };
  expect(await machineOf('whole.ds', program)).toBe('x64');
  expect(await machineOf('cut.ds', program.subarray(0, 63))).toBe('unknown');
  expect(await peMachineOf(join(folder, 'gone.ds'))).toBeNull();
});

test('a sensor’s COM server is asked for its functions', async () => {
  const ask = (answer: Row) => reportComProbe('  ', workstation({ 'XIOSPLUS.XIOSPLUS': [answer] }).machine);
  const members = ['Method ToString', 'Method Expose'];
  expect(await ask({ Created: true, Members: members })).toBe(
    'progId      : XIOSPLUS.XIOSPLUS\ncreated     : YES\nhas type info: YES — interface can be enumerated\n\nmembers (2):\n  Method ToString\n  Method Expose',
  );
  expect(await ask({ Created: false, Members: [], Err: 'not registered' })).toContain(
    'no — nothing to call blindly\nerror       : not registered\n',
  );
});

test('the diagnostics run on any system, with the lists that come along', async () => {
  const { ask } = testPractice();
  expect(await ask('get-xray-diagnostics')).toMatchObject({
    text: expect.stringContaining('AE title / port      : VUZO / 11112'),
  });
});
