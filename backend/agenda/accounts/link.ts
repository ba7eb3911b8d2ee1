/**
 * Which card stands for a patient of the online agenda, with or without the patient app. The service and the card both
 * know it: whatever changes it has an entry in the outbox until they agree.
 */
import { z } from 'zod';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import type { OutboxTask } from '../../core/data/outbox-task.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { SerialQueue } from '../../core/processes/queue.ts';
import { refuse } from '../../core/refusal.ts';
import { enqueue } from '../../db/outbox.ts';
import { settle, settlingTask } from '../../db/settle.ts';
import {
  readCard,
  releaseBackendPatientId,
  setPatientBackendId,
  setPatientRemoteTempId,
} from '../../patients/patients.ts';
import { fieldsOfMovedLink, fieldsOfRow, isRenamedByLink } from '../card-fields.ts';
import { isDoctorOnline } from '../mode.ts';
import { requireCard } from '../offline/temp-patients.ts';
import {
  createOnlineTempPatientFromLocal,
  findTempPatientOfCard,
  getOnlineTempPatient,
  updateOnlineTempPatient,
} from '../online/patients.ts';
import { changeOnlineLink, hasStatus } from '../online/request.ts';
import { syncFamilyRelationsForLinkedPatient } from './families.ts';
import { cardOfPatient, linkKey } from './link-state.ts';

const turns = new SerialQueue<DoctorCode>();

/** Runs one change of a doctor's links at a time: each reads who holds an account before it asks the service. */
export const inAppAccountTurn = <Result>({ doctor }: DoctorData, change: () => Promise<Result>) =>
  turns.run(doctor, change);

export interface LinkOptions {
  /** Somebody has checked that the account and the card are one person's. */
  verified?: boolean;
  /** The card's other account, which the user agreed to replace. */
  replacedBackendPatientId?: number | null;
}

/**
 * Links an account of the patient app to a card. A card that holds another account is refused, unless that account is
 * named. Call it inside `inAppAccountTurn`.
 */
export async function linkAppAccountToDossier(
  here: DoctorData,
  id: number,
  cardId: number,
  { verified = false, replacedBackendPatientId: replaced = null }: LinkOptions = {},
): Promise<void> {
  const { uuid } = requireCard(here.db, cardId);
  const wanted = { source: 'patients', id, cardId, uuid, verified, replaced } as const;
  if (!mayHold(here.db, wanted)) refuse('DOSSIER_LINKED_TO_OTHER_ACCOUNT');
  await link(here, wanted);
}

/** Links a patient without the app to a card. Pass null to remove the link. */
export async function linkOnlineTempPatient(
  here: DoctorData,
  id: number,
  cardId: number | null,
  {
    verified = false,
    isSure = verified,
  }: Pick<LinkOptions, 'verified'> & {
    /** The user has said that the card is his, whatever his name was so far. */
    isSure?: boolean;
  } = {},
): Promise<void> {
  const patient = { source: 'patients_temp', id } as const;
  if (!cardId) return unlink(here, patient);
  const card = requireCard(here.db, cardId);
  const known = await getOnlineTempPatient(here, id, { isForChange: true });
  const isRenamed = isRenamedByLink(known, cardId, fieldsOfRow(card), isSure);
  if (isRenamed) await createOnlineTempPatientFromLocal(here, cardId);
  const former = known.external_patient_id;
  const wanted = { ...patient, cardId, uuid: card.uuid, verified, replaced: null };
  await link(here, { ...wanted, former, isSure, isRenamed });
}

/** Takes an account from whichever card holds it. */
export const unlinkAppAccount = (here: DoctorData, id: number) => unlink(here, { source: 'patients', id });

const linked = z.object({ source: z.enum(['patients', 'patients_temp']), id: z.number() });
type Linked = z.output<typeof linked>;

const newLink = linked.extend({
  cardId: z.number(),
  /** A card that was discarded may leave its id to another one. */
  uuid: z.string().nullable(),
  verified: z.boolean(),
  replaced: z.number().nullable(),
  /** For a patient without the app, who takes his names from the card. */
  former: z.number().nullish(),
  isSure: z.boolean().optional(),
  /** The card has another patient for its next visits. */
  isRenamed: z.boolean().optional(),
});
type NewLink = z.output<typeof newLink>;

const link = (here: DoctorData, wanted: NewLink) =>
  settle(here, linkTask, linkKey(wanted), wanted, async () => {
    await tellService(here, wanted, wanted.cardId, wanted.verified);
    storeLink(here, wanted);
  });

/** The card loses its patient at once, so that nothing more is sent to him. The service learns it when it can. */
function unlink(here: DoctorData, { source, id }: Linked): void {
  here.db.transaction(() => {
    store(here, { source, id }, null);
    if (source === 'patients_temp')
      enqueue(here, identityTask, linkKey({ source, id }), { id, cardId: null });
    enqueue(here, holderTask, linkKey({ source, id }), { source, id });
  });
}

