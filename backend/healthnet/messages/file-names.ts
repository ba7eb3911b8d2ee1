import type { HealthNetFile } from '#shared/healthnet/records.ts';

export interface HealthNetFileName {
  billerCode: string;
  year: string;
  /** The number of the file among those of its year. */
  envoi: string;
  cadre: string;
  type: HealthNetFile['kind'];
  layout: string;
  sendDate: string | null;
  reference: string;
  extension: string;
}

const form =
  /^F(\d{8})(\d{4})(\d{2})_([A-Z]{3})_(DEMAUT|RETAUT|FAC|RETFAC)_(\d{2,3})_(?:(\d{4})(\d{2})(\d{2})_)?([\w-]+)\.([A-Z\d]{3})$/i;

/** Reads a name like "F12345678202401_DIE_RETAUT_01_20240115_REF_1-2.xml". Returns null for any other. */
export function parseHealthNetFileName(name: string): HealthNetFileName | null {
  const found = form.exec(name.trim());
  if (!found) return null;
  const [, billerCode, year, envoi, cadre, type, layout, ...rest] = found as unknown as string[];
  const [sendYear, month, day, reference, extension] = rest;
  return {
    billerCode: billerCode!,
    year: year!,
    envoi: envoi!,
    cadre: cadre!.toUpperCase(),
    type: type!.toUpperCase() as HealthNetFileName['type'],
    layout: layout!,
    sendDate: sendYear ? `${sendYear}-${month}-${day}` : null,
    reference: reference!,
    extension: extension!.toUpperCase(),
  };
}

/**
 * Writes such a name, without its ending. The order and the padding of its free parts are our own: replace them from
 * the CNS's description of the exchange.
 */
export function healthNetFileName(
  parts: Omit<HealthNetFileName, 'extension' | 'sendDate'> & { sendDate: string },
): string {
  const { billerCode, year, envoi, cadre, type, layout, sendDate, reference } = parts;
  const number = envoi.padStart(2, '0');
  const date = sendDate.replaceAll('-', '');
  return `F${billerCode}${year}${number}_${cadre}_${type}_${layout.padStart(2, '0')}_${date}_${reference}`;
}
