import { Observable, useSlice } from '../../data/observable.ts';
import { useOpenPatient } from '../../patients/current-patient.ts';

interface Visit {
  patientId: number;
  consultationId: number;
}

/** The visit to which a history scrolls as soon as it shows. */
class WantedVisit extends Observable<{ visit: Visit | null }> {
  constructor() {
    super({ visit: null });
  }
  want(visit: Visit | null): void {
    this.update({ visit });
  }
}
export const wantedVisit = new WantedVisit();
export const useWantedVisit = (): Visit | null => useSlice(wantedVisit, ({ visit }) => visit);

/** Returns a function that opens a patient's record at one of his visits, or without one at the newest entry. */
export function useOpenVisit(): (patientId: number, consultationId?: number | null) => Promise<void> {
  const openPatient = useOpenPatient();
  return (patientId, consultationId) => {
    wantedVisit.want(consultationId ? { patientId, consultationId } : null);
    return openPatient(patientId);
  };
}
