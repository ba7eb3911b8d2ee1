import { unzipSync } from 'fflate';
import type { ListProblem } from '#shared/reference/entries.ts';
import { decodeLatin, fileProblem, numberedLines, type Parsed } from './parsed.ts';

const MEMBER = 'TR.DICACOLO.RUCP';
const LARGEST_MEMBER = 50_000_000;

/**
 * Reads the national register of localities and streets, as the ZIP file of the cadastre or as its member alone.
 * Each row has district, canton, commune, locality and street at 40 characters each, then the postal code.
 */
export function parseAddressFile(bytes: Uint8Array): Parsed<string> {
  const isZip = bytes[0] === 0x50 && bytes[1] === 0x4b;
  const register = isZip ? memberOf(bytes) : bytes;
  if (!register) return fileProblem('register');
  const problems: ListProblem[] = [];
  const addresses = new Set<string>();
  for (const { line, row } of numberedLines(decodeLatin(register, 'iso-8859-15'))) {
    // A comma separates the parts of a suggestion.
    const part = (from: number, to: number) =>
      line
        .slice(from, to)
        .replace(/[\s,]+/g, ' ')
        .trim();
    const [locality, street, postalCode] = [part(120, 160), part(160, 200), part(200, 204)];
    // The register lists some streets without a postal code.
    if (!postalCode && street && line.length >= 204) continue;
    if (!/^\d{4}$/.test(postalCode))
      problems.push({ row, column: '201', value: postalCode, rule: 'postalCode' });
    else if (!locality || !street)
      problems.push({ row, column: locality ? '161' : '121', value: '', rule: 'filled' });
    else addresses.add(`${locality}, ${postalCode}, ${street}`);
  }
  return { entries: [...addresses], problems };
}

function memberOf(zip: Uint8Array): Uint8Array | undefined {
  try {
    const members = unzipSync(zip, {
      filter: ({ name, originalSize }) => name.endsWith(MEMBER) && originalSize <= LARGEST_MEMBER,
    });
    return Object.values(members)[0];
  } catch {
    return undefined;
  }
}
