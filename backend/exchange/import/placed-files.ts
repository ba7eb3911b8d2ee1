import { join } from 'node:path';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { Refusal } from '../../core/refusal.ts';
import { adoptBytes } from '../../files/files.ts';
import { fileEntry } from '../manifest.ts';
import type { FileToCopy } from './importer.ts';

const AT_ONCE = 8;

/** The documents whose bytes an import has put into their places, ahead of their rows. */
export class PlacedFiles {
  readonly all: FileToCopy[] = [];
  failed = 0;

  constructor(
    readonly doctor: DoctorCode,
    readonly folder: string,
  ) {}

  get placed(): number {
    return this.all.length - this.failed;
  }

  /** One that can't be copied doesn't stop the others, unless the disk is full or away. */
  async place(files: readonly FileToCopy[], progress?: (part: number) => void): Promise<void> {
    const known = new Set(this.all.map(({ uuid }) => uuid));
    const missing = files.filter(({ uuid }) => !known.has(uuid));
    const queue = missing.values();
    let done = 0;
    const placeEach = async () => {
      for (const file of queue) {
        this.all.push(file);
        await adoptBytes(this.doctor, file, join(this.folder, fileEntry(file.uuid, file.type))).catch(
          (error) => {
            if (error instanceof Refusal || ['ENOSPC', 'EDQUOT'].includes(error.code)) throw error;
            console.error('data-exchange: document not copied', error);
            this.failed++;
          },
        );
        progress?.(++done / missing.length);
      }
    };
    await Promise.all(Array.from({ length: AT_ONCE }, placeEach));
  }
}