/** Finishes a link whose answer was lost. */
export const linkTask = settlingTask({
  kind: 'agenda-link',
  entry: newLink,
  async run(wanted, here) {
    if (!isDoctorOnline(here)) return;
    const { source, id, cardId, verified } = wanted;
    if (mayHold(here.db, wanted)) {
      const isLinked = await tellService(here, wanted, cardId, verified).then(() => true, falseIfRefused);
      if (!isLinked) return;
    }
    // Meanwhile the card may have been deleted, or got another account.
    if (!mayHold(here.db, wanted)) return agree(here, wanted);
    storeLink(here, wanted);
    if (source === 'patients') await syncFamilyRelationsForLinkedPatient(here, cardId, id);
  },
});

const movedLink = z.object({
  id: z.number(),
  cardId: z.number().nullable(),
  former: z.number().nullish(),
  isSure: z.boolean().optional(),
});

/** Gives a patient without the app what he takes from his new card, and takes away what the former one has told. */
export const identityTask: OutboxTask<z.output<typeof movedLink>, Promise<void>> = {
  kind: 'agenda-identity',
  entry: movedLink,
  async run({ id, cardId, former, isSure }, here) {
    if (!isDoctorOnline(here)) return;
    const fieldsOf = (card: number | null | undefined) => {
      const row = card ? readCard(here.db, card) : undefined;
      return row && fieldsOfRow(row);
    };
    try {
      const patient = await getOnlineTempPatient(here, id, { isForChange: true });
      // The service learns of a removed link only after this.
      const before = cardId ? former : patient.external_patient_id;
      const cards = {
        former: before === cardId ? undefined : fieldsOf(before),
        card: fieldsOf(cardId),
        isSure,
      };
      await updateOnlineTempPatient(here, id, fieldsOfMovedLink(patient, cards)).catch(falseIfRefused);
      if (before && before !== cardId) await nameOwnPatient(here, before);
    } catch (error) {
      falseIfRefused(error);
    }
  },
};

/** A wrong link took the place of the card's own patient, and the card follows only whom it names. */
async function nameOwnPatient(here: DoctorData, cardId: number): Promise<void> {
  const namesNobody = () => {
    const card = readCard(here.db, cardId);
    return card && !card.deleted_at && !card.remote_temp_id ? card : null;
  };
  const card = namesNobody();
  const own = card && (await findTempPatientOfCard(here, cardId, fieldsOfRow(card)));
  if (own && namesNobody()) setPatientRemoteTempId(here.db, cardId, own.id);
}

/** Tells the service which card the database has for a patient. */
export const holderTask = settlingTask({
  kind: 'agenda-holder',
  entry: linked,
  run: (patient, here) => agree(here, patient),
});

async function agree(here: DoctorData, patient: Linked): Promise<void> {
  if (!isDoctorOnline(here)) return;
  await tellService(here, patient, cardOfPatient(here.db, patient)).catch(falseIfRefused);
  announceLink(here);
}

/**
 * Gives an account to a card by a change of the database that may fail. Whatever becomes of it, the service learns who
 * has the account in the end.
 */
export const changeHolder = <Answer>(
  here: DoctorData,
  id: number,
  cardId: number,
  change: () => Answer,
): Promise<Answer> => {
  const patient = { source: 'patients', id } as const;
  return settle(here, holderTask, linkKey(patient), patient, async (attempt) => {
    await tellService(here, patient, cardId);
    attempt.leaveOpen();
    return change();
  });
};

const tellService = (here: DoctorData, { source, id }: Linked, cardId: number | null, verified = true) => {
  const path = `${source === 'patients' ? 'calendar/patients' : 'patients-temp'}/${id}/link`;
  return cardId
    ? changeOnlineLink(here, `POST ${path}`, { externalPatientId: cardId, verified })
    : changeOnlineLink(here, `DELETE ${path}`);
};

/** What the service has no patient for, or won't take as it is, would fail again. */
function falseIfRefused(error: unknown): false {
  if (!hasStatus(error, 400, 404, 422)) throw error;
  console.error('The online agenda did not change a link:', (error as Error).message);
  return false;
}

function mayHold(db: Database, { source, id, cardId, uuid, replaced }: NewLink): boolean {
  const card = readCard(db, cardId);
  if (!card || card.deleted_at || card.uuid !== uuid) return false;
  const held = source === 'patients' && card.backend_patient_id;
  return !held || held === id || held === replaced;
}

function storeLink(here: DoctorData, wanted: NewLink): void {
  here.db.transaction(() => {
    if (wanted.isRenamed) {
      setPatientRemoteTempId(here.db, null, wanted.id);
      announceLink(here);
    } else store(here, wanted, wanted.cardId);
    if (wanted.source === 'patients_temp') enqueue(here, identityTask, linkKey(wanted), wanted);
  });
}

function store(here: DoctorData, { source, id }: Linked, cardId: number | null): void {
  here.db.transaction(() => {
    if (source === 'patients_temp') setPatientRemoteTempId(here.db, cardId, id);
    else {
      if (cardId) setPatientBackendId(here, cardId, id);
      releaseBackendPatientId(here, id, cardId ?? 0);
    }
    announceLink(here);
  });
}

/** A patient's appointments lead to his card. */
export function announceLink({ doctor }: DoctorData): void {
  announce('agendaPatients', doctor);
  announce('appointments', doctor);
}
