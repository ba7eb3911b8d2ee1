/*
 * Runs the handover to and from the imaging programs against real files in a test folder, with
 * small scripts standing for the dental programs. The outgoing tests start such a script through
 * the real operation and then look at the transfer file, the mailbox and the INI files. The
 * incoming tests write a transfer file, let it be answered and take the kept request. Openings are
 * remembered for the whole module, so tests that open the same patient in the same program must
 * wait between them.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { Desktop } from '#desktop/desktop.ts';
import type { ImagingProgram } from '#shared/imaging/programs.ts';
import { setIniValue } from '#shared/ini.ts';
import { testPractice } from '../../app/testing.ts';
import { setUserDataFolder } from '../../core/data/installation.ts';
import { writeJson } from '../../core/files/files.ts';
import { setDesktop } from '../../core/processes/desktop.ts';
import { register, unregister } from './dswin-button.ts';
import { partsOf } from './ini-file.ts';
import { answerTransferFile } from './patient-request.ts';
import { searchRequest } from './sidexis.ts';
import { removeOldTransferFiles } from './vdds.ts';
import { registerAsPvs } from './vdds-registry.ts';

/**
 * The id has thirteen digits, one more than PATID carries, and the names mix letters that
 * windows-1252 and code page 850 do and do not have.
 */
const patient = {
  id: 1234567890123,
  surname: 'Šimić-Müller',
  name: 'Élise',
  birthDate: '1985-03-15',
  sex: 'female',
};

/** A computer with a dental program, whose import module is this script. */
function dentist(module: string) {
  // The script is executable and starts with the path of the running Node, so it can be spawned
  // like a program. The section DBSWIN_1 contains the name dbswin, by which the program is
  // recognised. Failures sent to the windows later are collected in `late`.
  const practice = testPractice();
  const { folder } = practice;
  const late: unknown[] = [];
  setDesktop({ send: (_: string, __: string, result: unknown) => late.push(result) } as unknown as Desktop);
  const path = (name: string) => join(folder, name);
  writeFileSync(path('import.cjs'), `#!${process.execPath}\n${module}`, { mode: 0o755 });
  writeFileSync(
    path('VDDS.INI'),
    `; Prüfung\r\n[BVS]\r\nNAME1=DBSWIN_1\r\n[DBSWIN_1]\r\nPATDATIMPORT=${path('import.cjs')}\r\n`,
    'latin1',
  );
  writeJson(path('imagingLink.json'), { imagingLink: { vddsIniPath: path('VDDS.INI') } });
  setUserDataFolder(folder);
  const open = (program: ImagingProgram, given: object = patient) =>
    practice.ask('open-in-imaging-program', {
      program,
      patient: given as typeof patient & { sex: 'female' },
    });
  return { ...practice, path, late, open };
}

/** Each program opens a patient at most every two seconds. */
const pause = () => new Promise((resolve) => setTimeout(resolve, 2100));
/**
 * The temporary folder is shared by the tests, so a file left by one of them would show up in the
 * next.
 */
const transferFiles = () => readdirSync(tmpdir()).filter((name) => name.startsWith('vendaliss_vdds_'));

test.each([
  ['takes the patient', `set('READY=1')`, undefined],
  ['refuses him', `set('READY=1\\r\\nERRORLEVEL=3\\r\\nERRORTEXT=Unbekannt')`, 'Unbekannt'],
  ['fails', 'process.exit(2)', 'exit code 2'],
])('the import module %s', async (_, work, detail) => {
  // The script first copies the transfer file as it arrived, because its answer overwrites it.
  const { open, path, late } = dentist(`const fs = require('node:fs');
    const file = process.argv[2];
    fs.copyFileSync(file, ${JSON.stringify(join(tmpdir(), 'seen.ini'))});
    const set = (answer) => fs.writeFileSync(file, '[PATIENT]\\r\\n' + answer);
    ${work}`);
  // The three cases open the same patient in DBSWIN. Without the pause the second would count as a
  // double click and start nothing.
  await pause();
  // Even a module that refuses or fails gives ok here, since the answer is sent as soon as the
  // process has started.
  expect(await open('dbswin')).toEqual({ ok: true });
  // The file disappears when the watching ends, so an empty list means that the module's answer
  // has been read.
  await expect.poll(transferFiles).toEqual([]);
  expect(late).toEqual(detail ? [{ program: 'dbswin', ok: false, errorCode: 'import-failed', detail }] : []);
  // The id 1234567890123 is cut to 123456789012, and ć becomes c because windows-1252 lacks it,
  // while Š and ü stay.
  expect(new TextDecoder('windows-1252').decode(readFileSync(join(tmpdir(), 'seen.ini')))).toBe(
    `[PATIENT]\r\nPVS=VENDALISS\r\nBVS=DBSWIN_1\r\nPATID=123456789012\r\nLASTNAME=Šimic-Müller\r\nFIRSTNAME=Élise\r\nBIRTHDAY=19850315\r\nSEX=W\r\nREADY=0\r\nERRORLEVEL=0\r\n`,
  );
  // It has registered itself, and kept the other program's bytes.
  const ini = readFileSync(path('VDDS.INI'), 'latin1');
  expect(ini).toContain('; Prüfung\r\n');
  expect(ini).toContain('[PVS]\r\nNAME1=VENDALISS');
  // The backup holds the text from before the registration.
  expect(readFileSync(path('VDDS.INI.vendaliss.bak'), 'latin1')).not.toContain('VENDALISS');
});

