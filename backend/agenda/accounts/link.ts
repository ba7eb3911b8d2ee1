import type { DoctorData } from '../../core/database.ts';
import type { DoctorCode } from '../../core/doctor-code.ts';
import { announce } from '../../core/events.ts';
import { SerialQueue } from '../../core/queue.ts';
import { refuse } from '../../core/refusal.ts';
import { releaseBackendPatientId, setPatientBackendId } from '../../patients/patients.ts';
import { requireCard } from '../offline/temp-patients.ts';
import { changeOnlineLink } from '../online/request.ts';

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
 * Links an account of the patient app to a card, at the service first. A card that holds another account is refused,
 * unless that account is named. Call it inside `inAppAccountTurn`.
 */
export async function linkAppAccountToDossier(
  here: DoctorData,
  account: number,
  cardId: number,
  { verified = false, replacedBackendPatientId }: LinkOptions = {},
): Promise<void> {
  const held = requireCard(here.db, cardId).backend_patient_id;
  if (held && held !== account && held !== replacedBackendPatientId)
    refuse('DOSSIER_LINKED_TO_OTHER_ACCOUNT');
  await tellService(here, account, cardId, verified);
  here.db.transaction(() => {
    setPatientBackendId(here, cardId, account);
    releaseBackendPatientId(here, account, cardId);
  });
  announceAccount(here);
}

export const tellService = (here: DoctorData, account: number, cardId: number, verified: boolean) =>
  changeOnlineLink(here, `POST calendar/patients/${account}/link`, { externalPatientId: cardId, verified });

/** Takes an account from whichever card holds it. */
export async function unlinkAppAccount(here: DoctorData, account: number): Promise<void> {
  await changeOnlineLink(here, `DELETE calendar/patients/${account}/link`);
  releaseBackendPatientId(here, account);
  announceAccount(here);
}

/** The appointments of an account's owner lead to his card. */
export function announceAccount({ doctor }: DoctorData): void {
  announce('agendaPatients', doctor);
  announce('appointments', doctor);
}
