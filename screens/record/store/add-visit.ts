import { parseConsultationData } from '#shared/records/consultations.ts';
import { mergeDraft } from '#shared/records/merge-draft.ts';
import { type InputOf, makeRequest } from '../../data/operations.ts';
import { RequestKey } from '../../data/request-key.ts';
import { hasText, type Visit } from './visit.ts';

/**
 * Returns the function that stores a patient's visit. If an answer was lost and the user has written on, the new texts
 * go into the visit that was stored. That holds after a reload too, where the drafts come back.
 */
export function visitWriter(doctor: string | undefined, patientId: number) {
  const key = new RequestKey(`visit ${doctor} ${patientId}`);

  async function addTo(id: number | undefined, input: InputOf<'insert-consultation-data'>) {
    const visits = await makeRequest('get-consultation-data-by-patient-id', { patientId }, doctor);
    const stored = visits.find((visit) => visit.id === id);
    if (!stored) return makeRequest('insert-consultation-data', input, doctor);
    const data = parseConsultationData(stored.data);
    // The drafts went into the visit, so the fields may hold only what was typed since.
    const written = Object.entries(input.data ?? {})
      .filter(([, text]) => text)
      .map(([typeId, text]) => [typeId, mergeDraft('', data[typeId] ?? '', String(text))]);
    const changed = { ...data, ...Object.fromEntries(written) };
    const { drafts } = input;
    await makeRequest(
      'update-consultation-data',
      { id: stored.id, data: changed, base: { data }, drafts },
      doctor,
    );
  }

  return {
    add: (input: InputOf<'insert-consultation-data'>) =>
      key.create(
        input,
        (key) => makeRequest('insert-consultation-data', input, doctor, key),
        (stored) => addTo(stored?.lastInsertRowid, input),
      ),
    /** Once the fields are empty, what is typed next is another visit. */
    watch: (visit: Visit) => visit.subscribe(() => hasText(visit.state.texts) || key.drop()),
  };
}