test('a module that stays silent leaves nothing behind after the next start', async () => {
  // The module lives for three seconds without answering, so its file is still there when the
  // cleanup runs.
  const { open } = dentist('setTimeout(() => {}, 3000)');
  await pause();
  expect(await open('dbswin')).toEqual({ ok: true });
  expect(transferFiles()).toHaveLength(1);
  removeOldTransferFiles();
  expect(transferFiles()).toEqual([]);
  // VDDS.INI lists no section that mentions vistasoft, so the label of the program is given as
  // detail.
  expect(await open('vistasoft')).toMatchObject({ errorCode: 'bvs-not-found', detail: 'VistaSoft' });
});

test('asks Sidexis through its mailbox, and starts it', async () => {
  const { open, path, ask } = dentist('');
  mkdirSync(path('sidexis'));
  writeFileSync(path('siomin.sdx'), '');
  writeFileSync(path('sidexis/sifiledb.ini'), `[FromStation0]\nFile=${path('siomin.sdx')}\n`);
  writeFileSync(path('sidexis/sidexis.exe'), 'no program');
  // With no path set and no program in the standard places there is neither an executable nor a
  // mailbox to use.
  expect(await open('sidexis')).toMatchObject({ errorCode: 'not-configured' });
  await ask('set-imaging-program', { program: 'sidexis', exePath: path('sidexis/sidexis.exe') });
  await pause();
  // The executable is plain text and cannot start. The mailbox and sifiledb.ini are written before
  // that, which the next checks rely on.
  expect(await open('sidexis')).toMatchObject({ ok: false, errorCode: 'sidexis-start-failed' });
  const request = readFileSync(path('siomin.sdx'));
  // The length in the first two bytes counts these two bytes as well.
  expect(request.readUInt16LE()).toBe(request.length);
  // In code page 850 ü is byte 81 and É is byte 90. Š and ć are missing there and lose their
  // accents.
  expect(request.toString('latin1', 2)).toMatch(/^A\0Simic-M\x81ller\0\x90lise\0/);
  expect(readFileSync(path('sidexis/sifiledb.ini'), 'latin1')).toContain(
    '[OfficeManagement]\nOffManConnected=1',
  );
  // Months count from zero, so 11 is December, and the time is 09:08:07.
  vi.useFakeTimers({ now: new Date(2026, 11, 24, 9, 8, 7) });
  const fields = searchRequest({ ...patient, sex: 'female', surname: 'A', name: 'B' })
    .toString('latin1', 2)
    .split('\0');
  vi.useRealTimers();
  // Eleven fields end with a zero byte, so the split leaves the closing line break as a twelfth
  // part.
  expect(fields).toMatchObject([
    'A',
    'A',
    'B',
    '15.03.1985',
    '',
    expect.any(String),
    '24.12.2026',
    '09.08.07',
    'Vendaliss',
    'Sidexis',
    '0',
    '\r\n',
  ]);
});

