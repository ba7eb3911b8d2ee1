/*
 * Takes over a doctor's agenda from rows that carry the sender's local ids and answers with the
 * ids they got here. The shared map imported remembers each pair under import, doctor, list and
 * local id, which lets a second import change rows rather than add them. A request runs in a fixed
 * order: clear old rows if asked, apply deletions, then take the lists one by one. Later lists
 * refer to earlier ones, so their order matters.
 */
import { json } from '../harness.ts';
import { emptyAppointment, emptyPatient } from './agenda.ts';
import { emptyPerson, emptyReason } from './agenda-setup.ts';
import type { agendaTables, Backend, RegisteredDoctor } from './backend.ts';
import { bodyOf, forSignedDoctors, type Routes, refusal } from './routes.ts';

type Table = keyof ReturnType<typeof agendaTables>;
// biome-ignore lint/suspicious/noExplicitAny: fields as they come on the wire
type Sent = { localId: number } & Record<string, any>;

/** In the order in which the lists refer to each other. */
const lists = [
  'persons',
  'workingHours',
  'exceptions',
  'reasons',
  'noteTypes',
  'tempPatients',
  'appointments',
] as const;

/** Takes over agendas that were kept elsewhere. A row that is sent again is changed, never added twice. */
export function importRoutes(backend: Backend): Routes {
  const { agenda, imported } = backend;
  /** How many patients each person expects a day. */
  const expected: Record<string, number> = {};
  // Numbers the appointments of a person's day in the order they arrive: two for the same person
  // and day get 1 and 2, while a note between them gets 0 and doesn't move the count. The first
  // ten characters of startAt are its date, and the first person listed counts.
  function nextNumber({ appointmentType, personLocalIds, startAt }: Omit<Sent, 'localId'>): number {
    if (appointmentType === 'note') return 0;
    const day = [personLocalIds[0], startAt.slice(0, 10)].join();
    expected[day] = (expected[day] ?? 0) + 1;
    return expected[day];
  }
  function take(importId: string, doctor: RegisteredDoctor, sent: Record<string, Sent[]>) {
    const keyOf = (list: Table, localId: number) => [importId, doctor.id, list, localId].join();
    // Translates a local reference into an id given earlier. A missing reference must be sent as
    // null, since undefined throws like an unknown one. Rows taken before the throw stay in the
    // agenda.
    const idOf = (list: Table, localId: number | null) => {
      if (localId === null) return null;
      const id = imported[keyOf(list, localId)];
      if (!id) throw new Error(`${list} ${localId} is unknown`);
      return id;
    };
    const practiceId = agenda.practices[0]!.id;
    const columns: Record<(typeof lists)[number], (entry: Sent) => object> = {
      persons: ({ fullName, roleId, ...flags }) => ({
        ...emptyPerson,
        practiceId,
        name: fullName,
        role: roleId,
        ...flags,
      }),
      workingHours: ({ personLocalId, ...hours }) => ({ personId: idOf('persons', personLocalId), ...hours }),
      exceptions: ({ personLocalId, ...times }) => ({ personId: idOf('persons', personLocalId), ...times }),
      // A name that starts with a brace is read as JSON with its languages. Any other becomes
      // French: 'Contrôle' turns into { fr: 'Contrôle', fallback: 'fr' }.
      reasons: ({ reasonName, persons, ...fields }) => ({
        ...emptyReason,
        ...fields,
        reasonName: reasonName.startsWith('{') ? JSON.parse(reasonName) : { fr: reasonName, fallback: 'fr' },
        personIds: persons.map((each: { personLocalId: number }) => idOf('persons', each.personLocalId)),
      }),
      noteTypes: (fields) => fields,
      tempPatients: (fields) => ({ ...emptyPatient, ...fields }),
      // Columns are named one by one, so other sent fields are dropped, unlike in the lists above
      // that spread the rest. A parent appointment has to come before the ones that name it,
      // because its id is looked up here.
      appointments: (entry) => ({
        ...emptyAppointment,
        ...{ parent_id: idOf('appointments', entry.parentLocalId), appointment_type: entry.appointmentType },
        ...{ patient_temp_id: idOf('tempPatients', entry.tempPatientLocalId) },
        ...{ appointment_reason_id: idOf('reasons', entry.reasonLocalId), appointment_status: entry.status },
        ...{ start_at: entry.startAt, end_at: entry.endAt, created_at: entry.createdAt },
        ...{ doctor_note: entry.doctorNote, patient_note: entry.patientNote, note_text: entry.noteText },
        ...{ note_type_id: idOf('noteTypes', entry.noteTypeLocalId) },
        person_ids: entry.personLocalIds.map((id: number) => idOf('persons', id)),
      }),
    };
    return Object.fromEntries(
      lists.map((list) => [
        list,
        Object.fromEntries(
          sent[list]!.map(({ localId, ...entry }) => {
            const fields = columns[list](entry as Sent);
            const key = keyOf(list, localId);
            const known = imported[key];
            // An id may be remembered although its row has left the agenda. Then row is undefined
            // and the entry is added under a new id.
            const row = known && agenda[list].find(({ id }) => id === known);
            if (row) Object.assign(row, fields);
            else {
              imported[key] = backend.nextId();
              // Runs for new rows only, so an import that is repeated doesn't push the count
              // further. For other lists the value is false, which spreads to nothing.
              const number = list === 'appointments' && { queue_number: nextNumber(entry) };
              agenda[list].push({ ...fields, ...number, id: imported[key], doctorId: doctor.id });
            }
            return [localId, imported[key]];
          }),
        ),
      ]),
    );
  }

  /** A doctor's first import replaces what was there, such as the person that his activation created. */
  function startAfresh(importId: string, doctor: RegisteredDoctor) {
    // First is meant per importId: a new one clears the doctor's rows again. The comma at the end
    // matters, as 'a,1' would also match the keys of doctor 12.
    if (Object.keys(imported).some((key) => key.startsWith(`${importId},${doctor.id},`))) return;
    // Refills the same arrays instead of replacing them, so whoever holds one sees the change.
    // Rows of other doctors are kept.
    for (const list of lists)
      agenda[list].splice(0, Infinity, ...agenda[list].filter(({ doctorId }) => doctorId !== doctor.id));
  }

  return forSignedDoctors({
    'POST /calendar/import'(request, doctor) {
      const { importId, removeActivationDefaults, deleted = {}, ...sent } = bodyOf(request);
      const target = request.headers['x-target-doctor-secret-pubkey'];
      // Each list must be present, even if empty, because take maps over all of them.
      if (!importId || lists.some((list) => !Array.isArray(sent[list])))
        return refusal(400, 'A field is missing');
      if (target && !backend.doctors.some(({ secretPublicKey }) => secretPublicKey === target))
        return refusal(403, 'Unknown target doctor');
      if (removeActivationDefaults) startAfresh(importId, doctor!);
      // Deletions come before the sent rows, so a local id found in both is removed and then added
      // with a new id.
      for (const list of lists)
        for (const localId of deleted[list] ?? []) {
          const key = [importId, doctor!.id, list, localId].join();
          const index = agenda[list].findIndex((row) => row.id === imported[key]);
          if (index >= 0) agenda[list].splice(index, 1);
          // Without this, a later reference to the local id would still resolve to the removed
          // row. An id that was never imported passes through without effect.
          delete imported[key];
        }
      const { id, name } = agenda.practices[0]!;
      return json({ maps: take(importId, doctor!, sent), practiceId: id, practiceName: name });
    },
  });
}
