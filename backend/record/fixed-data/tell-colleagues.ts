import { announce, type Changes, onChange } from '../../core/events.ts';
import { getDatabase, heldColleagues } from '../../db/doctor-databases.ts';
import { identityOf, patientIdsOf } from '../patient-store.ts';

/**
 * The colleagues' records show this patient's texts too, or that there are more. A workstation that knows one of them alone
 * hears only of his changes.
 */
onChange(({ kind, doctor, scope }) => {
  const { patientId, isColleagues } = (scope ?? {}) as Partial<Changes['fixedData']>;
  const db = kind === 'fixedData' && doctor && patientId && !isColleagues && getDatabase(doctor);
  if (!db) return;
  try {
    const identity = identityOf(db, patientId);
    for (const colleague of identity ? heldColleagues(doctor) : []) {
      // Nobody has a page of a database that isn't open.
      const theirs = getDatabase(colleague);
      for (const id of theirs ? patientIdsOf(theirs, identity!) : [])
        announce('fixedData', colleague, { patientId: id, isColleagues: true });
    }
  } catch (error) {
    // The write itself is done.
    console.error('[record] a change could not be told to the colleagues:', error);
  }
});