test('changes as little of an INI file as it can', () => {
  // A new text gets CRLF, while an existing one keeps its own line ends. Names match in either
  // case, a key of the same name in another section is left alone, and a new key goes directly
  // under its section header.
  expect(setIniValue('', 'A', 'x', '1')).toBe('[A]\r\nx=1');
  expect(setIniValue('[B]\ny=2', 'A', 'x', '1')).toBe('[B]\ny=2\n\n[A]\nx=1');
  expect(setIniValue('[a]\ny=2\nX = 0\n[B]\nx=3\n', 'A', 'x', '1')).toBe('[a]\ny=2\nx=1\n[B]\nx=3\n');
  expect(setIniValue('[A]\ny=2\n[B]\nx=3\n', 'A', 'x', '1')).toBe('[A]\nx=1\ny=2\n[B]\nx=3\n');
  const listed = registerAsPvs('[PVS]\r\nNAME1=A\r\nNAME3=B\r\n');
  // The number follows the highest one, 3, and the gap at NAME2 is not filled.
  expect(listed).toContain('NAME4=VENDALISS');
  expect(listed).toContain('[VENDALISS]\r\nSTAGES=1\r\nVERSION=1.4\r\nNAME=Vendaliss');
  // Registering twice must give the identical text, because that is how the caller sees that
  // nothing needs writing.
  expect(registerAsPvs(listed)).toBe(listed);
  expect([partsOf('C:\\Windows\\VDDS_MMI.INI'), partsOf('\\\\server\\share\\x.ini')]).toEqual([
    ['C', 'Windows', 'VDDS_MMI.INI.vendaliss.bak'],
    ['UNC', 'server', 'share', 'x.ini.vendaliss.bak'],
  ]);
});

test('answers DS-Win, and keeps its patient for one window', async () => {
  const { folder, ask } = testPractice();
  const file = join(folder, 'transfer.ini');
  const hand = (lines: string) => {
    writeFileSync(file, `[PATIENT]\r\nPVS=DSWIN\r\n${lines}READY=0\r\n`, 'latin1');
    const answer = answerTransferFile(file);
    return { ...answer, text: readFileSync(file, 'latin1') };
  };
  const person = 'LASTNAME=Müller\r\nFIRSTNAME=Élise\r\nBIRTHDAY=19850315\r\nSEX=W\r\n';
  const { text, ...answered } = hand(`${person}KASSE=1985 03 15 1234 5\r\n`);
  expect(answered).toEqual({ exitCode: 0, isInfoOnly: false });
  expect(text).toContain('READY=1');
  expect(text).toContain('ERRORLEVEL=0');
  expect(text).toContain('LASTNAME=Müller');
  expect(await ask('take-patient-request')).toMatchObject({
    lastName: 'Müller',
    firstName: 'Élise',
    birthDate: '1985-03-15',
    sex: 'female',
  });
  // The first call has removed the stored request, so a second window gets nothing.
  expect(await ask('take-patient-request')).toBeNull();

  // A patient with neither a last name nor a matricule counts as empty, even with a PATID.
  expect(hand('PATID=7\r\n')).toMatchObject({
    exitCode: 1,
    text: expect.stringContaining('keine Patientendaten'),
  });
  // A mere question is answered with success but leaves no request for the windows.
  expect(hand(`${person}INFO=1\r\n`)).toMatchObject({ exitCode: 0, isInfoOnly: true });
  expect(await ask('take-patient-request')).toBeNull();
  // 70,000 bytes exceed the limit of 65,536, so the file is refused unread.
  writeFileSync(file, 'x'.repeat(70_000));
  expect(answerTransferFile(file)).toEqual({ exitCode: 1, isInfoOnly: true });
});

test('registers its button in VDDS_MMI.INI, and takes it out again', () => {
  const before = '[BVS]\r\nNAME1=A\r\nNAME2=B\r\n[A]\r\nNAME=x\r\n';
  const registered = register(before, 'C:\\a.cmd');
  expect(registered).toContain('NAME3=VENDALISS_BVS');
  expect(registered).toContain(
    '[VENDALISS_BVS]\r\nNAME=Vendaliss\r\nVERSION=1.4\r\nSTAGES=1\r\nPATDATIMPORT=C:\\a.cmd',
  );
  expect(register(registered, 'C:\\a.cmd')).toBe(registered);
  // A new path replaces the old one in place and adds no second entry to the list.
  expect(register(registered, 'D:\\b.cmd')).toBe(registered.replace('C:\\a.cmd', 'D:\\b.cmd'));
  // The other program's name merely begins with the same text and must survive. White space is
  // evened out, so blank lines do not matter.
  expect(unregister(`${registered}[C]\r\nNAME=VENDALISS_BVS 2\r\n`).trim().replace(/\s+/g, ' ')).toBe(
    `${before}[C]\r\nNAME=VENDALISS_BVS 2`.replace(/\s+/g, ' '),
  );
});
