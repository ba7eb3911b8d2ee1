/*
 * Reads and extends the INI file in which dental programs announce themselves to each other. Its
 * lists PVS and BVS hold numbered NAME entries, each value naming a further section with the
 * details. Detection turns the BVS list into image programs, while the functions that register
 * take the text and return a changed one, leaving the writing to the caller.
 */
import { join } from 'node:path';
import { type Ini, iniLines, iniValue, parseIni, setIniValue } from '#shared/ini.ts';
import { isThere } from '../../core/files/disk-answers.ts';
import { readIniFile } from './ini-file.ts';

/** Where the dental programs of a computer register for the VDDS-media interface. */
export const standardVddsIni = (): string => join(process.env.SystemRoot ?? 'C:\\Windows', 'VDDS_MMI.INI');

export interface VddsImageProgram {
  section: string;
  /** The module that takes a patient. */
  patdatimport: string;
  matchedPrograms: ('dbswin' | 'vistasoft')[];
}

/**
 * Matches NAME1 or name12, but not a plain NAME.
 */
const namesIn = (ini: Ini, section: string) =>
  iniLines(ini, section).filter(({ name }) => /^name\d+$/i.test(name));

export const listImagePrograms = (ini: Ini): VddsImageProgram[] =>
  namesIn(ini, 'BVS').map(({ value: section }) => {
    const patdatimport = iniValue(ini, section, 'PATDATIMPORT') ?? '';
    // A program is recognised by its name anywhere in the section, the display name or the module
    // path, so DBSWIN_1 matches dbswin.
    const about = [section, iniValue(ini, section, 'NAME'), patdatimport].join(' ').toLowerCase();
    return {
      section,
      patdatimport,
      matchedPrograms: (['dbswin', 'vistasoft'] as const).filter((program) => about.includes(program)),
    };
  });

export async function detectVddsPrograms(given: string) {
  const iniPath = given.trim() || standardVddsIni();
  if (!(await isThere(iniPath))) return { iniPath, iniExists: false, bvs: [] };
  try {
    const bvs = listImagePrograms(readIniFile(iniPath).ini).map(async (program) => ({
      ...program,
      importExeExists: await isThere(program.patdatimport),
    }));
    return { iniPath, iniExists: true, bvs: await Promise.all(bvs) };
  } catch (error) {
    return { iniPath, iniExists: true, bvs: [], error: (error as Error).message };
  }
}

/** Adds this program to one of the two lists of VDDS_MMI.INI, unless it is there. */
export function addToVddsList(text: string, list: 'PVS' | 'BVS', program: string): string {
  const names = namesIn(parseIni(text), list);
  if (names.some(({ value }) => value.toLowerCase() === program.toLowerCase())) return text;
  // With NAME1 and NAME3 the next is NAME4, and an empty list starts at NAME1.
  const highest = Math.max(0, ...names.map(({ name }) => Number(name.slice('name'.length))));
  return setIniValue(text, list, `NAME${highest + 1}`, program);
}

/** Registers this program as one that hands patients over. */
export function registerAsPvs(text: string): string {
  const listed = addToVddsList(text, 'PVS', 'VENDALISS');
  if (parseIni(listed).has('vendaliss')) return listed;
  // A new key is placed directly under the section header, so these end up in reverse: STAGES,
  // VERSION, NAME.
  const values = { NAME: 'Vendaliss', VERSION: '1.4', STAGES: '1' };
  return Object.entries(values).reduce(
    (changed, [name, value]) => setIniValue(changed, 'VENDALISS', name, value),
    listed,
  );
}
