/** An INI text by section, in lower case. A name may repeat, so each section keeps its lines in order. */
export type Ini = ReadonlyMap<string, readonly IniLine[]>;
export interface IniLine {
  /** Empty for a line without "=". */
  name: string;
  value: string;
}

export function parseIni(text: string): Ini {
  const sections = new Map<string, IniLine[]>();
  let lines: IniLine[] = [];
  for (const line of text.split(/\r?\n|\r|\0/)) {
    const [, section] = /^\s*\[([^\]]*)\]/.exec(line) ?? [];
    if (section !== undefined) {
      const key = section.trim().toLowerCase();
      lines = sections.get(key) ?? [];
      sections.set(key, lines);
    } else if (line.trim() && !/^\s*[;#]/.test(line)) {
      const at = line.indexOf('=');
      lines.push({ name: line.slice(0, Math.max(at, 0)).trim(), value: line.slice(at + 1).trim() });
    }
  }
  return sections;
}

export const iniLines = (ini: Ini, section: string): readonly IniLine[] =>
  ini.get(section.toLowerCase()) ?? [];

/** The first value of this name, compared without case. */
export const iniValue = (ini: Ini, section: string, name: string): string | undefined =>
  iniLines(ini, section).find((line) => line.name.toLowerCase() === name.toLowerCase())?.value;
