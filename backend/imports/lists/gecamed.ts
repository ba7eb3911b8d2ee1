import { reportAlive } from '../../core/processes/process.ts';
import { gecamedCard } from '../gecamed/source.ts';
import { readPatientFile } from '../gecamed/tables.ts';
import type { PersonList } from './person-list.ts';
import { personsOf } from './record-list.ts';
import { personOfCard } from './values.ts';

/** The patients of an extracted XML export, one file each, without their records. */
export const gecamed: PersonList = {
  async read(files) {
    async function* patients() {
      // A damaged file concerns one patient, who is counted.
      for (const { path } of files) {
        reportAlive();
        yield (await readPatientFile(path).catch(() => null))?.patient[0];
      }
    }
    return personsOf(patients(), (row) => (row ? personOfCard(gecamedCard(row)) : 'unreadable'));
  },
};
