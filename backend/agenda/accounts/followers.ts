import { z } from 'zod';
import type { Person } from '#shared/patients/same-person.ts';
import type { OutboxTask } from '../../core/data/outbox-task.ts';
import type { DoctorData } from '../../core/database.ts';
import { Refusal } from '../../core/refusal.ts';
import { enqueue, isAnyWaiting } from '../../db/outbox.ts';
import { type PatientRow, readCard } from '../../patients/patients.ts';
import { fieldsOfEdit, fieldsOfRow } from '../card-fields.ts';
import { isDoctorOnline } from '../mode.ts';
import { listOnlineLinks, tempPatientsOfCard, updateOnlineTempPatient } from '../online/patients.ts';
import { hasStatus } from '../online/request.ts';
import { readFamilies } from './families.ts';
import { inAppAccountTurn, linkAppAccountToDossier, linkOnlineTempPatient } from './link.ts';
import { areStrangers } from './strangers.ts';

/* The online agenda's patients follow their cards. Both hooks run inside the transaction of the change. */

/** For a card of which the service takes nothing, while it takes others. */
const ownKeyOf = (cardId: number) => `agenda-card ${cardId}`;

/** An import changes thousands of cards at once: the agenda gets four at a time. */
const queueOf = ({ db }: DoctorData, cardId: number) =>
  isAnyWaiting(db, ownKeyOf(cardId)) ? ownKeyOf(cardId) : `agenda-cards ${cardId % 4}`;

/** Sends a changed card to its patient in the online agenda, who is no user of the patient app. */
export function followCardOnline(here: DoctorData, cardId: number, formerly?: PatientRow): void {
  if (readCard(here.db, cardId)?.remote_temp_id && isDoctorOnline(here))
    enqueue(here, cardFollowerTask, queueOf(here, cardId), {
      cardId,
      formerly: formerly && fieldsOfRow(formerly),
    });
}

const changedCard = z.object({
  cardId: z.number(),
  /** The card before the edit, as the agenda has it. */
  formerly: z.record(z.string(), z.string().nullable()).optional(),
});

export const cardFollowerTask: OutboxTask<z.output<typeof changedCard>, Promise<void>> = {
  kind: 'agenda-card',
  entry: changedCard,
  ownKey: ({ cardId }, error) => (concernsAll(error) ? null : ownKeyOf(cardId)),
  async run({ cardId, formerly }, here) {
    const card = readCard(here.db, cardId);
    if (!card?.remote_temp_id || card.deleted_at || !isDoctorOnline(here)) return;
    const send = async () => {
      for await (const patient of tempPatientsOfCard(here, cardId))
        await updateOnlineTempPatient(
          here,
          patient.id,
          fieldsOfEdit(patient, fieldsOfRow(card), formerly),
        ).catch(unlessRefused);
    };
    await send().catch(unlessRefused);
  },
};

interface Merge {
  survivorId: number;
  goneId: number;
}

/** The appointments of a merged card's patients lead to the card that stays. */
export function followMergeOnline(here: DoctorData, survivorId: number, goneId: number): void {
  if (isDoctorOnline(here))
    enqueue(here, mergeFollowerTask, queueOf(here, survivorId), { survivorId, goneId });
}

export const mergeFollowerTask: OutboxTask<Merge, Promise<void>> = {
  kind: 'agenda-merge',
  entry: z.object({ survivorId: z.number(), goneId: z.number() }),
  ownKey: ({ survivorId }, error) => (concernsAll(error) ? null : ownKeyOf(survivorId)),
  async run({ survivorId, goneId }, here) {
    if (!isDoctorOnline(here)) return;
    for (const patient of (await listOnlineLinks(here, goneId).catch(unlessRefused)) ?? []) {
      const { source, id } = patient;
      const survivor = readCard(here.db, survivorId);
      if (!survivor || survivor.deleted_at) return;
      if (source === 'patients_temp')
        await linkOnlineTempPatient(here, id, survivorId, { verified: true, isSure: false }).catch(
          unlessRefused,
        );
      // A survivor with an account of his own keeps it, and gets no stranger's from the doctor's other place.
      else if (
        survivor.backend_patient_id === id ||
        (!survivor.backend_patient_id && !(await isStranger(here, patient, survivor)))
      )
        await inAppAccountTurn(here, () =>
          linkAppAccountToDossier(here, id, survivorId, { verified: true }),
        ).catch(unlessRefused);
    }
  },
};

async function isStranger(
  here: DoctorData,
  account: Person & { id: number },
  card: PatientRow,
): Promise<boolean> {
  const [isOther] = await areStrangers(here, [{ account: account.id, holder: account, card }], readFamilies);
  return isOther!;
}

/** What the service refuses for one patient would fail again, and hold up the others of his queue. */
function unlessRefused(error: unknown): void {
  if (concernsAll(error) || !hasStatus(error, 400, 403, 404, 409, 410, 422)) throw error;
  console.error('The online agenda did not take a card:', (error as Error).message);
}

/** Whether the service takes nobody's card for now. */
const concernsAll = (error: unknown): boolean =>
  hasStatus(error, 401, 429) ||
  (error instanceof Refusal && ['agenda_agreements_missing', 'calendar_no_connection'].includes(error.code));
