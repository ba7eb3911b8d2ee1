import { makeRequest } from '../../data/operations.ts';
import { RequestKey } from '../../data/request-key.ts';
import type { Texts } from './drafts.ts';
import { hasText, type Visit } from './visit.ts';

/**
 * Returns the function that stores a patient's visit. If an answer was lost and the user has written on, the new texts
 * go into the visit that was stored. That holds after a reload too, where the drafts come back.
 */
export function visitWriter(doctor: string | undefined, patientId: number) {
  const key = new RequestKey(`visit ${doctor} ${patientId}`);

  return {
    add(drafts: Texts, cnsOrdonnanceId: number | null, createdAt?: string) {
      const input = { patientId, data: drafts, drafts, cnsOrdonnanceId, createdAt };
      const insert = (key?: string) => makeRequest('insert-consultation-data', input, doctor, key);
      return key.create(input, insert, async (stored) => {
        const id = stored?.lastInsertRowid;
        const addTo = (id: number) => makeRequest('add-drafts-to-consultation-data', { id, drafts }, doctor);
        if (!id || !(await addTo(id)).changes) await insert();
        // The other attempt may have been for another day.
        else if (createdAt)
          await makeRequest('update-consultation-data', { id, createdAt, base: null }, doctor);
      });
    },
    /** Once the fields are empty, what is typed next is another visit. */
    watch: (visit: Visit) => visit.subscribe(() => hasText(visit.state.texts) || key.drop()),
  };
}
