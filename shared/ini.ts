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

/** Sets one value and leaves every other line of the text as it is. */
export function setIniValue(text: string, section: string, name: string, value: string): string {
  const lineEnd = !text || text.includes('\r\n') ? '\r\n' : '\n';
  const lines = text ? text.split(/\r?\n/) : [];
  const sectionOf = (line: string) => /^\s*\[([^\]]*)\]\s*$/.exec(line)?.[1]?.trim().toLowerCase();
  const entry = `${name}=${value}`;
  const start = lines.findIndex((line) => sectionOf(line) === section.toLowerCase());
  if (start < 0) {
    const gap = lines.at(-1)?.trim() ? [''] : [];
    return [...lines, ...gap, `[${section}]`, entry].join(lineEnd);
  }
  const next = lines.findIndex((line, index) => index > start && sectionOf(line) !== undefined);
  const end = next < 0 ? lines.length : next;
  const nameOf = (line: string) => (line.indexOf('=') > 0 ? line.slice(0, line.indexOf('=')) : '').trim();
  const at = lines.findIndex(
    (line, index) => index > start && index < end && nameOf(line).toLowerCase() === name.toLowerCase(),
  );
  return (at < 0 ? lines.toSpliced(start + 1, 0, entry) : lines.with(at, entry)).join(lineEnd);
}
