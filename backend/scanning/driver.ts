import { existsSync } from 'node:fs';
import type { ScanSettings } from '#shared/files/scanner.ts';
import { type Outcome, recordsOf } from '../core/processes/programs.ts';

export interface ScannerDriver {
  list(): Promise<{ deviceId: string; name: string }[]>;
  capabilities(deviceId: string): Promise<{ feeder: boolean; flatbed: boolean; duplex: boolean }>;
  /** Writes JPEG files into `folder`. Refuses with a scanner error code if no page was taken. */
  scan(request: ScanSettings & { deviceId?: string }, folder: string): Promise<Scan>;
}

export interface Scan {
  paths: string[];
  /** False if a fault or the page limit ended the run, so that sheets may be missing. */
  isComplete: boolean;
}

export function capabilitiesOf(outcome: Outcome) {
  const [{ feeder, flatbed, duplex } = {}] = recordsOf(outcome);
  return { feeder: feeder === true, flatbed: flatbed === true, duplex: duplex === true };
}

export const linesOf = ({ stdout }: Outcome): string[] => stdout.split('\n').map((line) => line.trim());
export const pagesOf = (outcome: Outcome): string[] => linesOf(outcome).filter((line) => existsSync(line));
export const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');
